#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "capi/status.h"
#include "mervon/object.h"

namespace mervon::capi {

/// What the handle of a C session stands for.
class CSession final : public ComObject<IUnknown> {
public:
    CSession() = default;
    ~CSession() override { EndCom(); }

    bool StartCom();
    /// Only what StartCom did, and only on the thread where it did so.
    void EndCom();

    ComPtr<IUnknown> driver;

    struct UntakenText {
        std::optional<std::string> text;
        uint32_t timesCleared = 0;  ///< of its source, when it came
    };
    /// Texts that a member gives only once, by the member's interface, until a caller's buffer takes all of
    /// one.
    std::map<GUID, UntakenText> untaken;
    std::mutex untakenLock;

private:
    std::atomic<std::thread::id> comThread_{};
};

ViStatus GetSession(ViSession handle, ComPtr<CSession>& session);
ViStatus GetSessionDriver(ViSession handle, ComPtr<IUnknown>& driver);

/// A driver without an instrument.
HRESULT CreateDriverObject(ComPtr<IUnknown>& driver);

}  // namespace mervon::capi
