#pragma once

#include "platform/visa/channel.h"

namespace mervon {

/// The session's own channel, or else a new one that needs nothing but IMessage.
ComPtr<IChannelOwner> ChannelOf(IMessage& session);

}  // namespace mervon
