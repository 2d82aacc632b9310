#include "framework/support/cache.h"

#include <cmath>

namespace mervon {

namespace {

/// The fraction alone is scaled, so that no number is too large.
double Rounded(double value) {
    constexpr double kScale = 1e14;
    double whole = 0;
    const double fraction = std::modf(value, &whole);
    return whole + std::nearbyint(fraction * kScale) / kScale;
}

}  // namespace

bool CCacheEntry::Compare(const Value& cached, const Value& wanted) {
    const double* a = std::get_if<double>(&cached);
    const double* b = std::get_if<double>(&wanted);
    return a && b ? Rounded(*a) == Rounded(*b) : cached == wanted;
}

CCacheEntry& CCacheManager::GetOrCreateCacheEntry(std::string_view key) {
    const auto found = entries_.find(key);
    return found != entries_.end() ? found->second
                                   : entries_.try_emplace(std::string(key), period_).first->second;
}

}  // namespace mervon
