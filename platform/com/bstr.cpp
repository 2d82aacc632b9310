#include <cstdlib>
#include <cstring>
#include <string>

#include "mervon/com.h"

namespace {

/// Stands right before the text, so that a BSTR is a plain pointer to its characters and still knows its
/// length.
struct Header {
    uint32_t unused;
    uint32_t bytes;
};

Header* HeaderOf(BSTR text) {
    return reinterpret_cast<Header*>(text) - 1;
}

}  // namespace

BSTR SysAllocString(const char16_t* text) {
    if (!text) return nullptr;
    return SysAllocStringLen(text, static_cast<uint32_t>(std::char_traits<char16_t>::length(text)));
}

BSTR SysAllocStringLen(const char16_t* text, uint32_t length) {
    if (length > UINT32_MAX / sizeof(char16_t)) return nullptr;
    const size_t bytes = length * sizeof(char16_t);
    auto* header = static_cast<Header*>(std::calloc(1, sizeof(Header) + bytes + sizeof(char16_t)));
    if (!header) return nullptr;
    header->bytes = static_cast<uint32_t>(bytes);
    if (text) std::memcpy(header + 1, text, bytes);
    return reinterpret_cast<BSTR>(header + 1);
}

void SysFreeString(BSTR text) {
    if (text) std::free(HeaderOf(text));
}

uint32_t SysStringLen(BSTR text) {
    return text ? HeaderOf(text)->bytes / sizeof(char16_t) : 0;
}
