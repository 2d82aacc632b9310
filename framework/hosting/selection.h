#pragma once

#include <atomic>
#include <cstdint>

#include "framework/object/root.h"
#include "framework/transport/visa_provider.h"

namespace mervon {

/// That a personality was selected, for as long as the instrument can be taken to be in its mode. An
/// instrument that has hung up may have restarted, and a simulated selection never set a mode.
class Selection {
public:
    explicit Selection(CObjectModelRootNodeBase& root) : root_(root) {}

    void Begin(bool simulated) { madeIn_ = simulated ? kSimulation : root_.Provider().HangUps(); }
    void End() { madeIn_ = kNever; }
    bool Holds() const { return root_.flags.Simulate ? madeIn_ != kNever : HasSetMode(); }
    bool HasSetMode() const { return madeIn_ == root_.Provider().HangUps(); }

private:
    static constexpr int64_t kNever = -1, kSimulation = -2;

    CObjectModelRootNodeBase& root_;
    std::atomic<int64_t> madeIn_ = kNever;  ///< the connection, by the number of hang-ups before it
};

}  // namespace mervon
