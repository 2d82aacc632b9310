#pragma once

#include "mervon/visa.h"

namespace mervon {

/// What the socket session has besides LockExchange. A device clear ends one wait, but the next thread may
/// begin another before the one that cleared has its turn.
struct IRightOfWay : IUnknown {
    static constexpr GUID Iid = GuidFromName("IRightOfWay");

    /// Ends the wait of whoever holds the exchange, and locks it before all who are in line.
    virtual HRESULT SeizeExchange() = 0;
    virtual HRESULT UnlockExchange() = 0;
};

/// Holds the exchange of a session that gives the right of way, and nothing of any other.
class RightOfWay {
public:
    explicit RightOfWay(const ComPtr<IVisaSession>& session) : session_(session.As<IRightOfWay>()) {
        if (session_) session_->SeizeExchange();
    }
    ~RightOfWay() {
        if (session_) session_->UnlockExchange();
    }
    RightOfWay(const RightOfWay&) = delete;
    RightOfWay& operator=(const RightOfWay&) = delete;

private:
    const ComPtr<IRightOfWay> session_;
};

}  // namespace mervon
