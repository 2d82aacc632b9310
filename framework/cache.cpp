/*
 * Looks up cached values by key, building a string only for a miss; invalidating keeps the entries
 * themselves.
 */
#include "framework/cache.h"

namespace mervon {

CCacheEntry& CCacheManager::GetOrCreateCacheEntry(std::string_view key) {
    const auto found = entries_.find(key);
    return found != entries_.end() ? found->second : entries_[std::string(key)];
}

void CCacheManager::InvalidateAllCacheEntries() {
    for (auto& [key, entry] : entries_) entry.Invalidate();
}

}  // namespace mervon
