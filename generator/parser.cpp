#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <set>

#include "generator/cpp_types.h"
#include "generator/description.h"
#include "generator/forms.h"

namespace generator {

namespace {

const std::set<std::string> kReadings{"nonzero", "one", "number", "unquoted"};

class Parser {
public:
    Parser(std::string path, std::string module, Tokens tokens, const Forms& forms)
        : path_(std::move(path)), module_(std::move(module)), tokens_(std::move(tokens)), forms_(forms) {}

    File Run() {
        File file;
        const size_t slash = path_.rfind('/') + 1;
        file.stem = path_.substr(slash, path_.rfind('.') - slash);
        while (Peek().kind != Token::Kind::End) {
            const std::string help = Help();
            const Token word = Take();
            if (word.text == "enum") {
                file.enums.push_back(ReadEnum(help));
            } else if (word.text == "interface") {
                file.interfaces.push_back(ReadInterface(help));
            } else if (word.text == "class") {
                file.itemClasses.push_back(ReadItemClass());
            } else {
                Fail(word, "expected enum, interface or class, not " + word.text);
            }
        }
        return file;
    }

private:
    // ---- Tokens
    const Token& Peek(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }
    Token Take() { return tokens_[at_ < tokens_.size() - 1 ? at_++ : at_]; }
    [[noreturn]] void Fail(const Token& token, const std::string& reason) const {
        throw Mistake{token.written, reason};
    }
    bool Accept(const std::string& text) {
        if (!Peek().Is(text)) return false;
        Take();
        return true;
    }
    void Expect(const std::string& text) {
        if (!Accept(text)) Fail(Peek(), "expected " + text + ", not " + Peek().text);
    }
    std::string Word(const std::string& what) {
        if (Peek().kind != Token::Kind::Word) Fail(Peek(), "expected " + what + ", not " + Peek().text);
        return Take().text;
    }
    /// Some enum values and items are named by numbers alone.
    std::string Name(const std::string& what) {
        return Peek().kind == Token::Kind::Number ? Take().text : Word(what);
    }
    std::string Number(const std::string& what) {
        char* end = nullptr;
        const double value = std::strtod(Peek().text.c_str(), &end);
        if (Peek().kind != Token::Kind::Number || *end || std::abs(value) > UINT32_MAX)
            Fail(Peek(), "expected " + what + ", not " + Peek().text);
        return Take().text;
    }
    std::string Text(const std::string& what) {
        if (Peek().kind != Token::Kind::Text) Fail(Peek(), "expected " + what + ", not " + Peek().text);
        return Take().text;
    }
    std::string Help() {
        std::string help;
        while (Peek().kind == Token::Kind::Help) help += (help.empty() ? "" : " ") + Take().text;
        return help;
    }
    Place Here() const { return {path_, Peek().line}; }

    /// Whether the braces of what began at `start` close here.
    bool Closes(const Place& start, const std::string& name) {
        if (Peek().BeginsAnother()) throw Mistake{start, name + " has no closing }"};
        return Accept("}");
    }

    /// An entry goes on over the lines that stand further in than its first.
    bool GoesOn(int column) const {
        const Token& next = Peek();
        if (next.kind == Token::Kind::End || next.kind == Token::Kind::Help || next.text == "}") return false;
        return !next.firstOnLine || next.column > column;
    }

    // ---- Pieces
    bool AtFamily() const {
        return Peek().kind == Token::Kind::Word && std::ranges::count(kFamilies, Peek().text);
    }

    std::vector<std::string> Families() {
        if (!AtFamily()) Fail(Peek(), "expected a family, not " + Peek().text);
        std::vector<std::string> families;
        while (AtFamily()) families.push_back(Take().text);
        return families;
    }

    Literal ReadLiteral() {
        if (Peek().kind == Token::Kind::Text) return {Literal::Kind::Text, Take().text};
        if (Peek().kind == Token::Kind::Number) return {Literal::Kind::Number, Number("a number")};
        return {Literal::Kind::Name, Word("a text, a number or a name")};
    }

    /// VALUE, or FAMILIES VALUE FAMILIES VALUE ... else VALUE
    template <class ReadValue>
    Cases ReadCases(const ReadValue& readValue) {
        Cases cases;
        do {
            std::vector<std::string> families = AtFamily() ? Families() : std::vector<std::string>();
            cases.push_back({std::move(families), readValue()});
        } while (!cases.back().families.empty() && (AtFamily() || Accept("else")));
        return cases;
    }
    Cases ReadTexts() {
        return ReadCases([&] { return Literal{Literal::Kind::Text, Text("a family or a text")}; });
    }

    std::string FullEnumName(const std::string& name) const {
        return name.ends_with("Enum") ? name : module_ + name + "Enum";
    }

    Enum ReadEnum(const std::string& help) {
        Enum result{Here(), help, FullEnumName(Word("the enum's name")), {}};
        const std::vector<std::string> families = Accept("on") ? Families() : std::vector<std::string>();
        Expect("{");
        while (!Closes(result.place, result.name)) {
            EnumValue value;
            value.families = families;
            value.help = Help();
            value.place = Here();
            const int column = Peek().column;
            value.name = Name("an enum value");
            if (std::ranges::count(result.values, value.name, &EnumValue::name))
                throw Mistake{value.place, value.name + " is described twice"};
            Expect("=");
            value.number = static_cast<int32_t>(std::stoll(Number("the value's number"), nullptr, 0));
            while (GoesOn(column)) {
                if (Accept("on"))
                    value.families = Families();
                else if (Accept("c"))
                    value.cName = Word("the name of the C constant");
                else
                    value.keywords = ReadTexts();
            }
            result.values.push_back(std::move(value));
        }
        return result;
    }

    ItemClass ReadItemClass() {
        ItemClass result{Here(), Word("the class's name"), {}, {}, {}};
        Expect(":");
        do result.interfaces.push_back(Word("an interface"));
        while (Accept(","));
        while (Accept("category"))
            if (!mervon::GuidFromText(Text("the category's GUID"), result.categories.emplace_back()))
                throw Mistake{result.place, "the category is no GUID"};
        if (!Accept("{")) return result;
        for (int32_t number = 0; !Closes(result.place, result.name); ++number) {
            const std::string name = Name("an item's name");
            if (Accept("=")) number = std::stoi(Number("the item's number"));
            result.names.push_back({name, std::to_string(number)});
        }
        return result;
    }

    Interface ReadInterface(const std::string& help) {
        Interface result;
        result.place = Here();
        result.help = help;
        result.name = Word("the interface's name");
        if (Accept(":")) result.base = Word("the base interface");
        while (!Accept("{")) {
            const Token word = Take();
            if (word.text == "on") {
                result.families = Families();
                result.childrenToo = Accept("throughout");
            } else if (word.text == "numbered") {
                Expect("by");
                result.number = Word("the number's name");
            } else if (word.text == "own") {
                result.own = true;
            } else if (word.text == "checked") {
                result.checked = true;
            } else if (word.text == "nopoll") {
                result.noPoll = true;
            } else if (word.text == "driver") {
                result.byDriver = true;
            } else if (word.text == "forwards") {
                result.forwards = Word("an interface");
            } else if (word.text == "needs") {
                result.need = Word("the function that checks it");
            } else if (word.text == "c") {
                result.cName = Word("the interface's name in C functions");
            } else {
                Fail(word, "an interface has no option " + word.text);
            }
        }
        for (;;) {
            const std::string help = Help();
            if (Closes(result.place, result.name)) return result;
            if (Accept("like"))
                InsertForm();
            else if (Member* known = Find(result, Peek().text))
                ChangeMember(*known, help);
            else
                result.members.push_back(ReadMember(result, help));
        }
    }

    void InsertForm() {
        const Token name = Take();
        const auto form = forms_.find(name.text);
        if (form == forms_.end()) Fail(name, "there is no form " + name.text);
        std::vector<std::string> texts;
        if (Accept("(")) {
            do texts.push_back(ReadLiteral().text);
            while (Accept(","));
            Expect(")");
        }
        if (texts.size() != form->second.places.size())
            Fail(name, "the form has " + std::to_string(form->second.places.size()) + " places");
        const Tokens members = Fill(form->second, texts, name.line);
        tokens_.insert(tokens_.begin() + static_cast<ptrdiff_t>(at_), members.begin(), members.end());
    }

    static Member* Find(Interface& interface, const std::string& name) {
        const auto found = std::ranges::find(interface.members, name, &Member::name);
        return found == interface.members.end() ? nullptr : &*found;
    }

    /// What this interface has otherwise than the form.
    void ChangeMember(Member& member, const std::string& help) {
        const int column = Take().column;
        if (help.starts_with("... "))
            member.help += help.substr(3);
        else if (!help.empty())
            member.help = help;
        if (Peek().Is("(")) member.parameters = ReadParameters();
        ReadOptions(member, column);
    }

    TypeName ReadType() {
        TypeName type{Word("a type"), false};
        if (Accept("[")) {
            Expect("]");
            type.array = true;
        }
        return type;
    }

    std::vector<Parameter> ReadParameters() {
        std::vector<Parameter> parameters;
        if (!Accept("(") || Accept(")")) return parameters;
        do {
            Parameter parameter;
            if (Accept("out")) {
                parameter.direction = Parameter::Direction::Out;
            } else if (Accept("inout")) {
                parameter.direction = Parameter::Direction::InOut;
            } else if (Accept("timeout")) {
                parameter.timeout = true;
            }
            parameter.type = ReadType();
            parameter.name = Word("the parameter's name");
            parameters.push_back(parameter);
            while (Peek().kind == Token::Kind::Word) {
                parameter.name = Take().text;
                parameters.push_back(parameter);
            }
        } while (Accept(","));
        Expect(")");
        return parameters;
    }

    Member ReadMember(const Interface& interface, const std::string& help) {
        static const std::map<std::string, Member::Kind> kinds{
            {"rw", Member::Kind::ReadWrite},  {"ro", Member::Kind::ReadOnly}, {"wo", Member::Kind::WriteOnly},
            {"method", Member::Kind::Method}, {"child", Member::Kind::Child}, {"count", Member::Kind::Count},
            {"item", Member::Kind::Item},     {"name", Member::Kind::Name}};
        Member member;
        member.help = help;
        member.place = Here();
        const int column = Peek().column;
        if (Peek().kind == Token::Kind::Number) {
            member.slot = std::stoi(Number("the member's slot"));
            Expect(":");
        }
        const Token word = Take();
        const auto kind = kinds.find(word.text);
        if (kind == kinds.end())
            Fail(word, "expected rw, ro, wo, method, child, count, item or name, not " + word.text);
        member.kind = kind->second;
        if (member.IsProperty()) member.type = ReadType();
        const bool numberOnly = member.IsProperty() && Peek().text == "attr";
        if (!numberOnly) member.name = Word("the member's name");
        switch (member.kind) {
            case Member::Kind::Child:
                member.target = Accept("as") ? Word("an interface") : interface.name + member.name;
                break;
            case Member::Kind::Count:
            case Member::Kind::Item:
            case Member::Kind::Name:
                member.target = member.name;
                member.name = word.text == "count" ? "Count" : word.text == "item" ? "Item" : "Name";
                if (word.text == "item")
                    member.type.name = Accept("as") ? Word("an interface") : "I" + member.target;
                break;
            default: member.parameters = ReadParameters(); break;
        }
        ReadOptions(member, column);
        if (member.IsProperty()) {
            LeaveToOthers(interface, member.get, "get_" + member.name);
            LeaveToOthers(interface, member.put, "put_" + member.name);
        } else if (member.kind == Member::Kind::Method) {
            LeaveToOthers(interface, member.get, member.name);
        }
        return member;
    }

    /// To the driver or to another interface, where the member has nothing of its own.
    static void LeaveToOthers(const Interface& interface, Accessor& accessor, const std::string& name) {
        if (!accessor.command.empty() || !accessor.body.empty() || !accessor.driverOperation.empty()) return;
        if (!interface.forwards.empty()) accessor.forward = interface.forwards + "::" + name;
        if (!interface.byDriver) return;
        accessor.driverOperation = name;
        accessor.noSimulation = true;
    }

    /// Options before the first get or put hold for both accessors of a property.
    void ReadOptions(Member& member, int column) {
        std::vector<Accessor*> accessors{&member.get, &member.put};
        bool whole = !member.IsProperty();
        while (GoesOn(column)) {
            if (Peek().kind == Token::Kind::Text || AtFamily()) {
                const Cases command = ReadTexts();
                for (Accessor* accessor : accessors) {
                    accessor->command = command;
                    accessor->wholeCommand = whole;
                }
                continue;
            }
            const Token word = Take();
            if (member.IsProperty() && (word.text == "get" || word.text == "put")) {
                accessors = {word.text == "get" ? &member.get : &member.put};
                whole = true;
            } else if (word.text == "attr") {
                member.attributeId = Number("the attribute's ID");
                if (member.name.empty())
                    member.name = "Attribute" + member.attributeId;
                else
                    member.attributeName = Word("the attribute's name");
            } else if (word.text == "answers") {
                do member.answers.push_back(Word("an interface"));
                while (Accept(","));
            } else if (word.text == "preset") {
                member.preset = Number("the value before the call");
            } else if (word.text == "traced") {
                member.tracedName = Word("the name in traces");
            } else {
                const Setting setting = ReadSetting(word);
                for (Accessor* accessor : accessors) setting(*accessor);
            }
        }
    }

    using Setting = std::function<void(Accessor&)>;

    Setting ReadSetting(const Token& word) {
        const std::string& name = word.text;
        if (name == "on") {
            const std::vector<std::string> families = Accept("all") ? std::vector<std::string>() : Families();
            return [=](Accessor& a) { a.families = families; };
        }
        if (name == "sim") {
            const Cases values = ReadCases([&] { return ReadLiteral(); });
            return [=](Accessor& a) { a.simulated = values; };
        }
        if (name == "with") {
            const std::string argument = Text("the first argument");
            return [=](Accessor& a) { a.firstArgument = argument; };
        }
        if (name == "passes") {
            const std::string number = Number("the number that goes first");
            return [=](Accessor& a) { a.passed = number; };
        }
        if (name == "read") {
            if (!kReadings.count(Peek().text))
                Fail(Peek(), "expected one of " + Joined({kReadings.begin(), kReadings.end()}) + ", not " +
                                 Peek().text);
            const std::string reading = Take().text;
            return [=](Accessor& a) { a.reading = reading; };
        }
        if (name == "timeout") {
            const std::string timeout = Number("the time-out in milliseconds");
            const std::string below = Accept("below") ? Number("a time-out in milliseconds") : "";
            return [=](Accessor& a) {
                a.timeout = timeout;
                a.timeoutBelow = below;
            };
        }
        if (name == "numbered") {
            Expect("by");
            const std::string number = Word("the number's name");
            return [=](Accessor& a) { a.number = number; };
        }
        if (name == "keyword") {
            const std::string value = Name("an enum value");
            const OwnKeyword keyword{value, ReadTexts()};
            return [=](Accessor& a) { a.keywords.push_back(keyword); };
        }
        if (name == "needs") {
            const std::string check = Word("the function that checks it");
            return [=](Accessor& a) { a.need = check; };
        }
        if (name == "body") {
            const std::string body = Word("the body's name");
            const std::vector<GivenConstant> constants = ReadConstants();
            return [=](Accessor& a) { SetBody(a, body, constants); };
        }
        if (name == "c") {
            const std::string function = Word("the C function's name");
            return [=](Accessor& a) { a.cName = function; };
        }
        if (name == "driver") {
            const std::string operation = Word("the operation of the driver");
            return [=](Accessor& a) { a.driverOperation = operation; };
        }
        if (name == "invalid" || name == "unsupported") {
            const std::vector<Refusal> refusals = ReadRefusals(name == "invalid");
            return
                [=](Accessor& a) { a.refusals.insert(a.refusals.end(), refusals.begin(), refusals.end()); };
        }
        static const std::map<std::string, Setting> flags{
            {"own", [](Accessor& a) { a.own = true; }},
            {"pushed", [](Accessor& a) { a.pushed = true; }},
            {"checked", [](Accessor& a) { a.checked = true; }},
            {"quoted", [](Accessor& a) { a.quoted = true; }},
            {"nopoll", [](Accessor& a) { a.noPoll = true; }},
            {"clear", [](Accessor& a) { a.clearFirst = true; }},
            {"closes", [](Accessor& a) { a.closes = true; }},
            {"nosim", [](Accessor& a) { a.noSimulation = true; }},
            {"selects", [](Accessor& a) { a.selects = true; }},
            {"once", [](Accessor& a) { a.once = true; }},
            {"sessionless", [](Accessor& a) { a.sessionless = true; }},
            {"optional", [](Accessor& a) { a.optional = true; }},
            {"open", [](Accessor& a) { a.connected = false; }},
            {"connected", [](Accessor& a) { a.connected = true; }}};
        const auto flag = flags.find(name);
        if (flag == flags.end()) Fail(word, "there is no option " + name);
        return flag->second;
    }

    /// (NAME VALUES on FAMILIES, ...)
    std::vector<GivenConstant> ReadConstants() {
        std::vector<GivenConstant> constants;
        if (!Accept("(")) return constants;
        do {
            GivenConstant constant{Peek().written, Word("a constant's name"), {}, {}};
            while (Peek().kind != Token::Kind::Sign && !Peek().Is("on"))
                constant.values.push_back(ReadLiteral());
            if (Accept("on")) constant.families = Families();
            constants.push_back(std::move(constant));
        } while (Accept(","));
        Expect(")");
        return constants;
    }

    /// A member that has this body already keeps the constants that are not given anew.
    static void SetBody(Accessor& accessor, const std::string& body,
                        const std::vector<GivenConstant>& given) {
        std::erase_if(accessor.constants, [&](const GivenConstant& old) {
            return accessor.body != body || std::ranges::any_of(given, [&](const GivenConstant& constant) {
                       return constant.name == old.name || (constant.IsEntry() && old.IsEntry());
                   });
        });
        accessor.body = body;
        accessor.constants.insert(accessor.constants.end(), given.begin(), given.end());
    }

    /// VALUE, VALUE... on FAMILIES as "parameter" in "method" named "constant"
    std::vector<Refusal> ReadRefusals(bool invalid) {
        std::vector<std::string> values;
        do values.push_back(Name("an enum value"));
        while (Accept(","));
        Refusal refusal;
        refusal.invalid = invalid;
        if (Accept("on")) refusal.families = Families();
        if (Accept("as")) refusal.parameter = Text("the parameter's name in the message");
        if (Accept("in")) refusal.method = Text("the method's name in the message");
        if (Accept("named")) refusal.constant = Text("the value's name in the message");
        std::vector<Refusal> refusals;
        for (const std::string& value : values) {
            refusal.value = value;
            refusals.push_back(refusal);
        }
        return refusals;
    }

    const std::string path_, module_;
    Tokens tokens_;
    const Forms& forms_;
    size_t at_ = 0;
};

}  // namespace

std::vector<File> ParseFiles(const std::vector<std::string>& paths, const std::string& module) {
    Forms forms;
    std::vector<Tokens> tokens;
    for (const std::string& path : paths) {
        tokens.push_back(ReadTokens(path));
        TakeForms(tokens.back(), forms);
    }
    CheckNesting(forms);
    std::vector<File> files;
    for (size_t i = 0; i < paths.size(); ++i)
        files.push_back(Parser(paths[i], module, std::move(tokens[i]), forms).Run());
    return files;
}

}  // namespace generator
