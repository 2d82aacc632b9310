/*
 * Moves values between the text of the walk and the variables that a COM call needs. A Variable
 * parses its text once, when it is built: lists go through Split and ArrayOf, single values
 * through NumberOf or Bstr. Argument then hands the member the value or its address, and Value
 * turns what the variable holds after the call back into text, with ValuesOf and Join for arrays.
 * Its reading is therefore that of the member's output only once the call has returned.
 */
#include "tests/walk/values.h"

#include <charconv>

namespace mervon::walk {

namespace {

/// Runs `use` with the variant type of an array's elements and a value of their C++ type.
template <class Use>
auto WithElementType(Type type, Use use) {
    // The zero that goes along only carries the C++ type, from which the generic lambdas deduce T.
    // Types without a case of their own, Short among them, have 32-bit elements.
    switch (type) {
        case Type::Bool: return use(VT_BOOL, VARIANT_BOOL{});
        case Type::Byte: return use(VT_UI1, uint8_t{});
        case Type::Double: return use(VT_R8, double{});
        default: return use(VT_I4, int32_t{});
    }
}

// The caller owns the array. No values give an array of length zero, not a null pointer.
SAFEARRAY* ArrayOf(Type type, const Values& values) {
    return WithElementType(type, [&]<class T>(VARTYPE elementType, T) {
        SAFEARRAY* array = SafeArrayCreateVector(elementType, 0, static_cast<uint32_t>(values.size()));
        auto value = values.begin();
        for (T& element : Elements<T>(array)) element = static_cast<T>(NumberOf(*value++));
        return array;
    });
}

Values ValuesOf(Type type, SAFEARRAY* array) {
    Values values;
    // Strings are read apart, since WithElementType knows numbers only.
    if (type == Type::String)
        for (const BSTR text : Elements<BSTR>(array)) values.push_back(Utf8(text));
    else
        WithElementType(type, [&]<class T>(VARTYPE, T) {
            for (const T element : Elements<T>(array)) values.push_back(ValueOf(type, element));
        });
    return values;
}

}  // namespace

std::string Join(const Values& values, std::string_view separator) {
    std::string text;
    // Compares addresses, not contents, so that a repeated value still gets its separator: "1" and
    // "1" give "1,1".
    for (const std::string& value : values) text.append(&value == &values[0] ? "" : separator).append(value);
    return text;
}

Values Split(std::string_view text, char separator) {
    // Empty text gives no pieces, and other text starts with one empty piece, so back() has
    // something to append to. "a," gives "a" and an empty piece.
    Values pieces(!text.empty());
    bool quoted = false;
    for (const char c : text) {
        // Quotes stay in the piece. A doubled quote flips the state twice and so does not end the
        // quoted part.
        quoted ^= c == '"';
        if (c == separator && !quoted)
            pieces.emplace_back();
        else
            pieces.back() += c;
    }
    return pieces;
}

double NumberOf(const std::string& value) {
    // "false", like other text that does not begin with a number, becomes 0, which is
    // VARIANT_FALSE.
    return value == "true" ? VARIANT_TRUE : std::atof(value.c_str());
}

std::string ValueOf(Type type, double number) {
    // A Bool other than -1 or 0 stays a number, so that a 5 shows as "5" and not as "true".
    if (type == Type::Bool && number == VARIANT_TRUE) return "true";
    if (type == Type::Bool && number == VARIANT_FALSE) return "false";
    char text[32];
    // Fifteen digits hide the rounding of binary fractions: 0.1 + 0.2 gives "0.3". to_chars writes
    // no terminator, hence the end pointer.
    return {text, std::to_chars(text, std::end(text), number, std::chars_format::general, 15).ptr};
}

// Keeps a reference to the parameter, which must outlive the variable.
Variable::Variable(const Parameter& parameter, const std::string& value)
    : parameter_(parameter), null_(value == kNull) {
    if (null_ || parameter.direction == Direction::Out) return;
    if (parameter.array)
        array_ = ArrayOf(parameter.type, Split(value));
    else if (parameter.type == Type::String)
        text_ = Bstr(value).Detach();
    else
        short_ = static_cast<int16_t>(long_ = static_cast<int32_t>(double_ = NumberOf(value)));
}

// Also frees what a member has stored through the address.
Variable::~Variable() {
    SysFreeString(text_);
    SafeArrayDestroy(array_);
    if (object_) object_->Release();
}

void* Variable::Address() {
    // Must come before the switch, because an array's type is that of its elements.
    if (parameter_.array) return &array_;
    switch (parameter_.type) {
        case Type::Bool:
        case Type::Short: return &short_;
        case Type::Double: return &double_;
        case Type::String: return &text_;
        case Type::Interface: return &object_;
        default: return &long_;
    }
}

Word Variable::Argument() {
    // Arrays go by address in both directions. A null value by itself matters only here: an input
    // passed by value goes as zero or as a null string.
    if (parameter_.array || parameter_.direction != Direction::In) return null_ ? nullptr : Address();
    switch (parameter_.type) {
        case Type::Bool:
        case Type::Short: return short_;
        case Type::Double: return double_;
        case Type::String: return text_;
        default: return long_;
    }
}

std::string Variable::Value() const {
    // A missing array is "(null)", an empty one is empty text.
    if (parameter_.array) return array_ ? Join(ValuesOf(parameter_.type, array_)) : kNull;
    switch (parameter_.type) {
        case Type::Bool:
        case Type::Short: return ValueOf(parameter_.type, short_);
        case Type::Double: return ValueOf(parameter_.type, double_);
        case Type::String: return text_ ? Utf8(text_) : kNull;
        case Type::Interface: return object_ ? "an object" : kNull;
        default: return ValueOf(parameter_.type, long_);
    }
}

}  // namespace mervon::walk
