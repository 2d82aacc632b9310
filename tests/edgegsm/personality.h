/*
 * Fetches an interface of the caller's choice from a bench's "EdgeGSM" selection.
 */
#pragma once

#include "mervon/edgegsm.h"
#include "tests/bench.h"

template <class Interface>
ComPtr<Interface> Select(Bench& bench) {
    return bench.Select<Interface>("EdgeGSM");
}
