/*
 * Reads an IVI configuration store from XML, hands its elements out as COM objects, and adds
 * software modules to the store in the state directory. LoadStore checks the whole file before any
 * object is made from it: CheckElement compares it with the table kElements, then CheckNames
 * follows its references. The getters therefore read attributes without reporting bad content.
 * Objects made from a file share its ownership, so they outlive the store that made them. A
 * ConfigStore needs a successful Deserialize before it can give out sessions or modules.
 */
#include "platform/store/store.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <ranges>
#include <string>
#include <string_view>

#include "mervon/object.h"
#include "platform/base/file.h"
#include "platform/base/state.h"
#include "platform/xml/xml_file.h"

namespace mervon {

namespace {

// ---- The form of the file -----------------------------------------------------------------------------
// Lists are names with a blank in between, as they are also shown to the user.

constexpr const char* kFileName = "IviConfigurationStore.xml";
constexpr const char* kTop = "IviConfigurationStore";
// Serves both as the children allowed in an element and as the filter for collections of
// components. A further name needs a row in kElements and a branch in MakeComponent.
constexpr std::string_view kComponents = "String Integer Real Boolean Structure APIReference";
constexpr std::string_view kInSession = "VirtualName String Integer Real Boolean Structure APIReference";
constexpr std::string_view kFlags =
    "Cache InterchangeCheck QueryInstrStatus RangeCheck RecordCoercions Simulate";
constexpr std::string_view kIndexes = "Min Max StartingPhysicalIndex";
/// Drivers make a name for each index of a range.
constexpr int32_t kLargestIndex = 9999;
// Structures can hold structures, and CheckElement calls itself for each level, so the depth needs
// a bound. The top element has depth 0.
constexpr int kDeepest = 100;

// What one type of element may hold: the attributes it must have, those it can have, and its child
// elements, each as a list of names.
struct ElementForm {
    std::string_view name;
    std::string_view required;
    std::string_view optional;
    std::string_view children;
};

// Each name in a list of children needs a row here, because CheckElement uses the row without
// testing whether it was found.
constexpr ElementForm kElements[] = {
    {kTop, "", "", "SoftwareModule HardwareAsset DriverSession LogicalName"},
    {"SoftwareModule", "Name", "", kComponents},
    {"HardwareAsset", "Name IOResourceDescriptor", "", ""},
    {"DriverSession", "Name",
     "HardwareAsset DriverSetup Cache InterchangeCheck QueryInstrStatus RangeCheck RecordCoercions Simulate",
     kInSession},
    {"LogicalName", "Name Session", "", ""},
    {"VirtualName", "Name MapTo", "", "Range"},
    {"Range", kIndexes, "", ""},
    {"String", "Name Value", "", ""},
    {"Integer", "Name Value", "", ""},
    {"Real", "Name Value", "", ""},
    {"Boolean", "Name Value", "", ""},
    {"Structure", "Name", "", kComponents},
    {"APIReference", "Name", "", ""},
};

/// The names of a list, one after the other.
auto Names(std::string_view list) {
    // Lists need exactly one blank between names and none at the ends, since each extra blank
    // would yield an empty name.
    return std::views::split(list, ' ') |
           std::views::transform([](auto name) { return std::string_view(name.begin(), name.end()); });
}

bool Holds(std::string_view list, std::string_view name) {
    // Compares whole names; a search for a substring would find "Session" in "DriverSession".
    return std::ranges::any_of(Names(list), [&](std::string_view one) { return one == name; });
}

std::optional<VARIANT_BOOL> ParseFlag(std::string_view text) {
    if (EqualIgnoringCase(text, "true")) return VARIANT_TRUE;
    if (EqualIgnoringCase(text, "false")) return VARIANT_FALSE;
    return std::nullopt;
}

bool IsInteger(std::string_view text, int64_t smallest, int64_t largest) {
    const auto number = ParseInteger(text);
    // Writing the number out again refuses other spellings of it: "007" gives "7", which differs
    // from the text.
    return number && *number >= smallest && *number <= largest && std::to_string(*number) == text;
}

/// What a property's text must be but is not; empty when it is right.
std::string Missed(std::string_view element, std::string_view property, std::string_view text) {
    using Limits = std::numeric_limits<int32_t>;
    // Only the attribute Value depends on the type of the element; the Name of an Integer can be
    // any text.
    const std::string_view type = property == "Value" ? element : "";
    if ((type == "Boolean" || Holds(kFlags, property)) && !ParseFlag(text)) return "true or false";
    if (type == "Integer" && !IsInteger(text, Limits::min(), Limits::max())) return "a whole number";
    // The set of characters keeps out words such as "inf" and "nan", which a parser of numbers may
    // accept.
    if (type == "Real" && (!ParseReal(text) || text.find_first_not_of("+-.0123456789Ee") != text.npos))
        return "a number";
    if (Holds(kIndexes, property) && !IsInteger(text, 0, kLargestIndex))
        return "a whole number from 0 to " + std::to_string(kLargestIndex);
    return {};
}

std::string Tag(std::string_view name) {
    return "<" + std::string(name) + ">";
}

std::string Quoted(std::string_view text) {
    return "\"" + std::string(text) + "\"";
}

void CheckProperties(const XmlFile& file, pugi::xml_node element, const ElementForm& form) {
    for (const std::string_view property : Names(form.required))
        if (!element.attribute(std::string(property).c_str()))
            file.Refuse(element, Tag(form.name) + " needs " + std::string(property) + "=\"...\"");
    std::string known(form.required);
    // A blank is added only when a name follows, so the list in the message does not end in one.
    if (!form.optional.empty()) known.append(" ").append(form.optional);
    for (const pugi::xml_attribute attribute : element.attributes()) {
        const std::string_view name = attribute.name(), text = attribute.value();
        // Unknown attributes are errors, or a misspelled "Simulat" would leave the session with
        // the default and nobody would notice.
        if (!Holds(known, name))
            file.Refuse(element, Tag(form.name) + " has no " + Quoted(name) + ", only " + known);
        if (const std::string missed = Missed(form.name, name, text); !missed.empty())
            file.Refuse(element, std::string(name) + " must be " + missed + ", not " + Quoted(text));
    }
}

void CheckElement(const XmlFile& file, pugi::xml_node element, int depth = 0) {
    if (depth > kDeepest) file.Refuse(element, "the elements are nested too deeply");
    // The row is there: LoadStore has compared the name of the top element, and a child's name is
    // checked against its parent's list before the call for it.
    const ElementForm& form =
        *std::ranges::find(kElements, std::string_view(element.name()), &ElementForm::name);
    CheckProperties(file, element, form);
    for (const pugi::xml_node child : element.children()) {
        // Blanks and line breaks between elements are fine. Comments pass too, since they are
        // neither text nor elements.
        const bool isText = child.type() == pugi::node_pcdata || child.type() == pugi::node_cdata;
        if (isText && !Trim(child.value()).empty())
            file.Refuse(child, "text between the elements; is a \"<\" missing?");
        if (child.type() != pugi::node_element) continue;
        if (!Holds(form.children, child.name()))
            file.Refuse(child, Tag(child.name()) + " cannot stand in " + Tag(form.name));
        CheckElement(file, child, depth + 1);
    }
}

pugi::xml_node Find(pugi::xml_node top, const char* type, const char* name) {
    // Gives the first match in the order of the file, or a null node, which tests as false.
    return top.find_child_by_attribute(type, "Name", name);
}

/// Names at the top are unique for each type, and those that refer to another element find it.
void CheckNames(const XmlFile& file, pugi::xml_node top) {
    // An absent attribute is no error here; CheckProperties has already asked for the required
    // ones.
    const auto checkReference = [&](pugi::xml_node element, const char* property, const char* type) {
        const pugi::xml_attribute name = element.attribute(property);
        if (name && !Find(top, type, name.value()))
            file.Refuse(element, "there is no " + Tag(type) + " named " + Quoted(name.value()));
    };
    for (const pugi::xml_node element : top.children()) {
        if (element.type() != pugi::node_element) continue;
        const char* name = element.attribute("Name").value();
        // Find gives the first element of this type and name, so the second of two sessions named
        // "A" finds the other one and is refused. A session and a logical name may share a name,
        // since their types differ.
        if (Find(top, element.name(), name) != element)
            file.Refuse(element, "a second " + Tag(element.name()) + " named " + Quoted(name));
        checkReference(element, "HardwareAsset", "HardwareAsset");
        checkReference(element, "Session", "DriverSession");
    }
}

std::unique_ptr<XmlFile> LoadStore(const std::filesystem::path& path) {
    auto file = std::make_unique<XmlFile>(path);
    const pugi::xml_node top = file->Document().document_element();
    if (std::string_view(top.name()) != kTop) file->Refuse(top, "the top element must be " + Tag(kTop));
    // The form comes before the names, because CheckNames counts on every element at the top
    // having a Name.
    CheckElement(*file, top);
    CheckNames(*file, top);
    return file;
}

// ---- The objects --------------------------------------------------------------------------------------

/// An element of a checked file, and a share in the file.
struct Entry {
    // The node is only a handle into the document and does not keep it alive; this share does.
    std::shared_ptr<const XmlFile> file;
    pugi::xml_node element;
};

// An absent attribute reads as empty text, as with a session that has no DriverSetup.
HRESULT Read(const Entry& entry, const char* property, BSTR* text) {
    if (!text) return E_POINTER;
    return Guarded([&] {
        *text = Bstr(std::string_view(entry.element.attribute(property).value())).Detach();
        return S_OK;
    });
}

// Int32 attributes are required and their range is checked on loading, so for a checked file
// neither the cast nor the 0 changes a number.
HRESULT Read(const Entry& entry, const char* property, int32_t* number) {
    if (!number) return E_POINTER;
    *number = static_cast<int32_t>(ParseInteger(entry.element.attribute(property).value()).value_or(0));
    return S_OK;
}

HRESULT Read(const Entry& entry, const char* property, double* number) {
    if (!number) return E_POINTER;
    *number = ParseReal(entry.element.attribute(property).value()).value_or(0);
    return S_OK;
}

// The flags of a session are optional; an absent one has empty text, which ParseFlag does not
// accept, and so takes the given default.
HRESULT Read(const Entry& entry, const char* property, VARIANT_BOOL* on,
             VARIANT_BOOL unlessGiven = VARIANT_FALSE) {
    if (!on) return E_POINTER;
    *on = ParseFlag(entry.element.attribute(property).value()).value_or(unlessGiven);
    return S_OK;
}

template <class... Interfaces>
class Record : public ComObject<Interfaces...> {
public:
    explicit Record(Entry entry) : entry_(std::move(entry)) {}

protected:
    const Entry entry_;
};

/// The children of one element whose types stand in a list.
template <class Interface, class Item>
class Collection final : public ComObject<Interface> {
public:
    using Maker = ComPtr<Item> (*)(const Entry& entry);

    Collection(const Entry& parent, std::string_view types, Maker make) : file_(parent.file), make_(make) {
        // The order of the file is kept. Text and comment nodes have an empty name, which stands
        // in no list.
        std::ranges::copy_if(parent.element.children(), std::back_inserter(elements_),
                             [&](pugi::xml_node child) { return Holds(types, child.name()); });
    }

    HRESULT get_Count(int32_t* count) override {
        if (!count) return E_POINTER;
        *count = static_cast<int32_t>(elements_.size());
        return S_OK;
    }

    HRESULT get_Item(VARIANT nameOrIndex, Item** item) override {
        if (!item) return E_POINTER;
        *item = nullptr;
        return Guarded([&] {
            const size_t index = Find(nameOrIndex);
            // One test covers all failures of Find: a position out of range, an unknown name and
            // an unsuitable type of argument.
            if (index >= elements_.size()) return DISP_E_BADINDEX;
            *item = make_({file_, elements_[index]}).Detach();
            return S_OK;
        });
    }

private:
    size_t Find(const VARIANT& nameOrIndex) const {
        // Positions count from 1. Position 1 gives index 0, while 0 gives -1, which as size_t is
        // larger than any size. The wider type keeps the subtraction from overflowing at the
        // smallest int32_t.
        if (nameOrIndex.vt == VT_I4) return static_cast<size_t>(int64_t{nameOrIndex.lVal} - 1);
        if (nameOrIndex.vt != VT_BSTR) return elements_.size();
        const std::string name = Utf8(nameOrIndex.bstrVal);
        const auto found = std::ranges::find(elements_, name, [](pugi::xml_node element) {
            return std::string_view(element.attribute("Name").value());
        });
        // For an unknown name this is the number of elements, which get_Item refuses. Of several
        // children with the same name the first is found.
        return static_cast<size_t>(found - elements_.begin());
    }

    const std::shared_ptr<const XmlFile> file_;
    const Maker make_;
    std::vector<pugi::xml_node> elements_;
};

// Creates the collection behind a getter; the pointer to make fixes the type of its items.
template <class Interface, class Item>
HRESULT HandOut(const Entry& parent, std::string_view types, ComPtr<Item> (*make)(const Entry&),
                Interface** collection) {
    if (!collection) return E_POINTER;
    return Guarded([&] {
        *collection = MakeComObject<Collection<Interface, Item>>(parent, types, make).Detach();
        return S_OK;
    });
}

template <class Object, class Item>
ComPtr<Item> Make(const Entry& entry) {
    // Detach and Attach pass the one reference on, from a pointer to the object to a pointer to
    // its interface.
    return ComPtr<Item>::Attach(MakeComObject<Object>(entry).Detach());
}

// Declared ahead because Structure needs it for its children, while it creates Structure objects
// itself.
ComPtr<IIviDataComponent> MakeComponent(const Entry& entry);

// Name and type are common to all components; the type is the name of the element, such as
// "Integer". Further interfaces come in through the parameters, and there may be none.
template <class... Interfaces>
class Component : public Record<Interfaces..., IIviDataComponent> {
public:
    using Record<Interfaces..., IIviDataComponent>::Record;

    HRESULT get_Name(BSTR* name) override { return Read(this->entry_, "Name", name); }
    HRESULT get_Type(BSTR* type) override {
        if (!type) return E_POINTER;
        return Guarded([&] {
            *type = Bstr(std::string_view(this->entry_.element.name())).Detach();
            return S_OK;
        });
    }
};

template <class Interface, class Value>
class ValueComponent final : public Component<Interface> {
public:
    using Component<Interface>::Component;

    // The type of the pointer selects the overload of Read, so Value must match the type that
    // Missed checked for the element.
    HRESULT get_Value(Value* value) override { return Read(this->entry_, "Value", value); }
};

// Gives out only its direct children; a structure among them opens through its own
// get_DataComponents.
class Structure final : public Component<IIviStructure> {
public:
    using Component::Component;

    HRESULT get_DataComponents(IIviDataComponentCollection** components) override {
        return HandOut(entry_, kComponents, MakeComponent, components);
    }
};

ComPtr<IIviDataComponent> MakeComponent(const Entry& entry) {
    const std::string_view type = entry.element.name();
    if (type == "String") return Make<ValueComponent<IIviString, BSTR>, IIviDataComponent>(entry);
    if (type == "Integer") return Make<ValueComponent<IIviInteger, int32_t>, IIviDataComponent>(entry);
    if (type == "Real") return Make<ValueComponent<IIviReal, double>, IIviDataComponent>(entry);
    if (type == "Boolean") return Make<ValueComponent<IIviBoolean, VARIANT_BOOL>, IIviDataComponent>(entry);
    if (type == "Structure") return Make<Structure, IIviDataComponent>(entry);
    // Only APIReference is left, as collections that use this function are filtered by
    // kComponents. It has a name and a type but no value.
    return Make<Component<>, IIviDataComponent>(entry);
}

class SoftwareModule final : public Record<IIviSoftwareModule> {
public:
    using Record::Record;

    HRESULT get_DataComponents(IIviDataComponentCollection** components) override {
        return HandOut(entry_, kComponents, MakeComponent, components);
    }
};

class HardwareAsset final : public Record<IIviHardwareAsset> {
public:
    using Record::Record;

    HRESULT get_IOResourceDescriptor(BSTR* descriptor) override {
        return Read(entry_, "IOResourceDescriptor", descriptor);
    }
};

class VirtualRange final : public Record<IIviVirtualRange> {
public:
    using Record::Record;

    HRESULT get_Min(int32_t* min) override { return Read(entry_, "Min", min); }
    HRESULT get_Max(int32_t* max) override { return Read(entry_, "Max", max); }
    HRESULT get_StartingPhysicalIndex(int32_t* index) override {
        return Read(entry_, "StartingPhysicalIndex", index);
    }
};

class VirtualName final : public Record<IIviVirtualName> {
public:
    using Record::Record;

    HRESULT get_Name(BSTR* name) override { return Read(entry_, "Name", name); }
    HRESULT get_MapTo(BSTR* physicalName) override { return Read(entry_, "MapTo", physicalName); }
    HRESULT get_VirtualRanges(IIviVirtualRangeCollection** ranges) override {
        return HandOut(entry_, "Range", Make<VirtualRange, IIviVirtualRange>, ranges);
    }
};

class DriverSession final : public Record<IIviDriverSession> {
public:
    using Record::Record;

    HRESULT get_HardwareAsset(IIviHardwareAsset** asset) override {
        if (!asset) return E_POINTER;
        *asset = nullptr;
        const pugi::xml_attribute name = entry_.element.attribute("HardwareAsset");
        // A session without an asset is valid: the call succeeds and the pointer stays null.
        if (!name) return S_OK;
        return Guarded([&] {
            // Sessions and assets are siblings below the top element, and CheckNames has made sure
            // that this one exists.
            const pugi::xml_node element = Find(entry_.element.parent(), "HardwareAsset", name.value());
            *asset = MakeComObject<HardwareAsset>(Entry{entry_.file, element}).Detach();
            return S_OK;
        });
    }
    // Cache and RangeCheck are on unless the file turns them off; the other flags are off unless
    // it turns them on.
    HRESULT get_Cache(VARIANT_BOOL* on) override { return Read(entry_, "Cache", on, VARIANT_TRUE); }
    HRESULT get_InterchangeCheck(VARIANT_BOOL* on) override { return Read(entry_, "InterchangeCheck", on); }
    HRESULT get_QueryInstrStatus(VARIANT_BOOL* on) override { return Read(entry_, "QueryInstrStatus", on); }
    HRESULT get_RangeCheck(VARIANT_BOOL* on) override { return Read(entry_, "RangeCheck", on, VARIANT_TRUE); }
    HRESULT get_RecordCoercions(VARIANT_BOOL* on) override { return Read(entry_, "RecordCoercions", on); }
    HRESULT get_Simulate(VARIANT_BOOL* on) override { return Read(entry_, "Simulate", on); }
    HRESULT get_DriverSetup(BSTR* setup) override { return Read(entry_, "DriverSetup", setup); }
    HRESULT get_VirtualNames(IIviVirtualNameCollection** names) override {
        // Virtual names and components lie side by side in the session element; the list of types
        // keeps the two collections apart.
        return HandOut(entry_, "VirtualName", Make<VirtualName, IIviVirtualName>, names);
    }
    HRESULT get_DataComponents(IIviDataComponentCollection** components) override {
        return HandOut(entry_, kComponents, MakeComponent, components);
    }
};

// Guards processLocation, which all ConfigStore objects of the process share: a path put through
// one is read through the others.
std::mutex processLocationLock;
std::string& processLocation = *new std::string;  // a program may open a driver while it exits

class ConfigStore final : public ComObject<IIviConfigStore> {
public:
    HRESULT get_ProcessDefaultLocation(BSTR* path) override {
        if (!path) return E_POINTER;
        return Guarded([&] {
            const std::lock_guard lock(processLocationLock);
            *path = Bstr(processLocation).Detach();
            return S_OK;
        });
    }

    HRESULT put_ProcessDefaultLocation(BSTR path) override {
        return Guarded([&] {
            const std::lock_guard lock(processLocationLock);
            // The path is converted before the assignment, so the former location remains if the
            // conversion throws.
            processLocation = Utf8(path);
            return S_OK;
        });
    }

    // Gives the path alone, whether or not a file is there; AddSoftwareModules creates it.
    HRESULT get_MasterLocation(BSTR* path) override {
        if (!path) return E_POINTER;
        return Guarded([&] {
            *path = Bstr(StateFile(kFileName).string()).Detach();
            return S_OK;
        });
    }

    HRESULT Deserialize(BSTR path) override {
        return Guarded([&] {
            const std::filesystem::path file = Utf8(path);
            // A missing file has a code of its own, so that callers can tell it from a damaged
            // one.
            if (!std::filesystem::exists(file)) return IVI_E_STORE_NOT_FOUND;
            // Assigned only once the new file has passed its checks; after a failure the store
            // still serves the former one. Objects given out earlier keep their share in the file
            // they came from.
            file_ = LoadStore(file);
            return S_OK;
        });
    }

    HRESULT GetDriverSession(BSTR name, IIviDriverSession** session) override {
        if (!session) return E_POINTER;
        *session = nullptr;
        if (!file_) return E_UNEXPECTED;
        return Guarded([&] {
            const pugi::xml_node top = file_->Document().document_element();
            std::string wanted = Utf8(name);
            // A logical name stands for a session: with Name "Scope" and Session "Sim1", asking
            // for "Scope" opens "Sim1". Any other name is taken as that of a session. Where both
            // carry the same name, the logical one wins.
            if (const auto logical = Find(top, "LogicalName", wanted.c_str()))
                wanted = logical.attribute("Session").value();
            const pugi::xml_node element = Find(top, "DriverSession", wanted.c_str());
            // Only a name passed by the caller can fail here, as CheckNames has found the session
            // of every logical name.
            if (!element) return E_INVALIDARG;
            *session = MakeComObject<DriverSession>(Entry{file_, element}).Detach();
            return S_OK;
        });
    }

    HRESULT get_SoftwareModules(IIviSoftwareModuleCollection** modules) override {
        if (!file_) return E_UNEXPECTED;
        return HandOut({file_, file_->Document().document_element()}, "SoftwareModule",
                       Make<SoftwareModule, IIviSoftwareModule>, modules);
    }

private:
    // Null until the first Deserialize succeeds, and GetDriverSession and get_SoftwareModules
    // answer E_UNEXPECTED until then.
    std::shared_ptr<const XmlFile> file_;
};

}  // namespace

HRESULT CreateConfigStore(const IID& iid, void** object) {
    return CreateObject<ConfigStore>(iid, object);
}

// Adds the modules whose names the store does not have yet. One that is present stays as it is,
// even if its strings differ.
HRESULT AddSoftwareModules(std::span<const SoftwareModuleEntry> modules) {
    return Guarded([&] {
        const auto directory = StateDirectory();
        std::filesystem::create_directories(directory);
        // Held from before the reading until after the writing, or two programs adding modules at
        // once could lose the entries of one.
        const FileLock lock(directory / "store.lock");

        pugi::xml_document store;
        // The start of a new store. Without parse_full the parser would drop the XML declaration
        // instead of keeping it as a node.
        store.load_string("<?xml version=\"1.0\"?><IviConfigurationStore/>", pugi::parse_full);
        const auto present = StateFile(kFileName);
        // Goes through the same checks as Deserialize, so a damaged store is refused and not
        // overwritten. The document is moved out, since the XmlFile lives only for this line.
        if (std::filesystem::exists(present)) store = std::move(LoadStore(present)->Document());

        // Taken after the move, because the handle must point into the document that is changed
        // and written.
        pugi::xml_node top = store.document_element();
        bool changed = false;
        // Each new module goes to the front, so going backwards keeps the given order: A and B end
        // up as A, B, then the modules already present. If a name is given twice, the last entry
        // is the one added.
        for (const SoftwareModuleEntry& module : modules | std::views::reverse) {
            if (Find(top, "SoftwareModule", module.name)) continue;
            pugi::xml_node element = top.prepend_child("SoftwareModule");
            element.append_attribute("Name") = module.name;
            for (const auto& [name, value] : module.strings) {
                pugi::xml_node text = element.append_child("String");
                text.append_attribute("Name") = name;
                text.append_attribute("Value") = value;
            }
            changed = true;
        }
        // When all modules are present the file is not touched, so repeating the call does no harm
        // to its layout.
        if (changed) ReplaceFile(directory / kFileName, XmlText(store.first_child()));
        return S_OK;
    });
}

}  // namespace mervon
