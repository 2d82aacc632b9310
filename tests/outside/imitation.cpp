// Stands for a personality that others write. It answers every interface that is described of it.
#include "tests/outside/imitation.h"

#include <algorithm>

#include "framework/bodies.h"
#include "framework/deliverable.h"
#include "framework/personality_protocol.h"
#include "framework/supported_models.h"
#include "personality/personality.h"
#include "platform/error.h"
#include RECORDS

extern "C" __attribute__((visibility("default"))) mervon::Imitation imitation;
mervon::Imitation imitation;

namespace mervon {

namespace {

class ImitatedPersonality final : public CPersonality {
public:
    using CPersonality::CPersonality;

private:
    std::string GetSelectCommand() override { return "INST:SEL " PERSONALITY; }
};

std::string Describe(const Parameter& parameter, const Argument& argument) {
    switch (parameter.type) {
        case Type::Bool: return std::to_string(argument.boolean);
        case Type::Double: return NumberText(argument.real);
        case Type::String: return argument.text ? Utf8(argument.text) : "null";
        case Type::DoubleArray: {
            std::string text = "[";
            for (const double point : Elements<double>(*static_cast<SAFEARRAY**>(argument.out)))
                text += (text.size() > 1 ? " " : "") + NumberText(point);
            return text + "]";
        }
        default: return std::to_string(argument.number);
    }
}

SAFEARRAY* ArrayOf(const std::vector<double>& points) {
    SAFEARRAY* array = SafeArrayCreateVector(VT_R8, 0, static_cast<uint32_t>(points.size()));
    std::ranges::copy(points, Elements<double>(array).begin());
    return array;
}

}  // namespace

HRESULT Imitate(Call& call) {
    const std::string name = std::string(call.member.interface->name) + "." + std::string(call.member.name);
    const ImitatedAnswer answer = imitation.answers[name];
    std::string line = name;
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        if (parameter.direction != Direction::Out) line += " " + Describe(parameter, call.Raw(i));
        if (parameter.direction == Direction::In || FAILED(answer.result)) continue;
        if (parameter.type == Type::DoubleArray) {
            SafeArrayDestroy(std::exchange(call.Out<SAFEARRAY*>(i), ArrayOf(answer.points)));
        } else if (parameter.type == Type::Interface) {
            call.Root().QueryInterface(call.member.child->iid, &call.Out<void*>(i));
        } else {
            call.Answer(i, {answer.text, answer.number});
        }
    }
    imitation.calls.push_back(line);
    if (answer.during) answer.during();
    return FAILED(answer.result) ? Fail(answer.result, answer.text) : answer.result;
}

const Deliverable& ThisDeliverable() {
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
