/*
 * Plays the C caller for one member: it turns the texts of a trial into C arguments, calls the
 * function, and turns what that wrote back into texts that can be compared. CProgram::Try makes a
 * CVariable for each value of the trial. The variable owns the memory that its arguments point to,
 * so it must stay in place until its output is read. The session is attached to the driver object
 * of the program's own stage, whose answer has to be set before the call.
 */
#include "tests/walk/c_program.h"

#include <list>

namespace mervon::walk {

namespace {

constexpr size_t kRoom = 1000;

/// The program's variables for one parameter of the member.
class CVariable {
public:
    CVariable(const Parameter& parameter, const std::string& value) : parameter_(parameter) {
        const bool given = parameter.direction != Direction::Out;
        if (parameter.type == Type::String) {
            null_ = value == kNull && parameter.direction == Direction::In;
            text_ = parameter.direction == Direction::In ? value : std::string(kRoom, '?');
            return;
        }
        Values values = parameter.array ? Split(value) : Values{value};
        // The array that a member fills with bytes is only room.
        const bool room = !given || (parameter.type == Type::Byte && parameter.direction == Direction::InOut);
        // A number that the function leaves alone comes back as 77, which is easier to notice than
        // a 0.
        if (room) values.assign(parameter.array ? kRoom : 1, "77");
        size_ = static_cast<ViInt32>(values.size());
        // Every C type gets its copy, and the parameter's type picks one later: 2.5 is kept as
        // 2.5, as 2 and as VI_TRUE.
        for (const std::string& one : values) {
            reals_.push_back(NumberOf(one));
            longs_.push_back(static_cast<ViInt32>(reals_.back()));
            booleans_.push_back(longs_.back() ? VI_TRUE : VI_FALSE);
            text_ += static_cast<ViChar>(longs_.back());
        }
    }

    void AppendTo(std::vector<Word>& arguments) {
        const bool in = parameter_.direction == Direction::In;
        if (parameter_.type == Type::String) {
            if (!in) arguments.push_back(static_cast<ViInt32>(kRoom));
            arguments.push_back(null_ ? nullptr : Address());
        } else if (parameter_.array) {
            // An input array is a size and an address. One that is filled also passes the place
            // for its actual size.
            arguments.insert(arguments.end(), {size_, Address()});
            if (!in) arguments.push_back(&actualSize_);
        } else {
            arguments.push_back(in ? Scalar() : Address());
        }
    }

    std::string Value() const {
        if (parameter_.type == Type::String) return text_.c_str();
        Values values;
        // An actual size of 1001 with room for 1000 ends in "no room" instead of a read past the
        // end.
        for (ViInt32 i = 0; i < (parameter_.array ? actualSize_ : 1); ++i)
            values.push_back(i < size_ ? Element(static_cast<size_t>(i)) : "no room");
        return Join(values);
    }

private:
    Word Scalar() const {
        if (parameter_.type == Type::Bool) return booleans_[0];
        return parameter_.type == Type::Double ? Word(reals_[0]) : Word(longs_[0]);
    }

    void* Address() {
        switch (parameter_.type) {
            case Type::Bool: return booleans_.data();
            case Type::Double: return reals_.data();
            case Type::Byte:
            case Type::String: return text_.data();
            default: return longs_.data();
        }
    }

    std::string Element(size_t i) const {
        switch (parameter_.type) {
            // Only VI_TRUE itself counts as "true"; another nonzero value is shown by its number's
            // own text.
            case Type::Bool: return booleans_[i] == VI_TRUE ? "true" : ValueOf(Type::Bool, booleans_[i]);
            case Type::Double: return ValueOf(Type::Double, reals_[i]);
            case Type::Byte: return ValueOf(Type::Byte, static_cast<uint8_t>(text_[i]));
            default: return ValueOf(Type::Long, longs_[i]);
        }
    }

    const Parameter& parameter_;
    bool null_ = false;
    std::string text_;
    std::vector<ViBoolean> booleans_;
    std::vector<ViInt32> longs_;
    std::vector<ViReal64> reals_;
    ViInt32 size_ = 0, actualSize_ = 0;
};

}  // namespace

CProgram::CProgram(const Driver& driver, const Family& family) : stage(driver, family) {
    EXPECT_EQ(Mvr_AttachToExistingCOMSession(stage.host.Get(), &vi), VI_SUCCESS);
}

CProgram::~CProgram() {
    EXPECT_EQ(Mvr_close(vi), VI_SUCCESS);
}

Outcome CProgram::Try(const CWay& way, const Target& target, const Trial& trial) {
    const Member& member = target.member;
    std::string selector = target.item;
    std::vector<Word> arguments{vi};
    if (way.attribute || *member.itemGetter) arguments.push_back(selector.data());
    if (way.attribute) arguments.push_back(*way.attribute);
    // A list, because its elements never move: the arguments already hold addresses inside earlier
    // variables, such as that of actualSize_.
    std::list<CVariable> variables;
    for (size_t i = 0; i < trial.size(); ++i)
        variables.emplace_back(member.parameters[i], trial[i]).AppendTo(arguments);

    stage.AnswerAs(member, trial);
    Mvr_ClearError(vi);
    Outcome outcome;
    outcome.result = way.function(arguments);

    ViChar error[kRoom] = "";
    ViStatus status = VI_SUCCESS;
    Mvr_GetError(vi, &status, kRoom, error);
    // The text counts only if it belongs to the status that this call returned.
    if (status == outcome.result) outcome.error = error;
    auto parameter = member.parameters.begin();
    for (const CVariable& variable : variables)
        if (parameter++->direction != Direction::In) outcome.outputs.push_back(variable.Value());
    stage.TakeArrivals(outcome);
    return outcome;
}

}  // namespace mervon::walk
