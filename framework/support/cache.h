#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>

#include "mervon/owned.h"

namespace mervon {

/// One cached property value. While simulating, what a setter stored is what the getter returns.
class CCacheEntry {
public:
    /// A text that was set to null is not an empty one.
    using Value = std::variant<int32_t, double, std::u16string, std::nullptr_t>;

    explicit CCacheEntry(const std::atomic<uint32_t>& period) : period_(period) {}

    bool IsValid() const { return validIn_ == period_; }
    void Validate() { validIn_ = period_; }
    void Invalidate() { validIn_ = 0; }

    /// Whether the two stand for the same setting. Real numbers count to 14 decimal places.
    static bool Compare(const Value& cached, const Value& wanted);

    /// Null unless a value of this kind is stored and valid.
    template <class T>
    const T* GetValue() const {
        return IsValid() ? std::get_if<T>(&value_) : nullptr;
    }
    template <class T>
    void SetValue(const T& value) {
        value_ = value;
        Validate();
    }

private:
    Value value_;
    const std::atomic<uint32_t>& period_;
    uint32_t validIn_ = 0;
};

/// The cached values of one node, by "Interface.Property".
class CCacheManager {
public:
    CCacheEntry& GetOrCreateCacheEntry(std::string_view key);
    /// Begins a new period, in which no stored value is valid. The root does this to its items while they may
    /// be working on other threads.
    void InvalidateAllCacheEntries() { ++period_; }
    void RemoveAllCacheEntries() { entries_.clear(); }

private:
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    std::atomic<uint32_t> period_ = 1;
    std::unordered_map<std::string, CCacheEntry, Hash, std::equal_to<>> entries_;
};

}  // namespace mervon
