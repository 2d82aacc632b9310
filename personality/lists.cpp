#include <vector>

#include "framework/support/buffers.h"
#include "mervon/error.h"
#include "personality/bodies.h"

namespace mervon {

namespace {

constexpr size_t kMostKeywords = 2000;

/// How an instrument writes the elements of a list of booleans.
struct BooleanWords {
    std::string_view yes, no;
};
constexpr BooleanWords kDigits{"1", "0"}, kYesNo{"YES", "NO"};

VARTYPE ElementType(Type array) {
    switch (array) {
        case Type::BoolArray: return VT_BOOL;
        case Type::DoubleArray: return VT_R8;
        default: return VT_I4;
    }
}

// ---- Writing

std::string_view ElementName(VARTYPE type) {
    switch (type) {
        case VT_BOOL: return "truth values";
        case VT_R8: return "64-bit reals";
        default: return "32-bit integers";
    }
}

/// A client's array is read as what it is declared to be, so it must be that.
HRESULT CheckArray(const Call& call, SAFEARRAY* array) {
    const Parameter& parameter = call.member.parameters[call.ValueIndex()];
    if (!array) return call.Errors().ReportError(Message::NullPointer, {call.member.name, parameter.name});
    VARTYPE type = VT_EMPTY;
    SafeArrayGetVartype(array, &type);
    const VARTYPE wanted = ElementType(parameter.type);
    if (SafeArrayGetDim(array) == 1 && type == wanted) return S_OK;
    return Fail(
        E_INVALIDARG,
        std::string(parameter.name).append(" takes a one-dimensional array of ").append(ElementName(wanted)));
}

/// No element may be left out: the instrument could take those behind the gap for other offsets.
std::string KeywordText(const Call& call, int32_t value) {
    if (const std::string_view* keyword = call.FindKeyword(call.ValueIndex(), value))
        return std::string(*keyword);
    const Parameter& parameter = call.member.parameters[call.ValueIndex()];
    throw Refused{call.Errors().ReportInvalidValueError(call.member.name, parameter.name, value)};
}

template <class T, class ToText>
std::string Join(SAFEARRAY* array, std::string_view separator, const ToText& toText) {
    std::string list;
    for (const T& element : Elements<T>(array)) list.append(toText(element)).append(separator);
    return list.substr(0, list.size() - std::min(list.size(), separator.size()));
}

std::string ListText(const BooleanWords& words, const Call& call, SAFEARRAY* array) {
    switch (call.member.parameters[call.ValueIndex()].type) {
        case Type::BoolArray:
            return Join<VARIANT_BOOL>(array, ",", [&](bool value) { return value ? words.yes : words.no; });
        case Type::DoubleArray: return Join<double>(array, ",", NumberText);
        case Type::EnumArray:
            return " " + Join<int32_t>(array, ", ", [&](int32_t value) { return KeywordText(call, value); });
        default: return Join<int32_t>(array, ",", [](int32_t value) { return std::to_string(value); });
    }
}

// ---- Reading

template <class T>
SAFEARRAY* NewArray(VARTYPE type, const std::vector<T>& elements) {
    return ArrayOf(type, std::span(elements)).Detach().parray;
}

SAFEARRAY* SimulatedList(const ReadListConstants& given, Type type) {
    const auto length = static_cast<size_t>(given.simulated);
    switch (type) {
        case Type::BoolArray: return NewArray(VT_BOOL, std::vector<VARIANT_BOOL>(length, VARIANT_TRUE));
        case Type::DoubleArray: return NewArray(VT_R8, std::vector<double>(length));
        default: return NewArray(VT_I4, std::vector<int32_t>(length, given.each));
    }
}

/// The items of a reply as they stand between the commas; fails when there are more than `most`.
HRESULT ReadItems(const Call& call, std::vector<std::string>& items, size_t most = SIZE_MAX) {
    SAFEARRAY* texts = nullptr;
    const HRESULT hr = call.IO().FormattedReadList(VT_BSTR, ",", &texts);
    const Variant owner(VT_BSTR, texts);
    for (BSTR text : Elements<BSTR>(texts)) items.push_back(Utf8(text));
    if (items.size() <= most) return hr;
    return Fail(E_FAIL, "The instrument's answer has more than " + std::to_string(most) + " values");
}

/// "1" may also come as "+1".
bool IsWord(std::string_view item, std::string_view word) {
    const std::optional<int64_t> number = ParseInteger(word);
    return number ? ParseInteger(item) == number : item == word;
}

HRESULT ReadBooleans(const BooleanWords& words, const Call& call, SAFEARRAY*& list) {
    std::vector<std::string> items;
    const HRESULT hr = ReadItems(call, items);
    if (FAILED(hr)) return hr;
    std::vector<VARIANT_BOOL> values;
    for (const std::string& item : items) values.push_back(VariantBool(IsWord(item, words.yes)));
    list = NewArray(VT_BOOL, values);
    return hr;
}

HRESULT ReadKeywords(const Call& call, SAFEARRAY*& list) {
    std::vector<std::string> items;
    const HRESULT hr = ReadItems(call, items, kMostKeywords);
    if (FAILED(hr)) return hr;
    std::vector<int32_t> values;
    for (const std::string& item : items) {
        const int32_t* value = call.FindEnumValue(call.ValueIndex(), item);
        if (!value) return call.Errors().ReportError(Message::UnexpectedResponse);
        values.push_back(*value);
    }
    list = NewArray(VT_I4, values);
    return hr;
}

/// What a single value of a reply reads as; false when it is no keyword of its type.
bool AnswerItem(const Call& call, size_t argument, std::string_view item) {
    switch (call.member.parameters[argument].type) {
        case Type::Enum: {
            const int32_t* value = call.FindEnumValue(argument, item);
            if (value) call.Out<int32_t>(argument) = *value;
            return value != nullptr;
        }
        case Type::Bool:
            call.Out<VARIANT_BOOL>(argument) = VariantBool(ParseInteger(item).value_or(0) != 0);
            return true;
        default: call.Out<double>(argument) = ParseReal(item).value_or(NoNumber()); return true;
    }
}

HRESULT WriteWith(const BooleanWords& words, Call& call, const WriteListConstants& given) {
    if (call.Simulating()) return S_OK;
    const Parameter& parameter = call.member.parameters[call.ValueIndex()];
    SAFEARRAY* array = call.In<SAFEARRAY*>(call.ValueIndex());
    if (const HRESULT hr = CheckArray(call, array); FAILED(hr)) return hr;

    const size_t length = Elements<uint8_t>(array).size();  // the same for elements of any type
    if (given.most && length > static_cast<size_t>(*given.most))
        return call.Errors().ReportInvalidValueError(call.member.name, parameter.name, given.refusal);
    if (parameter.type == Type::EnumArray && length == 0)
        return Fail(E_INVALIDARG, std::string(parameter.name).append(" is empty"));
    if (const HRESULT hr = call.CheckRefused(); FAILED(hr)) return hr;
    return call.Send(call.Command() + ListText(words, call, array));
}

HRESULT ReadWith(const BooleanWords& words, Call& call, const ReadListConstants& given) {
    const size_t i = call.ValueIndex();
    const Type type = call.member.parameters[i].type;
    SAFEARRAY*& list = call.Out<SAFEARRAY*>(i);
    if (call.Simulating()) {
        // A selector that has no keyword is refused in any case.
        if (call.HasCommand()) call.Fill(*call.member.command.FindModelEntry(call.Family()));
        list = SimulatedList(given, type);
        return S_OK;
    }
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    if (type == Type::BoolArray) return ReadBooleans(words, call, list);
    if (type == Type::EnumArray) return ReadKeywords(call, list);
    return call.IO().FormattedReadList(ElementType(type), ",", &list);
}

}  // namespace

HRESULT WriteList(Call& call, const WriteListConstants& given) {
    return WriteWith(kDigits, call, given);
}

HRESULT ReadList(Call& call, const ReadListConstants& given) {
    return ReadWith(kDigits, call, given);
}

HRESULT WriteYesNoList(Call& call, const WriteListConstants& given) {
    return WriteWith(kYesNo, call, given);
}

HRESULT ReadYesNoList(Call& call, const ReadListConstants& given) {
    return ReadWith(kYesNo, call, given);
}

HRESULT ReadValues(Call& call, const ReadValuesConstants& given) {
    const size_t count = call.member.parameters.size();
    const Type type = call.member.parameters[0].type;
    if (call.Simulating() || type == Type::Double)
        for (size_t i = 0; i < count; ++i) call.Answer(i, {{}, type == Type::Bool ? VARIANT_TRUE : 0.0});
    if (call.Simulating()) return S_OK;

    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    std::vector<std::string> items;
    if (const HRESULT hr = ReadItems(call, items, static_cast<size_t>(given.most)); FAILED(hr)) return hr;

    bool understood = items.size() >= count || type == Type::Double;
    for (size_t i = 0; i < std::min(count, items.size()); ++i) {
        if (AnswerItem(call, i, items[i])) continue;
        understood = false;
        if (given.ordered) break;
    }
    return understood ? S_OK : call.Errors().ReportError(Message::UnexpectedResponse);
}

}  // namespace mervon
