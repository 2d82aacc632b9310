/*
 * Holds registry keys and their values in a sorted map and moves them to and from a text file.
 * Reading runs through Load, FromText and ParseLine, and the first line that does not fit ends it.
 * Writing runs through ChangeRegistry, which loads, changes and replaces the file under one lock.
 * CreateKey sees to it that the parents of every key are keys too, and DeleteKey keeps this true
 * by taking everything below along; Subkeys and the early stop in CreateKey rely on it.
 */
#include "platform/registry/registry.h"

#include <charconv>
#include <filesystem>
#include <stdexcept>

#include "mervon/error.h"
#include "platform/base/file.h"
#include "platform/base/state.h"

namespace mervon {

namespace {

// A line is `KEY = TEXT`, `KEY [NAME] = TEXT`, or `KEY` for a key without values. What would be mistaken for
// another part of the line, or end it, is written as %XX.
constexpr std::string_view kFileName = "registry";
constexpr std::string_view kAssign = " = ";
constexpr std::string_view kNameStart = " [";
// The percent sign is reserved in keys and in text, or a literal "%41" would come back as "A".
constexpr std::string_view kReservedInKeys = "%=[]";
constexpr std::string_view kReservedInText = "%";

bool IsControl(char c) {
    // The cast matters where char is signed: bytes of UTF-8 text from 0x80 up would be negative
    // and count as control characters.
    return static_cast<unsigned char>(c) < 0x20 || c == 0x7F;
}

std::string Escape(std::string_view text, std::string_view reserved) {
    std::string out;
    for (const char c : text) {
        const bool plain = !IsControl(c) && reserved.find(c) == std::string_view::npos;
        // A "=" in a key becomes %3D, and a line feed becomes %0A, so a value of several lines
        // still takes one line of the file.
        out += plain ? std::string(1, c) : "%" + HexText(static_cast<uint8_t>(c), 2);
    }
    return out;
}

/// Nothing when the text holds a reserved or a control character as it is.
std::optional<std::string> Unescape(std::string_view text, std::string_view reserved) {
    std::string out;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '%') {
            if (IsControl(text[i]) || reserved.find(text[i]) != std::string_view::npos) return std::nullopt;
            out += text[i];
            continue;
        }
        unsigned char code = 0;
        const char* digits = text.data() + i + 1;
        // The length is tested first, so from_chars never reads past the end. "%4" is too short,
        // and "%4G" stops after one digit; both are refused.
        if (text.size() - i < 3 || std::from_chars(digits, digits + 2, code, 16).ptr != digits + 2)
            return std::nullopt;
        out += static_cast<char>(code);
        i += 2;
    }
    return out;
}

bool IsValidKey(std::string_view key) {
    // Without a backslash, find gives npos and the whole key is the root, so a root alone is a
    // valid key.
    const std::string_view root = key.substr(0, key.find('\\'));
    if (root != "HKEY_CLASSES_ROOT" && root != "HKEY_LOCAL_MACHINE") return false;
    return !key.ends_with('\\') && key.find("\\\\") == std::string_view::npos;
}

bool IsBelow(std::string_view key, std::string_view parent) {
    // The backslash must follow the parent directly: "A\BC" starts with "A\B" but does not lie
    // below it.
    return key.size() > parent.size() && key[parent.size()] == '\\' && key.starts_with(parent);
}

struct Line {
    std::string key;
    std::string name;
    // Empty for a line that only names a key, unlike an empty text, which is a value.
    std::optional<std::string> text;
};

std::optional<Line> ParseLine(std::string_view line) {
    // The first " = " is the separator, since a "=" within a key or name is escaped. The text may
    // hold more of them: "K [N] = a = b" has the text "a = b".
    const size_t assign = line.find(kAssign);
    std::string_view left = line.substr(0, assign);
    Line parsed;
    if (assign != std::string_view::npos) {
        parsed.text = Unescape(line.substr(assign + kAssign.size()), kReservedInText);
        if (!parsed.text) return std::nullopt;
        if (const size_t start = left.find(kNameStart);
            start != std::string_view::npos && left.ends_with(']')) {
            const size_t nameAt = start + kNameStart.size();
            const auto name = Unescape(left.substr(nameAt, left.size() - 1 - nameAt), kReservedInKeys);
            // The default value is written without brackets, so "[]" is refused rather than taken
            // as a second way to write it.
            if (!name || name->empty()) return std::nullopt;
            parsed.name = *name;
            left = left.substr(0, start);
        }
    }
    const auto key = Unescape(left, kReservedInKeys);
    if (!key || !IsValidKey(*key)) return std::nullopt;
    parsed.key = *key;
    return parsed;
}

Registry Load() {
    const auto path = StateFile(kFileName);
    // Before the first change there is no file, which counts as an empty registry.
    if (!std::filesystem::exists(path)) return {};
    const std::string text = ReadFile(path);
    try {
        return Registry::FromText(text);
    } catch (const std::runtime_error& error) {
        throw std::runtime_error(path.string() + ", " + error.what());
    }
}

}  // namespace

void Registry::CreateKey(std::string_view key) {
    if (!IsValidKey(key))
        throw std::invalid_argument("Registry key \"" + std::string(key) +
                                    "\" does not lie below HKEY_CLASSES_ROOT or HKEY_LOCAL_MACHINE");
    // Goes upwards until a key was there already, whose parents then exist as well. In an empty
    // registry "HKEY_CLASSES_ROOT\CLSID\{X}" adds three keys, the root included.
    while (keys_.try_emplace(std::string(key)).second && key.find('\\') != std::string_view::npos)
        key = key.substr(0, key.rfind('\\'));
}

void Registry::DeleteKey(std::string_view key) {
    std::erase_if(keys_, [&](const auto& entry) { return entry.first == key || IsBelow(entry.first, key); });
}

void Registry::SetValue(std::string_view key, std::string_view name, std::string_view text) {
    CreateKey(key);
    // CreateKey has just made sure of the key, so find cannot miss. An earlier text under the same
    // name is replaced.
    keys_.find(key)->second.insert_or_assign(std::string(name), std::string(text));
}

std::optional<std::string> Registry::Value(std::string_view key, std::string_view name) const {
    const auto values = keys_.find(key);
    if (values == keys_.end()) return std::nullopt;
    const auto value = values->second.find(name);
    if (value == values->second.end()) return std::nullopt;
    return value->second;
}

std::vector<std::string> Registry::Subkeys(std::string_view key) const {
    std::vector<std::string> names;
    for (const auto& [other, values] : keys_) {
        if (!IsBelow(other, key)) continue;
        const auto name = std::string_view(other).substr(key.size() + 1);
        // Of "{X}" and "{X}\InprocServer32" only the first is right below the key.
        if (name.find('\\') == std::string_view::npos) names.emplace_back(name);
    }
    return names;
}

std::string Registry::ToText() const {
    std::string out;
    for (const auto& [key, values] : keys_) {
        const std::string keyText = Escape(key, kReservedInKeys);
        // Only a key without values needs a line of its own; FromText creates the others from the
        // lines of their values.
        if (values.empty()) out += keyText + "\n";
        for (const auto& [name, text] : values) {
            out += keyText;
            if (!name.empty()) out.append(kNameStart).append(Escape(name, kReservedInKeys)).append("]");
            out.append(kAssign).append(Escape(text, kReservedInText)).append("\n");
        }
    }
    return out;
}

Registry Registry::FromText(std::string_view text) {
    Registry registry;
    for (int number = 1; !text.empty(); ++number) {
        const auto refuse = [&](const char* why) {
            throw std::runtime_error("line " + std::to_string(number) + " " + why);
        };
        const size_t end = text.find('\n');
        // Every complete line ends in a line feed, so a last line without one shows a file that
        // was not written to its end.
        if (end == std::string_view::npos) refuse("is cut off");
        const auto line = ParseLine(text.substr(0, end));
        if (!line) refuse("is not of the form KEY [NAME] = TEXT");
        // A key may appear on many lines, but a second text for the same name would silently
        // replace the first.
        if (line->text && registry.Value(line->key, line->name)) refuse("sets a value for the second time");
        registry.CreateKey(line->key);
        if (line->text) registry.SetValue(line->key, line->name, *line->text);
        text.remove_prefix(end + 1);
    }
    return registry;
}

std::string ClassKey(const CLSID& clsid) {
    return std::string(kClassesKey) + "\\" + GuidToText(clsid);
}

HRESULT ReadRegistry(Registry& registry) {
    return Guarded([&] {
        // The assignment comes after Load has succeeded, so on failure the caller's registry keeps
        // its content.
        registry = Load();
        return S_OK;
    });
}

HRESULT ChangeRegistry(const std::function<void(Registry&)>& change) {
    return Guarded([&] {
        const auto directory = StateDirectory();
        std::filesystem::create_directories(directory);
        // The lock is taken before loading. Otherwise two processes could start from the same
        // content, and the later write would drop the other's change. The directory must exist
        // first, since the lock file lies in it.
        const FileLock lock(directory / "registry.lock");
        Registry registry = Load();
        change(registry);
        ReplaceFile(directory / kFileName, registry.ToText());
        return S_OK;
    });
}

}  // namespace mervon
