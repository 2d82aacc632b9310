#pragma once

#include <string>

#include "mervon/visa.h"

// Replies of any length from any session, within the bounds that ReplyReader tells. Both include the
// terminator, and a failure leaves the variable as it was.

namespace mervon {

HRESULT ReadTextReply(IMessage& session, std::string& reply);
/// A terminator inside a binary block does not end it.
HRESULT ReadBinaryReply(IMessage& session, SAFEARRAY*& bytes);

}  // namespace mervon
