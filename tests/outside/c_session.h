#pragma once

#include "tests/capi/status.h"
#include "tests/outside/install.h"

/// A C session with an analyzer, and an imitated personality for spectrum analysis.
class ImitatedSA : public testing::Test {
protected:
    ImitatedSA() { EXPECT_EQ(Mvr_AttachToExistingCOMSession(bench.host.Get(), &vi), VI_SUCCESS); }

    /// The calls that reached the personality since the last time, each on a line of its own.
    std::string TakeCalls() {
        std::string text;
        for (const std::string& call : std::exchange(sa.calls, {}))
            text += (text.empty() ? "" : "\n") + call.substr(std::string("IMervonSA").size());
        return text;
    }
    std::string Asked(ViStatus status) {
        EXPECT_EQ(status, VI_SUCCESS);
        return TakeCalls();
    }

    mervon::Imitation& sa = InstallImitation(SA_PERSONALITY);
    Bench bench;
    ViSession vi = VI_NULL;
};
