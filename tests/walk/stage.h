#pragma once

#include <functional>
#include <optional>

#include "tests/bench.h"
#include "tests/outside/imitation.h"
#include "tests/walk/trials.h"

namespace mervon::walk {

struct Family {
    const char* name;
    std::string_view model;
};
inline constexpr Family kFamilies[] = {{"TRB", kTrb}, {"HVK", kHvk}, {"JWN", kJwn}, {"ZCU", kZcu}};

/// "Host", "EdgeGSM"
std::string NameOf(const Driver& driver);
/// Null when the driver has none of this name.
const Member* FindMember(const Driver& driver, std::string_view name);
/// The getter of a setter's property; null for other members, and for a property that is only written.
const Member* GetterOf(const Driver& driver, const Member& setter);

/// A member on one of the objects that have it.
struct Target {
    const Member& member;
    ComPtr<IUnknown> object;
    std::string item = {};  ///< the name of the item that is called, or that a collection is asked for
};

/// All that can be seen of a call.
struct Outcome {
    HRESULT result = S_OK;
    std::string error;  ///< the text of the error information
    GUID errorIid{};
    Values outputs;
    ComPtr<IUnknown> object;  ///< among the outputs
    std::string sent;         ///< every byte that the analyzer received
    Values forwarded;         ///< the calls that an imitated personality received
};
/// In one line, for a person to read.
std::string Describe(const Outcome& outcome);

/// A bench with a driver selected, whose analyzer and imitated personality have an answer to everything.
class Stage : public Bench {
public:
    Stage(const Driver& driver, const Family& family, Mode mode = kLive);

    /// The member on the driver's own object, or on each item that this family has.
    std::vector<Target> TargetsOf(const Member& member);

    /// Calls the member; queries are answered as the trial says.
    Outcome Try(const Target& target, const Trial& trial);
    /// The same, with the answers as they have been laid down.
    Outcome Call(const Target& target, const Trial& trial);
    /// The same without a look at what arrives, which is most of a call's time.
    static Outcome CallUnseen(const Target& target, const Trial& trial);
    /// Fills in what has arrived since the last time.
    void TakeArrivals(Outcome& outcome);
    void Forget();

    /// From now on queries get what the trial has for the member's outputs.
    void AnswerAs(const Member& member, const Trial& trial);
    void AnswerAlways(const Reply& reply);
    /// From now on queries get the value that a setter has sent.
    void Echo(const Outcome& set);

    /// Whether the driver has read all that was answered to a call. To be asked after every call.
    bool HasReadAllAnswers(const Outcome& outcome);

    const Driver& driver;
    const Family& family;
    /// Of the driver if others write it; else of SA, which does the work of the IviSpecAn members.
    Imitation& imitation;

private:
    Stage(const Driver& driver, const Family& family, Mode mode, Imitation& imitation);
    /// The collection's member for each name that it has.
    std::vector<Target> ItemGetters(const Member& itemGetter);

    ComPtr<IUnknown> root_;
    int connections_ = 1;
};

/// "(1; true) of RawIQ on TRB"
std::string Describe(const Stage& stage, const Target& target, const Trial& trial);

/// Visits each member of the driver on each family, and on each item that has it.
void Walk(const Driver& driver, const std::function<void(Stage&, const Target&)>& visit,
          const std::function<void(Stage&)>& prepare = {}, Mode mode = kLive);

}  // namespace mervon::walk
