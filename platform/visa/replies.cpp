#include "platform/visa/replies.h"

#include "platform/visa/reply_reader.h"
#include "platform/visa/site_channel.h"
#include "platform/visa/visa_format.h"

namespace mervon {

HRESULT ReadTextReply(IMessage& session, std::string& reply) {
    return ChannelOf(session)->Use([&](Channel& channel) { reply = ReplyReader(channel).Text(); });
}

HRESULT ReadBinaryReply(IMessage& session, SAFEARRAY*& bytes) {
    return ChannelOf(session)->Use(
        [&](Channel& channel) { bytes = ByteArray(ReplyReader(channel).Whole()); });
}

}  // namespace mervon
