#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mervon/com.h"

// Which module holds which class. Keys are written in full, "HKEY_CLASSES_ROOT\CLSID\{...}", below
// HKEY_CLASSES_ROOT or HKEY_LOCAL_MACHINE; values are text, and the one without a name is the key's default.
// Everything is kept in one readable file, `registry` in the state directory.

namespace mervon {

class Registry {
public:
    void CreateKey(std::string_view key);
    /// With everything below it.
    void DeleteKey(std::string_view key);
    /// Creates the key when there is none.
    void SetValue(std::string_view key, std::string_view name, std::string_view text);

    bool HasKey(std::string_view key) const { return keys_.contains(key); }
    std::optional<std::string> Value(std::string_view key, std::string_view name = {}) const;
    /// The names right below the key, sorted.
    std::vector<std::string> Subkeys(std::string_view key) const;

    /// The form of the file: a line for each value and for each key without one.
    std::string ToText() const;
    /// Throws std::runtime_error with the number of the first line that is not of that form.
    static Registry FromText(std::string_view text);

private:
    using Values = std::map<std::string, std::string, std::less<>>;
    std::map<std::string, Values, std::less<>> keys_;
};

/// The registry as it stands now. A damaged file is an error that names the line.
HRESULT ReadRegistry(Registry& registry);

/// Reads, changes and writes the registry in one step: others see all of the change or nothing. Other
/// processes and threads wait meanwhile, so the change itself must not use this function or the category
/// manager. When it throws, or the file is damaged, the file stays as it is.
HRESULT ChangeRegistry(const std::function<void(Registry&)>& change);

/// Every class has a key of its own right below this one.
inline constexpr std::string_view kClassesKey = "HKEY_CLASSES_ROOT\\CLSID";
std::string ClassKey(const CLSID& clsid);

}  // namespace mervon
