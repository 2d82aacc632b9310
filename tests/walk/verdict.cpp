/*
 * Sorts broken laws into excused and reported members, so that a member fails the test once at
 * most, however many trials break the law; the destructor then looks for exceptions that excused
 * nothing.
 */
#include "tests/walk/verdict.h"

namespace mervon::walk {

const Exception* Verdict::ExceptionFor(const Member& member) const {
    // The first match wins, so a narrow pattern has to stand before a wider one.
    for (const Exception& exception : kExceptions)
        if (exception.law == law_ && Matches(member.name, exception.members)) return &exception;
    return nullptr;
}

void Verdict::Broken(const Member& member, std::string_view family, const std::string& how) {
    const Exception* exception = ExceptionFor(member);
    // An exception for one family does not excuse the others.
    if (exception && (exception->family.empty() || exception->family == family))
        excused_.insert(&member);
    else if (reported_.insert(&member).second)
        ADD_FAILURE() << member.name << how;
}

void Verdict::Broken(const Stage& stage, const Target& target, const Trial& trial, const std::string& how) {
    Broken(target.member, stage.family.name, Describe(stage, target, trial) + ": " + how);
}

Verdict::~Verdict() {
    for (const Member& member : driver_.members)
        if (const Exception* exception = ExceptionFor(member); exception && !excused_.contains(&member))
            ADD_FAILURE() << member.name << " keeps the law. Take it out of exceptions.cpp, which says: "
                          << exception->reason;
}

}  // namespace mervon::walk
