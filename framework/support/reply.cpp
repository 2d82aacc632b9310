#include "framework/support/reply.h"

#include "mervon/text.h"

namespace mervon {

namespace {

/// Takes a text from its opening quote to its closing one, or to the end of a reply that breaks off in it.
std::string TakeQuoted(std::string_view& reply) {
    std::string text;
    for (reply.remove_prefix(1); !reply.empty(); reply.remove_prefix(1)) {
        if (reply.starts_with('"')) {
            reply.remove_prefix(1);
            if (!reply.starts_with('"')) break;
        }
        text += reply.front();
    }
    return text;
}

}  // namespace

std::vector<std::string> Fields(std::string_view reply, size_t least, std::string_view separator) {
    std::vector<std::string> fields;
    for (const std::string_view field : Cut(reply, separator))
        if (!field.empty()) fields.emplace_back(field);
    if (fields.size() < least) fields.resize(least);
    return fields;
}

std::string Unquoted(std::string_view reply) {
    std::string text;
    if (!reply.starts_with('"')) {
        text = reply;
        std::erase(text, '"');
        return text;
    }
    for (size_t quote = 0; quote != reply.npos; quote = reply.find('"')) {
        text += reply.substr(0, quote);
        reply.remove_prefix(quote);
        text += TakeQuoted(reply);
    }
    return text.append(reply);
}

std::string FirstField(std::string_view reply) {
    return reply.starts_with('"') ? TakeQuoted(reply) : Fields(Unquoted(reply), 1).front();
}

}  // namespace mervon
