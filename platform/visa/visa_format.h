#pragma once

#include <string>
#include <string_view>

#include "mervon/owned.h"
#include "mervon/visa.h"
#include "platform/visa/reply_reader.h"

// Lists and binary blocks as instruments write them. What cannot be written or read throws a TransferError.

namespace mervon {

/// The bytes as an array of VT_UI1.
SAFEARRAY* ByteArray(std::string_view bytes);

/// The elements of a one-dimensional array with `separator` between them: "1,2.5,3".
std::string ListText(const VARIANT& values, VisaElementType type, std::string_view separator);

/// Cuts a reply at every separator, also inside quotes. In a list of numbers every item must be one.
Variant ParseList(std::string_view reply, VisaElementType type, std::string_view separator);

/// A value as text, converted to `type` first.
std::string ValueText(const VARIANT& value, VisaElementType type);

/// An array as a definite-length block.
std::string BlockText(const VARIANT& values, bool bigEndian);

/// The data of the next block as an array, which is the only place where it is kept unless the read fails.
Variant ReadBlock(ReplyReader& reader, VisaElementType type, bool seek, bool flush, bool bigEndian);

}  // namespace mervon
