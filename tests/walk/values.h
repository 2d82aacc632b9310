#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "mervon/owned.h"
#include "tests/walk/members.h"

namespace mervon::walk {

/// The walk keeps values of all types as text, to compare and to show them: "true", "1.5", "Site 7", and
/// "1,2,3" for an array.
using Values = std::vector<std::string>;

/// In the place of an argument that is a pointer.
inline const std::string kNull = "(null)";

std::string Join(const Values& values, std::string_view separator = ",");
/// Cuts at each separator that stands outside of quotes.
Values Split(std::string_view text, char separator = ',');
/// "true" is VARIANT_TRUE.
double NumberOf(const std::string& value);
std::string ValueOf(Type type, double number);

/// A client's variable for one argument of a member.
class Variable {
public:
    Variable(const Parameter& parameter, const std::string& value);
    Variable(const Variable&) = delete;
    ~Variable();

    /// Its value or its address, as the member takes it.
    Word Argument();
    std::string Value() const;
    ComPtr<IUnknown> Object() const { return object_; }

private:
    void* Address();

    const Parameter& parameter_;
    const bool null_;
    int16_t short_ = 0;
    int32_t long_ = 0;
    double double_ = 0;
    BSTR text_ = nullptr;
    SAFEARRAY* array_ = nullptr;
    IUnknown* object_ = nullptr;
};

}  // namespace mervon::walk
