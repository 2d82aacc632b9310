#include "framework/support/cache.h"

namespace mervon {

CCacheEntry& CCacheManager::GetOrCreateCacheEntry(std::string_view key) {
    const auto found = entries_.find(key);
    return found != entries_.end() ? found->second
                                   : entries_.try_emplace(std::string(key), period_).first->second;
}

}  // namespace mervon
