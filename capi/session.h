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

    /// Texts that a member gives only once, by the member's interface, until a caller's buffer takes all of
    /// one.
    std::map<GUID, std::optional<std::string>> untaken;
    std::mutex untakenLock;

private:
    std::atomic<std::thread::id> comThread_{};
};

ViStatus GetSession(ViSession handle, ComPtr<CSession>& session);
ViStatus GetSessionDriver(ViSession handle, ComPtr<IUnknown>& driver);

/// A driver without an instrument.
HRESULT CreateDriverObject(ComPtr<IUnknown>& driver);

/// The object whose interfaces have the members: the driver itself, or the personality, which is selected
/// every time.
ViStatus GetOwner(ViSession handle, const Owner& owner, ComPtr<IUnknown>& object);

}  // namespace mervon::capi
