/*
 * Carries one call of a member from the client to its body and back. RunMember takes the object's
 * lock, checks connection and pointers, presets the outputs, then checks family and enum values.
 * While simulating, a member with a cache key is answered from the object's cache; otherwise its
 * command is pushed and its body run. The order counts: outputs are written through pointers
 * checked just before, and the Call reads family and simulation under the lock. Standard
 * exceptions and Refused end here as HRESULTs, since the function is noexcept.
 */
#include "framework/road/road.h"

#include <chrono>
#include <new>

#include "framework/road/call.h"
#include "framework/trace/method_trace.h"
#include "framework/trace/tracer.h"
#include "framework/transport/visa_provider.h"
#include "mervon/error.h"

namespace mervon {

namespace {

using namespace std::chrono_literals;

/// Whoever has the lock may stand in line behind a read without end: `endWaits` runs each time that the
/// patience is used up.
template <class EndWaits>
std::unique_lock<std::recursive_timed_mutex> LockImpatiently(CObjectModelNode& node,
                                                             std::chrono::milliseconds patience,
                                                             EndWaits endWaits) {
    std::unique_lock lock(node.ObjectLock(), std::defer_lock);
    // There is no upper limit: a round without the lock runs endWaits and waits again. The mutex
    // is recursive, so a member that runs another on the same object does not wait for itself.
    while (!lock.try_lock_until(std::chrono::system_clock::now() + patience))
        endWaits(node.Root().Provider());
    return lock;
}

/// A call that is being answered gets time to finish.
std::unique_lock<std::recursive_timed_mutex> LockToClose(CObjectModelNode& node) {
    return LockImpatiently(node, 1s, [](const CDriverIOProvider& io) {
        // The ComPtr keeps the session alive while Close runs, even if the holder of the lock lets
        // go of it meanwhile. Without a session the wait just goes on.
        if (const ComPtr<IVisaSession> session = io.Session()) session->Close();
    });
}

std::unique_lock<std::recursive_timed_mutex> Lock(CObjectModelNode& node, const MemberRecord& member) {
    if (member.closes) return LockToClose(node);
    return member.clearsFirst ? LockPastReads(node) : std::unique_lock(node.ObjectLock());
}

HRESULT CheckConnection(Call& call) {
    if (!call.member.needsConnection) return S_OK;
    if (!call.node.IsInitialized()) return call.Errors().ReportError(Message::NotInitialized);
    // A selection would wait for the very read that this member is to end. Its transfer selects, after that.
    if (call.member.clearsFirst && !call.Simulating()) return S_OK;
    return call.node.MakePersonalityActive();
}

// Must run before PresetOutputs, which writes through these pointers.
HRESULT CheckPointers(Call& call) {
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        if (parameter.direction != Direction::In && !call.Raw(i).out)
            return call.Errors().ReportError(Message::NullPointer, {call.member.name, parameter.name});
    }
    return S_OK;
}

void PresetOutputs(Call& call) {
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        // Anything but a pure output keeps what the client put in.
        if (parameter.direction != Direction::Out) continue;
        switch (parameter.type) {
            // The parameter's preset is not used for a boolean. QueryBool can leave this value
            // standing when an ownCommand query fails.
            case Type::Bool: call.Out<VARIANT_BOOL>(i) = VARIANT_TRUE; break;
            case Type::Short: call.Out<int16_t>(i) = static_cast<int16_t>(parameter.preset); break;
            case Type::Long:
            case Type::Enum: call.Out<int32_t>(i) = static_cast<int32_t>(parameter.preset); break;
            case Type::Double: call.Out<double>(i) = parameter.preset; break;
            // Types that are pointers start as null, so a call that fails early leaves the client
            // nothing to release.
            default: call.Out<void*>(i) = nullptr; break;
        }
    }
}

TraceParamRecords TraceRecords(const Call& call) {
    TraceParamRecords records;
    for (size_t i = 0; i < call.member.parameters.size(); ++i)
        records.push_back(ParameterRecord(call.member.parameters[i], call.Raw(i)));
    return records;
}

HRESULT CheckFamily(Call& call) {
    if (call.member.validator.IsModelSupported(call.Family())) return S_OK;
    return call.Errors().ReportError(Message::ModelNotSupported, {call.member.name});
}

HRESULT CheckEnumValues(Call& call) {
    for (size_t i = 0; i < call.member.parameters.size(); ++i) {
        const Parameter& parameter = call.member.parameters[i];
        if (parameter.type != Type::Enum || parameter.direction != Direction::In) continue;
        if (!parameter.enumeration->IsEnumValueSupported(call.Family(), call.In<int32_t>(i)))
            return call.InvalidValue(i);
    }
    return S_OK;
}

void StoreSimulatedValue(Call& call) {
    CCacheEntry& entry = call.node.Cache().GetOrCreateCacheEntry(call.member.cacheKey);
    const size_t i = call.ValueIndex();
    switch (call.member.parameters[i].type) {
        case Type::Bool:
        // A true boolean is kept as -1 and comes back through Answer as a 16-bit -1, which is
        // VARIANT_TRUE again.
        case Type::Short: entry.SetValue<int32_t>(call.Raw(i).boolean); break;
        case Type::Double: entry.SetValue(call.In<double>(i)); break;
        case Type::String:
            // Null and empty text are kept apart: null is stored as nullptr, an empty string as an
            // empty u16string.
            if (const BSTR text = call.Raw(i).text)
                entry.SetValue(std::u16string(ClientText(text)));
            else
                entry.SetValue(nullptr);
            break;
        default: entry.SetValue(call.In<int32_t>(i)); break;
    }
}

void LoadSimulatedValue(Call& call) {
    const CCacheEntry& entry = call.node.Cache().GetOrCreateCacheEntry(call.member.cacheKey);
    const size_t i = call.ValueIndex();
    if (const int32_t* number = entry.GetValue<int32_t>()) {
        call.Answer(i, {{}, static_cast<double>(*number)});
    } else if (const double* real = entry.GetValue<double>()) {
        call.Answer(i, {{}, *real});
    } else if (const std::u16string* text = entry.GetValue<std::u16string>()) {
        call.Out<BSTR>(i) = Bstr(*text).Detach();
    } else if (!entry.GetValue<std::nullptr_t>()) {
        // Nothing has been stored under this key yet, so the description's value is given. A
        // stored null text does not come here and leaves the output null from the preset.
        call.AnswerSimulated();
    }
}

/// While simulating, a property lives in the cache and nothing reaches an instrument.
HRESULT Simulate(Call& call) {
    if (call.member.kind == Kind::Put)
        StoreSimulatedValue(call);
    else
        LoadSimulatedValue(call);
    return S_OK;
}

/// The member's command is on top of its object's stack while its body runs.
class CommandScope {
public:
    CommandScope(CDriverIOManager& io, const std::string& command) : io_(io) { io_.PushCommand(command); }
    // Runs when the body throws as well, so pushes and pops stay paired through nested members.
    ~CommandScope() { io_.PopCommand(); }
    CommandScope(const CommandScope&) = delete;

private:
    CDriverIOManager& io_;
};

}  // namespace

std::unique_lock<std::recursive_timed_mutex> LockPastReads(CObjectModelNode& node) {
    return LockImpatiently(node, 100ms, [&](const CDriverIOProvider& io) {
        // Each 100 ms without the lock clears the device again, to end the read that the holder is
        // waiting for; while simulating this only waits.
        if (!node.GetSimulate()) io.DoDeviceClear();
    });
}

HRESULT RunMember(CObjectModelNode& node, const MemberRecord& member, const Argument* arguments) noexcept
    try {
    const auto lock = Lock(node, member);
    const CallContextScope context(node.Root(), member.name, member.interface->name, node.ClassName());
    const ErrorIidScope errorIid(node.Errors(), member.interface->iid);
    Call call(node, member, arguments);

    if (const HRESULT hr = CheckConnection(call); FAILED(hr)) return hr;
    // Clears the thread's COM error object, so that a failure does not show the message of an
    // earlier call.
    SetErrorInfo(0, nullptr);
    if (const HRESULT hr = CheckPointers(call); FAILED(hr)) return hr;
    PresetOutputs(call);

    const CMethodTrace trace(node.Trace(), member.interface->name, member.name,
                             [&] { return TraceRecords(call); });
    if (const HRESULT hr = CheckFamily(call); FAILED(hr)) return hr;
    if (const HRESULT hr = CheckEnumValues(call); FAILED(hr)) return hr;

    const bool simulating = call.Simulating();
    // Stands after the checks of family and enum values, so simulation refuses unsupported ones
    // too, but before the member's need, which is skipped here.
    if (simulating && !member.cacheKey.empty()) return Simulate(call);

    if (member.need)
        if (const HRESULT hr = member.need(call); FAILED(hr)) return hr;

    const std::string_view* text = member.command.FindModelEntry(call.Family());
    if (text && !simulating) call.command_ = call.Fill(*text);
    // An empty text is pushed too, for ownCommand, simulation or a family without a text, so that
    // the body does not find an outer member's command on top.
    const CommandScope command(node.IO(), member.ownCommand ? std::string() : call.command_);
    const HRESULT hr = member.body(call);
    if (FAILED(hr)) node.Errors().AdoptPendingError();
    return hr;
} catch (const Refused& refused) {
    // The reason was reported before the throw. The lock and the pushed command are already
    // released, as the locals of a function try block end before its handlers run.
    return refused.result;
} catch (const std::bad_alloc&) {
    return E_OUTOFMEMORY;
} catch (const std::exception& error) {
    return Fail(E_FAIL, error.what());
}

}  // namespace mervon
