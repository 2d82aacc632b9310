#pragma once

#include <string_view>

namespace mervon {

class CObjectModelNode;

/// Which member is running, for as long as it runs. Each thread has its own stack, because an item may wait
/// for its data on one thread while the root works on another.
class CallContextScope {
public:
    CallContextScope(const CObjectModelNode& root, std::string_view method, std::string_view interface,
                     std::string_view className);
    ~CallContextScope();
    CallContextScope(const CallContextScope&) = delete;

    const CObjectModelNode& root;
    const std::string_view method;
    const std::string_view interface;
    const std::string_view className;

private:
    friend class CCallContextManager;
    CallContextScope* const outer_;
};

class CCallContextManager {
public:
    explicit CCallContextManager(const CObjectModelNode& root) : root_(root) {}
    /// The innermost member of this root on the calling thread; null outside any.
    const CallContextScope* GetCurrentContext() const;

private:
    const CObjectModelNode& root_;
};

}  // namespace mervon
