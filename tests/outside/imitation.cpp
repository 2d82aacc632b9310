// Stands for a personality that others write. It answers every interface that is described of it.
#include "tests/outside/imitation.h"

#include <algorithm>

#include "framework/hosting/personality_protocol.h"
#include "framework/road/bodies.h"
#include "framework/tables/deliverable.h"
#include "framework/tables/supported_models.h"
#include "mervon/error.h"
#include "personality/personality.h"
#include RECORDS

// Exported with C linkage, so that it can be looked up in the loaded module by its plain name.
// This line only declares it; the next one defines it.
extern "C" __attribute__((visibility("default"))) mervon::Imitation imitation;
mervon::Imitation imitation;

namespace mervon {

namespace {

class ImitatedPersonality final : public CPersonality {
public:
    using CPersonality::CPersonality;

private:
    HRESULT GetSelectCommand(std::string& command) override {
        command = "INST:SEL " PERSONALITY;
        return S_OK;
    }
};

bool IsArray(Type type) {
    // Relies on the order of the enumeration: the array types must stay together at its end, with
    // BoolArray first.
    return type >= Type::BoolArray;
}

template <class T>
std::string DescribeArray(SAFEARRAY* array) {
    std::string text = "[";
    // A size above 1 means that an element already follows the bracket, so 1 and 2 become [1 2]
    // without a stray space.
    for (const T element : Elements<T>(array)) text += (text.size() > 1 ? " " : "") + NumberText(element);
    return text + "]";
}

std::string DescribeArray(Type type, SAFEARRAY* array) {
    if (!array) return "null";
    if (type == Type::BoolArray) return DescribeArray<VARIANT_BOOL>(array);
    return type == Type::LongArray ? DescribeArray<int32_t>(array) : DescribeArray<double>(array);
}

std::string Describe(const Parameter& parameter, const Argument& argument) {
    const bool inOut = parameter.direction == Direction::InOut;
    if (IsArray(parameter.type))
        return DescribeArray(parameter.type, *static_cast<SAFEARRAY**>(argument.out));
    switch (parameter.type) {
        case Type::Bool:
            // An in-out value lies behind the pointer, a plain input in the argument itself.
            // VARIANT_TRUE is -1, so an in-out true is written as -1.
            return std::to_string(inOut ? *static_cast<VARIANT_BOOL*>(argument.out) : argument.boolean);
        case Type::Double: return NumberText(inOut ? *static_cast<double*>(argument.out) : argument.real);
        case Type::String: return argument.text ? Utf8(argument.text) : "null";
        default: return std::to_string(inOut ? *static_cast<int32_t*>(argument.out) : argument.number);
    }
}

template <class T>
SAFEARRAY* ArrayOf(VARTYPE type, const std::vector<double>& points) {
    SAFEARRAY* array = SafeArrayCreateVector(type, 0, static_cast<uint32_t>(points.size()));
    std::ranges::transform(points, Elements<T>(array).begin(),
                           [](double point) { return static_cast<T>(point); });
    return array;
}

SAFEARRAY* ArrayOf(Type type, const std::vector<double>& points) {
    if (type == Type::BoolArray) return ArrayOf<VARIANT_BOOL>(VT_BOOL, points);
    return type == Type::LongArray ? ArrayOf<int32_t>(VT_I4, points) : ArrayOf<double>(VT_R8, points);
}

}  // namespace

// Answers any member of any described interface. It looks up "Interface.Member" among the
// laid-down answers, falls back to the common one, notes the incoming arguments and fills the
// outgoing ones.
HRESULT Imitate(Call& call) {
    const std::string name = std::string(call.member.interface->name) + "." + std::string(call.member.name);
    const auto laidDown = imitation.answers.find(name);
    // A copy, so the answer in use stays whole even if its own during callback changes the
    // laid-down answers.
    const ImitatedAnswer answer =
        laidDown == imitation.answers.end() ? imitation.otherwise : laidDown->second;
    std::string line = name;
    size_t scalars = 0;
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        // An in-out argument is described before it is overwritten below, so the record shows what
        // the caller passed.
        if (parameter.direction != Direction::Out) line += " " + Describe(parameter, call.Raw(i));
        // A failing answer writes no results, but the loop goes on so that the remaining inputs
        // are still recorded.
        if (parameter.direction == Direction::In || FAILED(answer.result)) continue;
        if (IsArray(parameter.type)) {
            SAFEARRAY* array = answer.array ? answer.array() : ArrayOf(parameter.type, answer.points);
            // The new array takes its place first, then the one the caller passed in is destroyed,
            // as an in-out array requires.
            SafeArrayDestroy(std::exchange(call.Out<SAFEARRAY*>(i), array));
        } else if (parameter.type == Type::Interface) {
            // A child interface comes from the root's own QueryInterface; without a described
            // child, IUnknown is asked for.
            call.Root().QueryInterface(call.member.child ? call.member.child->iid : IUnknown::Iid,
                                       &call.Out<void*>(i));
        } else {
            // Points are dealt out in order: with points 1 and 2, a third such result gets
            // answer.number. A string result uses up a point as well.
            call.Answer(
                i, {answer.text, scalars < answer.points.size() ? answer.points[scalars++] : answer.number});
        }
    }
    // Recorded before during runs, so calls made from inside it are listed after this one.
    imitation.calls.push_back(line);
    if (answer.during) answer.during();
    // Success codes other than S_OK pass through unchanged; only failures carry the text as an
    // error.
    return FAILED(answer.result) ? Fail(answer.result, answer.text) : answer.result;
}

const Deliverable& ThisDeliverable() {
    // Static like the description that refers to it, so both last as long as the module.
    static const GUID categories[] = {CATID_Personality};
    static const Deliverable deliverable{
        .name = MODULE,
        .description = "Stands for a personality that others write",
        .revision = "1.0",
        .vendor = "Tarvik Technologies",
        .moduleFile = MODULE ".DLL",
        .softwareModules = {{MODULE,
                             {{"PersonalityID", MODULE},
                              {"PersonalityName", PERSONALITY},
                              {"SupportedPersonalityHosts", "Mervon"}}}},
        .categories = categories,
        .models = SupportedModelTable(kSupportedModels),
        .firstIviMessage = 10,
        .interfaces = INTERFACES,
    };
    return deliverable;
}

CObjectModelRootNodeBase* CreateRoot(IUnknown* outer) {
    return new ImitatedPersonality(outer);
}

}  // namespace mervon
