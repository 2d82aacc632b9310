#pragma once

#include "mervon/host.h"
#include "mervon/owned.h"
#include "tests/analyzer/analyzer.h"

// Each sets its measurement up, runs it and prints the results.
void MeasureEdgeEvm(const mervon::ComPtr<IMervon>& host);
void MeasureAdjacentChannelPower(const mervon::ComPtr<IMervon>& host);

/// Gives the analyzer signals to measure: a burst of an EDGE base station and a W-CDMA carrier.
void ConnectSignals(Analyzer& analyzer);
