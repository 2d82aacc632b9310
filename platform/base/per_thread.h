#pragma once

#include <pthread.h>

#include <cstddef>
#include <new>
#include <utility>

namespace mervon {

/// The calling thread's one T. A plain thread_local is destroyed before atexit handlers and static
/// destructors run, and these may still call a driver. This one is never destroyed: it is emptied when its
/// thread ends, and not at all when the program does. An empty T must own nothing.
template <class T>
T& OfThisThread() noexcept {
    static constexpr auto empty = [](void* value) {
        const T last = std::exchange(*static_cast<T*>(value), {});
    };
    static pthread_key_t atThreadEnd;
    static const bool hasKey = pthread_key_create(&atThreadEnd, empty) == 0;
    alignas(T) thread_local std::byte room[sizeof(T)];
    thread_local T* const value = new (room) T;
    if (hasKey) pthread_setspecific(atThreadEnd, value);
    return *value;
}

}  // namespace mervon
