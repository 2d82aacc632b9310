/*
 * Fills a member's command text with the client's arguments, sends it, and maps enum values to
 * keywords and replies back to values. RunMember has Fill build the text before the body runs; the
 * body then sends it with Send or SendQuery, or replaces it with SetCommand. An argument that
 * cannot go into a command is reported and thrown as Refused, which RunMember catches, so filling
 * belongs inside a running call.
 */
#include "framework/road/call.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "framework/support/format.h"
#include "framework/support/reply.h"
#include "framework/transport/visa_provider.h"
#include "platform/visa/right_of_way.h"

namespace mervon {

namespace {

// A client's text must not end its command, begin another one or take in the one that follows.

std::string WithQuotesDoubled(std::string_view text) {
    std::string quoted;
    for (const char c : text) {
        quoted += c;
        if (c == '"') quoted += c;
    }
    return quoted;
}

bool HoldsControlCharacter(std::string_view text) {
    // The cast matters where char is signed: UTF-8 bytes above 0x7F would be negative there and
    // count as below 0x20.
    return std::any_of(text.begin(), text.end(),
                       [](char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7F; });
}

/// For a text that has no quotes of the command's around it. It may hold quoted parameters of its own;
/// outside of these no semicolon, no start of a block, and no quote in the middle of a word, on which
/// instruments disagree.
bool IsOnlyParameters(std::string_view text) {
    char openQuote = 0, before = ' ';
    for (const char c : text) {
        if (openQuote) {
            if (c == openQuote) openQuote = 0;
        } else if (c == '"' || c == '\'') {
            // A quote right after its own kind passes, because the first of a doubled pair closes
            // the string and the second opens it again: in "a""b" the scan closes at the second
            // quote and reopens at the third. In ab"c" the quote follows a letter and the text is
            // refused.
            if (before != ' ' && before != ',' && before != c) return false;
            openQuote = c;
        } else if (c == ';' || (before == '#' && c >= '0' && c <= '9')) {
            return false;
        }
        before = c;
    }
    // A quote left open would take in the rest of the command.
    return !openQuote;
}

}  // namespace

void Call::Answer(size_t i, const Constant& value) const {
    switch (member.parameters[i].type) {
        case Type::Bool:
        // VARIANT_BOOL is a 16-bit number as well, so a true value has to come as -1.
        case Type::Short: Out<int16_t>(i) = static_cast<int16_t>(value.number); break;
        case Type::Double: Out<double>(i) = value.number; break;
        case Type::String:
            // The old string is freed and the variable nulled first, so that it does not point to
            // freed memory if making the new one throws.
            SysFreeString(std::exchange(Out<BSTR>(i), nullptr));
            Out<BSTR>(i) = Bstr(value.text).Detach();
            break;
        default: Out<int32_t>(i) = static_cast<int32_t>(value.number); break;
    }
}

void Call::AnswerSimulated() const {
    const Constant* simulated = member.simulated.FindModelEntry(Family());
    Answer(ValueIndex(), simulated ? *simulated : Constant{});
}

// ---- Enums

const std::string_view* Call::FindKeyword(size_t argument, int32_t value) const {
    const CEnumCommandTable own{.commands = member.keywords};
    // The member's own keywords go before the enumeration's, but for the value alone; a selector
    // is looked up just in the enumeration.
    const std::string_view* keyword =
        argument == ValueIndex() ? own.LookupEnumCommand(Family(), value) : nullptr;
    return keyword ? keyword : member.parameters[argument].enumeration->LookupEnumCommand(Family(), value);
}

const int32_t* Call::FindEnumValue(size_t argument, std::string_view reply) const {
    const CEnumCommandTable own{.commands = member.keywords};
    const CEnumCommandTable& table = *member.parameters[argument].enumeration;
    const std::string field =
        member.reading == Reading::Number ? Fields(Unquoted(reply), 1)[0] : std::string(reply);
    const std::string_view text = Trim(field);
    if (const int32_t* value = own.LookupEnumValue(Family(), text)) return value;
    if (const int32_t* value = table.LookupEnumValue(Family(), text)) return value;
    if (member.reading != Reading::Number) return nullptr;

    // Instruments write the same number as "7500", "+7500" or "7.500000000E+03".
    const std::optional<double> number = ParseReal(text);
    const auto found = std::ranges::find_if(
        table.commands, [&](const CEnumCommand& command) { return ParseReal(command.keyword) == number; });
    // The test of number is needed: when the reply is no number, a keyword that is none either
    // would compare equal, both being empty optionals.
    return number && found != table.commands.end() ? &found->value : nullptr;
}

HRESULT Call::CheckRefused() const {
    for (const RefusedValue& refused : member.refused) {
        if (!HoldsFor(refused.families, Family())) continue;
        const bool list = member.parameters[refused.argument].type == Type::EnumArray;
        // An array argument holds a pointer, so its number is not read. A single value is viewed
        // as an array of one to share the search.
        const int32_t single = list ? 0 : In<int32_t>(refused.argument);
        const std::span<const int32_t> values =
            list ? Elements<int32_t>(In<SAFEARRAY*>(refused.argument)) : std::span(&single, 1);
        if (std::ranges::find(values, refused.value) == values.end()) continue;
        return refused.message == Message::InvalidValue
                   ? Errors().ReportInvalidValueError(refused.method, refused.parameter, refused.constant)
                   : Errors().ReportError(refused.message,
                                          {refused.constant, refused.parameter, refused.method});
    }
    return S_OK;
}

// ---- Commands

int32_t Call::OwnNumber() const {
    switch (member.numberSource) {
        case NumberSource::Item: return Item().InstrumentNumber();
        case NumberSource::Place: return Item().Position();
        default: return Root().Number(member.number);
    }
}

std::string Call::QuotedText(size_t argument, std::string_view text) const {
    if (HoldsControlCharacter(text)) throw Refused{InvalidValue(argument)};
    return WithQuotesDoubled(text);
}

/// An argument as it goes into a command, where "%d" makes a whole number of a real. What no command may hold
/// ends the call.
std::string Call::ArgumentText(size_t i, const Conversion& place) const {
    const Parameter& parameter = member.parameters[i];
    switch (parameter.type) {
        case Type::Bool: return In<bool>(i) ? "1" : "0";
        case Type::Short: return std::to_string(In<int16_t>(i));
        // Under "%d", 2.5 goes out as 3 and -2.5 as -3, since std::round takes halves away from
        // zero.
        case Type::Double: return NumberText(place.letter == 'd' ? std::round(In<double>(i)) : In<double>(i));
        case Type::String: {
            const std::string text = In<std::string>(i);
            if (place.before == '"') return QuotedText(i, text);
            if (HoldsControlCharacter(text) || !IsOnlyParameters(text)) throw Refused{InvalidValue(i)};
            return text;
        }
        case Type::Enum: {
            if (const std::string_view* keyword = FindKeyword(i, In<int32_t>(i)))
                return std::string(*keyword);
            // Without its keyword a selector would address another window or port, and a number cannot be
            // left out.
            const bool selector = member.kind != Kind::Method && i != ValueIndex();
            // What gets past this is a property's value or a method's argument at a "%s", and it
            // becomes an empty text.
            if (selector || place.letter != 's' || member.refusesUnknownEnum) throw Refused{InvalidValue(i)};
            return {};
        }
        default: return std::to_string(In<int32_t>(i));
    }
}

// Gathers the values in the order of the conversions. For a member with number 2 and a text such
// as "MARK%d:X %s", the header's "%d" takes 2 and "%s" the first argument that goes in.
std::string Call::Fill(std::string_view text) const {
    std::vector<FormatValue> values;
    size_t argument = 0, conversions = 0;
    const auto goesIn = [&](const Parameter& parameter) {
        return parameter.direction == Direction::In && !parameter.timeout;
    };
    for (auto place = FindConversion(text); place; place = FindConversion(text, place->end)) {
        // A keyword "A B" adds two values at the first conversion; at the second, conversions is 1
        // and values.size() is 2, so no argument is used up.
        if (conversions++ < values.size()) continue;  // a keyword of several pieces has filled it
        if (member.numberSource == NumberSource::Name && values.empty()) {
            values.emplace_back(WithQuotesDoubled(Item().GetRepCapInstanceName()));
            continue;
        }
        if (member.numberSource != NumberSource::None && place->IsHeaderNumber()) {
            values.emplace_back(OwnNumber());
            continue;
        }
        // A numbered conversion moves the position for those that follow: after "%2$s" a plain
        // "%s" goes on with the third argument. Outputs and time-outs are passed over.
        argument = place->argument.value_or(argument);
        while (argument < member.parameters.size() && !goesIn(member.parameters[argument])) ++argument;
        if (argument == member.parameters.size()) break;
        const std::string value = ArgumentText(argument, *place);
        // An empty text must still add a value, or the later conversions would shift.
        if (member.parameters[argument].type == Type::Enum && !value.empty())
            for (const std::string_view piece : Cut(value, " ")) values.emplace_back(piece);
        else
            values.emplace_back(value);
        ++argument;
    }
    return Format(text, std::span<const FormatValue>(values));
}

void Call::SetCommand(std::string command) {
    command_ = std::move(command);
    // CommandScope pushed a copy, so the stack has to follow the change; with ownCommand the text
    // is sent from command_ itself.
    if (!member.ownCommand) IO().ReplaceCommand(command_);
}

// With timeoutBelow 5000 and timeout 30000, a session at 2000 gets 30000 and one at 8000 keeps its
// own. A negative or unreadable current time-out also leaves the session's setting alone. With
// timeoutBelow at 0 the member's time-out holds as it is.
int32_t Call::Timeout() const {
    if (!member.timeoutBelow) return member.timeout;
    int32_t current = 0;
    const bool isShorter =
        SUCCEEDED(IO().GetIOTimeout(&current)) && current >= 0 && current < member.timeoutBelow;
    return isShorter ? member.timeout : kKeepTimeout;
}

HRESULT Call::Send() const {
    if (member.ownCommand) return Send(command_);
    // Declared before the clear and held to the end of the function, so that it spans the clear
    // and the command after it.
    const RightOfWay first(member.clearsFirst ? Root().Provider().Session() : nullptr);
    if (member.clearsFirst) IO().DeviceClear();
    return member.polls ? IO().InstrPrintCommand(Timeout()) : IO().InstrPrintCommandNoPoll(Timeout());
}

HRESULT Call::Send(std::string_view text) const {
    const RightOfWay first(member.clearsFirst ? Root().Provider().Session() : nullptr);
    if (member.clearsFirst) IO().DeviceClear();
    return member.polls ? IO().InstrPrint(text, Timeout()) : IO().InstrPrintNoPoll(text, Timeout());
}

// The member's polls setting plays no part here, as the reply has yet to be read when this
// returns.
HRESULT Call::SendQuery() const {
    return member.ownCommand ? IO().InstrPrintNoPoll(command_, Timeout())
                             : IO().InstrPrintCommandNoPoll(Timeout());
}

// The number of arguments is not compared with the other member's parameters, so the caller must
// give them all, in order.
HRESULT Call::Invoke(std::string_view name, std::initializer_list<Argument> arguments) const {
    const MemberRecord* other = member.interface->Find(name);
    return other ? RunMember(node, *other, arguments.begin()) : E_NOTIMPL;
}

// The step's argument is passed by its address in the client's array, so the property finds its
// value at position 0.
HRESULT Call::Invoke(const PropertyStep& step) const {
    return RunMember(node, member.interface->members[step.accessor], &Raw(step.argument));
}

HRESULT Call::InvalidValue(size_t argument) const {
    const Parameter& parameter = member.parameters[argument];
    if (parameter.type == Type::Double)
        return Errors().ReportInvalidValueError(member.name, parameter.name, In<double>(argument));
    if (parameter.type == Type::String)
        return Errors().ReportInvalidValueError(member.name, parameter.name, In<std::string>(argument));
    return Errors().ReportInvalidValueError(member.name, parameter.name, In<int32_t>(argument));
}

}  // namespace mervon
