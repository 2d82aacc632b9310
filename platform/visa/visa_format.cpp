/*
 * Turns values and arrays into the lists and binary blocks of an instrument's messages, and
 * replies back into arrays. Lists pass through ValueText element by element on the way out, and
 * through Cut and an item parser chosen by type on the way in. Blocks are copied as raw bytes and
 * turned in place where the byte orders differ. ReadBlock fills its array straight from a
 * ReplyReader and hands the bytes back, in the order they came, when the read fails. New arrays
 * belong to a Variant until they are returned, so a throw frees them.
 */
#include "platform/visa/visa_format.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "mervon/text.h"
#include "platform/com/safearray.h"
#include "platform/visa/transfer_error.h"

namespace mervon {

namespace {

/// The array that a variant holds or refers to, with the type of its elements as the array itself knows it.
std::pair<SAFEARRAY*, VARTYPE> ArrayIn(const VARIANT& values) {
    // A variant that is no array leaves a null pointer, which the test of dimensions turns away
    // along with arrays of several dimensions.
    const bool isArray = values.vt & VT_ARRAY;
    SAFEARRAY* array = !isArray ? nullptr : values.vt & VT_BYREF ? *values.pparray : values.parray;
    VARTYPE type = VT_EMPTY;
    if (SafeArrayGetDim(array) != 1 || FAILED(SafeArrayGetVartype(array, &type)))
        throw TransferError(E_INVALIDARG, "The values to write are not a one-dimensional array");
    return {array, type};
}

double RealItem(std::string_view item) {
    if (const std::optional<double> number = ParseRealAlone(item)) return *number;
    constexpr size_t shown = 40;
    throw TransferError(E_FAIL, "The instrument's answer has \"" + std::string(item.substr(0, shown)) +
                                    "\" in place of a number");
}

template <class Integer>
Integer WholeItem(std::string_view item) {
    using Limits = std::numeric_limits<Integer>;
    // Truncated before the range is tested: for 16 bits 32767.9 gives 32767, while 32768 throws.
    // The test has to precede the cast, which is undefined for a value out of range. NaN fails
    // both comparisons and throws too.
    const double number = std::trunc(RealItem(item));
    if (number >= Limits::min() && number <= Limits::max()) return static_cast<Integer>(number);
    throw TransferError(E_FAIL,
                        "The instrument's answer " + std::string(item) + " is too large for a whole number");
}

/// Lists of truth values are read as bytes, and every number is a truth value.
uint8_t ByteItem(std::string_view item) {
    // Clamped, not refused: -3 gives 0 and 300 gives 255. Fractions are cut, so 0.4 becomes 0.
    return static_cast<uint8_t>(std::clamp(RealItem(item), 0.0, 255.0));
}

template <class Element, class Parse>
Variant ParseItems(VARTYPE type, const std::vector<std::string_view>& items, Parse parse) {
    Variant list = NewArray(type, items.size());
    std::transform(items.begin(), items.end(), Elements<Element>(list.Get().parray).begin(), parse);
    return list;
}

// The other types are refused because their elements are not plain numbers of one of these fixed
// layouts.
size_t BlockElementSize(VARTYPE type) {
    constexpr VARTYPE possible[] = {VT_UI1, VT_I2, VT_I4, VT_R4, VT_R8};
    if (std::ranges::find(possible, type) == std::end(possible))
        throw TransferError(E_INVALIDARG, "A binary block cannot hold elements of this type");
    return ElementSize(type);
}

template <class Word, class Turn>
void TurnEach(std::span<char> bytes, Turn turn) {
    // The length must be a whole number of words, or the last copy would run past the end.
    for (size_t at = 0; at < bytes.size(); at += sizeof(Word)) {
        Word word;
        // Copied and not cast, since the elements may be unaligned: behind the header "#18" they
        // begin at offset 3.
        std::memcpy(&word, &bytes[at], sizeof word);
        word = turn(word);
        std::memcpy(&bytes[at], &word, sizeof word);
    }
}

/// Turns elements between this machine's byte order and the instrument's; the way there is the way back.
void TurnBytes(std::span<char> bytes, size_t elementSize, bool bigEndian) {
    // Elements of one byte pass this test too when the orders differ, but match none of the sizes
    // below and stay as they are.
    if (bigEndian == (std::endian::native == std::endian::big)) return;
    if (elementSize == 2) TurnEach<uint16_t>(bytes, [](uint16_t word) { return __builtin_bswap16(word); });
    if (elementSize == 4) TurnEach<uint32_t>(bytes, [](uint32_t word) { return __builtin_bswap32(word); });
    if (elementSize == 8) TurnEach<uint64_t>(bytes, [](uint64_t word) { return __builtin_bswap64(word); });
}

std::span<char> ArrayBytes(SAFEARRAY* array, size_t elementSize) {
    const auto elements = Elements<char>(array);
    // The span of chars counts elements, not bytes, hence the product: three elements of 8 bytes
    // give 24.
    return {elements.data(), elements.size() * elementSize};
}

}  // namespace

SAFEARRAY* ByteArray(std::string_view bytes) {
    Variant array = NewArray(VT_UI1, bytes.size());
    std::ranges::copy(bytes, Elements<char>(array.Get().parray).begin());
    // The caller owns the array from here on; Transmit, for one, wraps it in a Variant at once.
    return array.Detach().parray;
}

std::string ValueText(const VARIANT& value, VisaElementType type) {
    Variant typed, text;
    // Converted in two steps so that the wanted type shapes the text: 2.7 as VISA_ELEMENT_I4 is
    // written as "3". VISA_ELEMENT_ANY keeps the type that the value has.
    const HRESULT hr = type == VISA_ELEMENT_ANY
                           ? VariantCopy(&typed, &value)
                           : VariantChangeType(&typed, &value, 0, static_cast<VARTYPE>(type));
    if (FAILED(hr) || FAILED(VariantChangeType(&text, &typed, 0, VT_BSTR)))
        throw TransferError(E_INVALIDARG, "A value to write does not have the wanted type");
    return Utf8(text.Get().bstrVal);
}

std::string ListText(const VARIANT& values, VisaElementType type, std::string_view separator) {
    SAFEARRAY* array = ArrayIn(values).first;
    int32_t lower = 0, upper = -1;
    SafeArrayGetLBound(array, 1, &lower);
    SafeArrayGetUBound(array, 1, &upper);
    std::string text;
    // The counter is wider than the bounds, so it can pass an upper bound of 2147483647. Arrays
    // need not begin at 0, which is why the separator depends on `lower`.
    for (int64_t i = lower; i <= upper; ++i) {
        if (i > lower) text += separator;
        text += ValueText(ElementAt(array, static_cast<int32_t>(i)).value().Get(), type);
    }
    return text;
}

Variant ParseList(std::string_view reply, VisaElementType type, std::string_view separator) {
    // The line feed has to go first to uncover the carriage return: "1,2\r\n" becomes "1,2". At
    // most one of each is removed.
    if (reply.ends_with('\n')) reply.remove_suffix(1);
    if (reply.ends_with('\r')) reply.remove_suffix(1);
    const auto items = Cut(reply, separator);
    switch (type) {
        case VISA_ELEMENT_UI1: return ParseItems<uint8_t>(VT_UI1, items, ByteItem);
        case VISA_ELEMENT_I2: return ParseItems<int16_t>(VT_I2, items, WholeItem<int16_t>);
        case VISA_ELEMENT_I4: return ParseItems<int32_t>(VT_I4, items, WholeItem<int32_t>);
        case VISA_ELEMENT_R4: return ParseItems<float>(VT_R4, items, RealItem);
        case VISA_ELEMENT_R8: return ParseItems<double>(VT_R8, items, RealItem);
        case VISA_ELEMENT_ANY:
        case VISA_ELEMENT_BSTR:
            // Detached because the array owns its strings and frees them with itself.
            return ParseItems<BSTR>(VT_BSTR, items,
                                    [](std::string_view item) { return Bstr(item).Detach(); });
    }
    throw TransferError(E_INVALIDARG, "A list cannot hold elements of this type");
}

std::string BlockText(const VARIANT& values, bool bigEndian) {
    const auto [array, type] = ArrayIn(values);
    const size_t elementSize = BlockElementSize(type);
    const auto data = ArrayBytes(array, elementSize);
    const std::string length = std::to_string(data.size());
    // The header has a single digit for the number of length digits, so 999999999 bytes are the
    // most. Four elements of 8 bytes give "#232" and then 32 bytes.
    if (length.size() > 9) throw TransferError(E_INVALIDARG, "The data is too long for a binary block");
    std::string block = "#" + std::to_string(length.size()) + length;
    const size_t header = block.size();
    block.append(data.begin(), data.end());
    // Turns the copy in the message, so the caller's array stays as it was.
    TurnBytes(std::span(block).subspan(header), elementSize, bigEndian);
    return block;
}

Variant ReadBlock(ReplyReader& reader, VisaElementType type, bool seek, bool flush, bool bigEndian) {
    const auto elementType = static_cast<VARTYPE>(type);
    // Comes before the reader is touched, so an unsuitable type takes nothing from the reply.
    const size_t elementSize = BlockElementSize(elementType);
    const size_t length = reader.BlockHeader(seek);
    if (length % elementSize != 0)
        throw TransferError(E_FAIL, "The instrument sent a block of " + std::to_string(length) +
                                        " bytes, which is no whole number of elements");

    // A header may lie, so the array grows with what arrives. It does so in long steps, as a step may copy
    // it.
    constexpr size_t firstRoom = 1 << 20, growth = 8;
    Variant values = NewArray(elementType, 0);
    std::span<char> room;
    size_t received = 0, turned = 0;
    try {
        while (received < length) {
            if (received == room.size()) {
                // A block of 20 MiB gets room for 1, then 8, then 20 MiB. Each size is a multiple
                // of the element size, as the length has been checked and the steps are powers of
                // two, so the division below leaves no rest.
                const size_t size = std::min(length, std::max(firstRoom, received * growth));
                // The span is replaced each time, since growing may move the data.
                room = GrowArray(*values.Get().parray, static_cast<uint32_t>(size / elementSize));
            }
            received += reader.BlockData(room.subspan(received));
            // A piece may end inside an element. After 10 bytes of 8-byte elements, 8 are turned
            // and the other 2 wait for the rest of theirs.
            const size_t whole = received - received % elementSize;
            TurnBytes(room.subspan(turned, whole - turned), elementSize, bigEndian);
            turned = whole;
        }
        // Inside the try, so that a failure to skip the rest gives the block back as well.
        if (flush) reader.SkipRest();
    } catch (const TransferError&) {
        // Only whole elements were turned, so only they are turned back; an incomplete last one is
        // still as it came. The reader must get the instrument's own bytes, because the next
        // attempt turns them again.
        TurnBytes(room.first(turned), elementSize, bigEndian);
        reader.ReturnBlockData(room.first(received));
        throw;
    }
    return values;
}

}  // namespace mervon
