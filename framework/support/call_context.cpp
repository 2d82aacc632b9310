#include "framework/support/call_context.h"

namespace mervon {

namespace {
thread_local CallContextScope* innermost = nullptr;
}

CallContextScope::CallContextScope(const CObjectModelNode& root, std::string_view method,
                                   std::string_view interface, std::string_view className)
    : root(root), method(method), interface(interface), className(className), outer_(innermost) {
    innermost = this;
}

CallContextScope::~CallContextScope() {
    innermost = outer_;
}

const CallContextScope* CCallContextManager::GetCurrentContext() const {
    const CallContextScope* context = innermost;
    while (context && &context->root != &root_) context = context->outer_;
    return context;
}

}  // namespace mervon
