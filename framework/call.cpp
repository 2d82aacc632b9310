/*
 * Builds command text from a member's description and the client's arguments, and sends it. Fill
 * walks through the placeholders of a text and takes values from the member's own number or from
 * ArgumentText. An argument that cannot go into a command is reported by InvalidValue and thrown
 * as Refused with that result, so whoever calls Fill must expect an exception. Send chooses
 * between the member's own text and the pushed command.
 */
#include "framework/call.h"

#include <algorithm>
#include <vector>

#include "framework/format.h"

namespace mervon {

namespace {

/// A text between quotes ends at the next quote, and a command at the next line feed: neither may come from a
/// client's text.
std::string QuotedText(const std::string& text) {
    std::string quoted;
    for (const char c : text) {
        quoted += c;
        if (c == '"') quoted += c;
    }
    return quoted;
}

bool HoldsControlCharacter(std::string_view text) {
    // Without the cast, UTF-8 bytes above 0x7F would be negative where char is signed and would
    // pass for control characters.
    return std::any_of(text.begin(), text.end(),
                       [](char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7F; });
}

}  // namespace

// Null both for a position past the list and for a family without an entry; Text turns either into
// an empty text.
const Constant* Call::FindConstant(size_t i) const {
    return i < member.constants.size() ? member.constants[i].FindModelEntry(Family()) : nullptr;
}

std::string_view Call::Text(size_t i) const {
    const Constant* constant = FindConstant(i);
    return constant ? constant->text : std::string_view();
}

int32_t Call::Number(size_t i) const {
    const Constant* constant = FindConstant(i);
    return constant ? static_cast<int32_t>(constant->number) : 0;
}

int32_t Call::OwnNumber() const {
    // The cast is not checked at run time, so a record may use Position only when its node is a
    // CRepCap.
    return member.numberSource == NumberSource::Position ? static_cast<CRepCap&>(node).InstrumentNumber()
                                                         : Root().Number(member.number);
}

std::string Call::ArgumentText(size_t i) const {
    const Parameter& parameter = member.parameters[i];
    switch (parameter.type) {
        case Type::Bool: return In<bool>(i) ? "1" : "0";
        case Type::Double: return NumberText(In<double>(i));
        case Type::String: {
            const std::string text = In<std::string>(i);
            if (HoldsControlCharacter(text)) throw Refused{InvalidValue(i)};
            return QuotedText(text);
        }
        case Type::Enum: {
            const int32_t value = In<int32_t>(i);
            const std::string_view* keyword = parameter.enumeration->LookupEnumCommand(Family(), value);
            if (keyword) return std::string(*keyword);
            // A selector without its keyword would address another window or port.
            const bool selector = member.kind != Kind::Method && i != ValueIndex();
            // Past this test a value without a keyword becomes an empty text. ValueIndex separates
            // a property's value from its selectors; in a method no argument counts as a selector.
            if (selector || member.refusesUnknownEnum) throw Refused{InvalidValue(i)};
            return {};
        }
        default: return std::to_string(In<int32_t>(i));
    }
}

std::string Call::Fill(std::string_view text) const {
    std::vector<FormatValue> values;
    size_t argument = 0;
    for (size_t at = text.find('%'); at != std::string_view::npos; at = text.find('%', at + 1)) {
        // A placeholder that directly follows a letter belongs to the header. For a member
        // numbered 2 with the argument 5, "TRAC%d:LEV %d" collects 2 and then 5, as the second
        // placeholder follows a space.
        const bool inHeader = at > 0 && text[at - 1] != ' ' && text[at - 1] != ',';
        if (member.numberSource != NumberSource::None && inHeader && text[at + 1] == 'd') {
            values.emplace_back(OwnNumber());
            continue;
        }
        // Parameters that are not inputs have no text to give and are passed over; a placeholder
        // after the last input collects nothing.
        while (argument < member.parameters.size() && member.parameters[argument].direction != Direction::In)
            ++argument;
        if (argument < member.parameters.size()) values.emplace_back(ArgumentText(argument++));
    }
    return Format(text, std::span<const FormatValue>(values));
}

HRESULT Call::Send() const {
    // Leaves before the clear below because the other overload does its own; otherwise the device
    // would be cleared twice.
    if (member.ownCommand) return Send(command_);
    if (member.clearsFirst) IO().DeviceClear();
    return member.polls ? IO().InstrPrintCommand(member.timeout)
                        : IO().InstrPrintCommandNoPoll(member.timeout);
}

HRESULT Call::Send(std::string_view text) const {
    if (member.clearsFirst) IO().DeviceClear();
    return member.polls ? IO().InstrPrint(text, member.timeout) : IO().InstrPrintNoPoll(text, member.timeout);
}

HRESULT Call::Invoke(std::string_view name, std::initializer_list<Argument> arguments) const {
    // The arguments travel as a bare pointer without a count, so the caller must give all that the
    // other member reads, in its order and with its types.
    for (const MemberRecord& other : member.interface->members)
        if (other.name == name) return RunMember(node, other, arguments.begin());
    return E_NOTIMPL;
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
