#pragma once

#include <set>

#include "tests/walk/stage.h"

namespace mervon::walk {

enum class Law { Works, WholeMessages, ReadsBack, Simulation, NullOutput, Closed, ErrorInformation };

/// Members that break a law, and why.
struct Exception {
    Law law;
    const char* members;  ///< a pattern for Matches
    const char* reason;
    std::string_view family = {};  ///< where they break it on one family alone
};
extern const std::span<const Exception> kExceptions;

/// Fails the test for each member of a driver that breaks a law and is no exception, and at its end for each
/// exception that has kept the law.
class Verdict {
public:
    Verdict(Law law, const Driver& driver) : law_(law), driver_(driver) {}
    ~Verdict();

    void Broken(const Member& member, std::string_view family, const std::string& how);
    void Broken(const Stage& stage, const Target& target, const Trial& trial, const std::string& how);

private:
    const Exception* ExceptionFor(const Member& member) const;

    Law law_;
    const Driver& driver_;
    std::set<const Member*> excused_, reported_;
};

}  // namespace mervon::walk
