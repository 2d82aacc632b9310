/*
 * Writes and reads comma-separated lists, converting between SAFEARRAYs or single out parameters
 * and the instrument's text. WriteWith checks the client's array before it sends the command with
 * the text that ListText makes of the elements. ReadWith sends the query and then reads the reply
 * by the declared type of the list: booleans and keywords go through ReadItems and are translated,
 * numbers go straight to the caller. ReadValues spreads a reply over the parameters instead. A
 * query and its reply share one exchange.
 */
#include <vector>

#include "framework/support/buffers.h"
#include "framework/trace/method_trace.h"
#include "mervon/error.h"
#include "personality/bodies.h"

namespace mervon {

namespace {

// A reply with more keywords than this fails. Lists of booleans and numbers are read without such
// a limit.
constexpr size_t kMostKeywords = 2000;

/// How an instrument writes the elements of a list of booleans.
struct BooleanWords {
    std::string_view yes, no;
};
constexpr BooleanWords kDigits{"1", "0"}, kYesNo{"YES", "NO"};

// Enum values travel as 32-bit integers, so arrays of them take the default branch along with
// plain integer arrays.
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
    const VARTYPE wanted = ElementType(parameter.type);
    if (IsArrayOf(wanted, array)) return S_OK;
    return Fail(
        E_INVALIDARG,
        std::string(parameter.name).append(" takes a one-dimensional array of ").append(ElementName(wanted)));
}

/// No element may be left out: the instrument could take those behind the gap for other offsets.
std::string KeywordText(const Call& call, int32_t value) {
    if (const std::string_view* keyword = call.FindKeyword(call.ValueIndex(), value))
        return std::string(*keyword);
    const Parameter& parameter = call.member.parameters[call.ValueIndex()];
    // Join wants a text from its callback, so a value without a keyword can end the work only by
    // an exception. WriteWith builds the whole text before it calls Send, so nothing has gone out
    // by then.
    throw Refused{call.Errors().ReportInvalidValueError(call.member.name, parameter.name, value)};
}

template <class T, class ToText>
std::string Join(SAFEARRAY* array, std::string_view separator, const ToText& toText) {
    std::string list;
    for (const T& element : Elements<T>(array)) list.append(toText(element)).append(separator);
    // Cuts the separator after the last element: 10 and 20 give "10,20," and then "10,20". For an
    // empty array the minimum is 0, so the subtraction cannot wrap around.
    return list.substr(0, list.size() - std::min(list.size(), separator.size()));
}

std::string ListText(const BooleanWords& words, const Call& call, SAFEARRAY* array) {
    switch (call.member.parameters[call.ValueIndex()].type) {
        case Type::BoolArray:
            // Taking the VARIANT_BOOL as a bool makes every value but 0 true, including the usual
            // -1.
            return Join<VARIANT_BOOL>(array, ",", [&](bool value) { return value ? words.yes : words.no; });
        case Type::DoubleArray: return Join<double>(array, ",", NumberText);
        case Type::EnumArray:
            // Keywords bring their own leading space. For the other types the command text must
            // end in one, as ":ACP:OFFS%d:LIST " does.
            return " " + Join<int32_t>(array, ", ", [&](int32_t value) { return KeywordText(call, value); });
        default: return Join<int32_t>(array, ",", [](int32_t value) { return std::to_string(value); });
    }
}

// ---- Reading

template <class T>
SAFEARRAY* NewArray(VARTYPE type, const std::vector<T>& elements) {
    // Detach takes the array away from the temporary, which would otherwise free it at the end of
    // this statement. Whoever receives the pointer owns the array.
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

/// The items of a reply as texts, or as numbers of type T; fails when there are more than `most`.
template <class T>
HRESULT ReadItems(const Call& call, std::vector<T>& items, size_t most = SIZE_MAX) {
    constexpr bool texts = std::is_same_v<T, std::string>;
    using Element = std::conditional_t<texts, BSTR, T>;
    SAFEARRAY* array = nullptr;
    const HRESULT hr = call.IO().FormattedReadList(TraceTypeOf<Element>(), ",", &array);
    // Frees the array on every way out, also after a failed read. The BSTRs go with it, which is
    // why texts are copied into strings of their own.
    const Variant owner(TraceTypeOf<Element>(), array);
    for (const Element element : Elements<Element>(array))
        if constexpr (texts)
            items.push_back(Utf8(element));
        else
            items.push_back(element);
    // The number of items is judged before the result of the read, so too many of them give E_FAIL
    // whatever hr says.
    if (items.size() <= most) return hr;
    return Fail(E_FAIL, "The instrument's answer has more than " + std::to_string(most) + " values");
}

/// Every item but `yes` is false.
template <class T>
HRESULT ReadBooleans(const Call& call, const T& yes, SAFEARRAY*& list) {
    // The type of `yes` decides how the reply is read: a number makes the items numbers, a string
    // makes them texts.
    std::vector<T> items;
    const HRESULT hr = ReadItems(call, items);
    if (FAILED(hr)) return hr;
    std::vector<VARIANT_BOOL> values;
    for (const T& item : items) values.push_back(VariantBool(item == yes));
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
        // One unknown keyword spoils the whole reply. The caller's list is assigned after the
        // loop, so it is left untouched here.
        if (!value) return call.Errors().ReportError(Message::UnexpectedResponse);
        values.push_back(*value);
    }
    list = NewArray(VT_I4, values);
    return hr;
}

/// A number for each parameter, or none at all. A truth value is a whole number that is not 0.
template <class Number>
HRESULT AnswerNumbers(const Call& call, const ReadValuesConstants& given) {
    const size_t count = call.member.parameters.size();
    std::vector<Number> numbers;
    if (const HRESULT hr = ReadItems(call, numbers, static_cast<size_t>(given.most)); FAILED(hr)) return hr;
    // Too few values leave the parameters as they were. Values beyond the last parameter are
    // ignored as long as there are no more than `most`.
    if (numbers.size() < count) return call.Errors().ReportError(Message::UnexpectedResponse);
    for (size_t i = 0; i < count; ++i)
        if constexpr (std::is_same_v<Number, double>)
            call.Out<double>(i) = numbers[i];
        else
            call.Out<VARIANT_BOOL>(i) = VariantBool(numbers[i] != 0);
    return S_OK;
}

// Unlike AnswerNumbers, this fills what it can before it reports an error. If the second of four
// keywords is unknown, parameters 1, 3 and 4 are set, or parameter 1 alone when `ordered` is
// given; the result is UnexpectedResponse either way.
HRESULT AnswerKeywords(const Call& call, const ReadValuesConstants& given) {
    const size_t count = call.member.parameters.size();
    std::vector<std::string> items;
    if (const HRESULT hr = ReadItems(call, items, static_cast<size_t>(given.most)); FAILED(hr)) return hr;
    bool understood = items.size() >= count;
    for (size_t i = 0; i < std::min(count, items.size()); ++i) {
        if (const int32_t* value = call.FindEnumValue(i, items[i])) {
            call.Out<int32_t>(i) = *value;
            continue;
        }
        understood = false;
        if (given.ordered) break;
    }
    return understood ? S_OK : call.Errors().ReportError(Message::UnexpectedResponse);
}

HRESULT WriteWith(const BooleanWords& words, Call& call, const WriteListConstants& given) {
    // A simulated write succeeds without a look at the array, even if that is null or of the wrong
    // type.
    if (call.Simulating()) return S_OK;
    const Parameter& parameter = call.member.parameters[call.ValueIndex()];
    SAFEARRAY* array = call.In<SAFEARRAY*>(call.ValueIndex());
    if (const HRESULT hr = CheckArray(call, array); FAILED(hr)) return hr;

    const size_t length = Elements<uint8_t>(array).size();  // the same for elements of any type
    // With `most` 12, twelve elements pass and thirteen are refused. Without it any length goes.
    if (given.most && length > static_cast<size_t>(*given.most))
        return call.Errors().ReportInvalidValueError(call.member.name, parameter.name, given.refusal);
    // Applies to keywords alone; an empty list of another type goes out as the bare command.
    if (parameter.type == Type::EnumArray && length == 0)
        return Fail(E_INVALIDARG, std::string(parameter.name).append(" is empty"));
    if (const HRESULT hr = call.CheckRefused(); FAILED(hr)) return hr;
    return call.Send(call.Command() + ListText(words, call, array));
}

template <class T>
HRESULT ReadWith(const T& yes, Call& call, const ReadListConstants& given) {
    const size_t i = call.ValueIndex();
    const Type type = call.member.parameters[i].type;
    // A reference to the caller's out parameter, so the functions below put the new array directly
    // in its place.
    SAFEARRAY*& list = call.Out<SAFEARRAY*>(i);
    if (call.Simulating()) {
        // A selector that has no keyword is refused in any case.
        if (call.HasCommand()) call.Fill(*call.member.command.FindModelEntry(call.Family()));
        list = SimulatedList(given, type);
        return S_OK;
    }
    // Held until the reply has been read, so that no command of another thread comes between it
    // and the query.
    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    if (type == Type::BoolArray) return ReadBooleans(call, yes, list);
    if (type == Type::EnumArray) return ReadKeywords(call, list);
    return call.IO().FormattedReadList(ElementType(type), ",", &list);
}

}  // namespace

HRESULT WriteList(Call& call, const WriteListConstants& given) {
    return WriteWith(kDigits, call, given);
}

HRESULT ReadList(Call& call, const ReadListConstants& given) {
    // The 1 is a number, so the items are read as numbers, and one such as 2 counts as false.
    return ReadWith(uint8_t{1}, call, given);
}

HRESULT WriteYesNoList(Call& call, const WriteListConstants& given) {
    return WriteWith(kYesNo, call, given);
}

HRESULT ReadYesNoList(Call& call, const ReadListConstants& given) {
    // The word is passed as a string, so the items are read as texts and must equal it exactly to
    // be true.
    return ReadWith(std::string(kYesNo.yes), call, given);
}

HRESULT ReadValues(Call& call, const ReadValuesConstants& given) {
    const size_t count = call.member.parameters.size();
    // The first parameter's type stands for all of them.
    const Type type = call.member.parameters[0].type;
    // Reals are set to 0 even before a real query, so they hold 0 if it fails. Booleans and enum
    // values get a fixed answer only while simulating: true and 0.
    if (call.Simulating() || type == Type::Double)
        for (size_t i = 0; i < count; ++i) call.Answer(i, {{}, type == Type::Bool ? VARIANT_TRUE : 0.0});
    if (call.Simulating()) return S_OK;

    const CDriverIOManager::ExchangeScope exchange(call.IO());
    if (const HRESULT hr = call.SendQuery(); FAILED(hr)) return hr;
    switch (type) {
        case Type::Enum: return AnswerKeywords(call, given);
        case Type::Bool: return AnswerNumbers<int32_t>(call, given);
        default: return AnswerNumbers<double>(call, given);
    }
}

}  // namespace mervon
