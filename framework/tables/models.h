#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace mervon {

/// Instrument families, one bit each. Members, enum values and command texts name the families they hold for.
using Families = uint8_t;

inline constexpr Families kEveryFamily = 0;
inline constexpr Families TRB = 1 << 0;
inline constexpr Families GLD = 1 << 1;
inline constexpr Families HVK = 1 << 2;
inline constexpr Families JWN = 1 << 3;
inline constexpr Families ZCU = 1 << 4;

/// Whether what stands for these families holds for the connected one. The family of an unknown model, or of
/// none, is 0: only what stands for every family holds for it.
constexpr bool HoldsFor(Families families, Families current) {
    return !families || (families & current);
}

struct SupportedModelEntry {
    std::string_view model;
    Families family;
};

/// The analyzers that a deliverable knows. Names compare exactly.
class SupportedModelTable {
public:
    constexpr explicit SupportedModelTable(std::span<const SupportedModelEntry> entries)
        : entries_(entries) {}

    /// No family at all for a model that is not in the table.
    constexpr Families FamilyOf(std::string_view model) const {
        for (const SupportedModelEntry& entry : entries_)
            if (entry.model == model) return entry.family;
        return 0;
    }
    constexpr bool IsKnownModel(std::string_view model) const { return FamilyOf(model) != 0; }
    constexpr std::span<const SupportedModelEntry> Entries() const { return entries_; }

private:
    std::span<const SupportedModelEntry> entries_;
};

/// The families that a member works on.
struct CSupportedModelValidator {
    Families families = kEveryFamily;

    constexpr bool IsModelSupported(Families current) const { return HoldsFor(families, current); }
};

/// A value for some families; without families it is the default entry.
template <class T>
struct CModelBasedType {
    Families families;
    T value;
};

/// A value that depends on the instrument: an entry that names the family wins over the default entry.
template <class T>
class CModelBasedMap {
public:
    constexpr CModelBasedMap() = default;
    template <size_t n>
    constexpr CModelBasedMap(const CModelBasedType<T> (&entries)[n]) : entries_(entries) {}

    /// Null when neither the family nor a default has an entry.
    constexpr const T* FindModelEntry(Families current) const {
        const T* byDefault = nullptr;
        for (const CModelBasedType<T>& entry : entries_) {
            if (entry.families & current) return &entry.value;
            if (!entry.families) byDefault = &entry.value;
        }
        return byDefault;
    }

private:
    std::span<const CModelBasedType<T>> entries_;
};

/// One instrument keyword of an enum value.
struct CEnumCommand {
    int32_t value;
    std::string_view keyword;
    Families families = kEveryFamily;
};

/// An enum value that only some families accept.
struct CEnumSupportedModel {
    int32_t value;
    Families families;
};

/// The keywords of an enumeration, in both directions, and the values that not every family accepts.
struct CEnumCommandTable {
    std::span<const CEnumCommand> commands = {};  ///< rows of a family stand before the default rows
    /// A value without a row is accepted everywhere.
    std::span<const CEnumSupportedModel> supported = {};

    /// Null when the value has no keyword on this family.
    constexpr const std::string_view* LookupEnumCommand(Families current, int32_t value) const {
        for (const CEnumCommand& command : commands)
            if (command.value == value && HoldsFor(command.families, current)) return &command.keyword;
        return nullptr;
    }
    /// Null when no value has the keyword; upper and lower case differ.
    constexpr const int32_t* LookupEnumValue(Families current, std::string_view keyword) const {
        for (const CEnumCommand& command : commands)
            if (command.keyword == keyword && HoldsFor(command.families, current)) return &command.value;
        return nullptr;
    }
    constexpr bool IsEnumValueSupported(Families current, int32_t value) const {
        bool restricted = false;
        for (const CEnumSupportedModel& entry : supported) {
            if (entry.value != value) continue;
            if (entry.families & current) return true;
            restricted = true;
        }
        return !restricted;
    }
};

}  // namespace mervon
