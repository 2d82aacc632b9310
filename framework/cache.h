#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>

#include "platform/owned.h"

namespace mervon {

/// One cached property value. While simulating, what a setter stored is what the getter returns.
class CCacheEntry {
public:
    using Value = std::variant<int32_t, double, std::u16string>;

    bool IsValid() const { return valid_; }
    void Validate() { valid_ = true; }
    void Invalidate() { valid_ = false; }

    /// Null unless a value of this kind is stored and valid.
    template <class T>
    const T* GetValue() const {
        return valid_ ? std::get_if<T>(&value_) : nullptr;
    }
    template <class T>
    void SetValue(const T& value) {
        value_ = value;
        valid_ = true;
    }

private:
    Value value_;
    bool valid_ = false;
};

/// The cached values of one node, by "Interface.Property".
class CCacheManager {
public:
    CCacheEntry& GetOrCreateCacheEntry(std::string_view key);
    void InvalidateAllCacheEntries();
    void RemoveAllCacheEntries() { entries_.clear(); }

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    std::unordered_map<std::string, CCacheEntry, Hash, std::equal_to<>> entries_;
};

}  // namespace mervon
