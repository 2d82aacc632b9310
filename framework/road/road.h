#pragma once

#include <initializer_list>
#include <mutex>

#include "framework/tables/member.h"

namespace mervon {

class CObjectModelNode;

/// The node's lock for a member that is to end a read: it does not queue behind others that wait for reads.
std::unique_lock<std::recursive_timed_mutex> LockPastReads(CObjectModelNode& node);

/// The road that every interface member takes, from the client's call to the member's body and back.
HRESULT RunMember(CObjectModelNode& node, const MemberRecord& member, const Argument* arguments) noexcept;

inline HRESULT RunMember(CObjectModelNode& node, const MemberRecord& member,
                         std::initializer_list<Argument> arguments) noexcept {
    return RunMember(node, member, arguments.begin());
}

}  // namespace mervon
