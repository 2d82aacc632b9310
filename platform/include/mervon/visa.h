#pragma once

#include <utility>

#include "mervon/com.h"
#include "mervon/owned.h"

// The instrument session as the drivers see it. One transport is built in, a TCP socket
// ("TCPIP::host::port::SOCKET"); for others a site registers a module of its own as
// CLSID_GlobalResourceManager (see registration.h). That manager is asked for every resource, and passes on
// to CLSID_ResourceManager those that it does not know. tests/site/resource_manager.cpp is a whole example.
//
// What a site's session must do:
// - Answer IVisaSession and IMessage. IGpib lets the drivers lock the front panel; all else is optional too.
// - Tell its bus. On a serial line or a socket the drivers make a line feed the termination character and
//   switch it and send-END on; on other buses they keep the settings that the session opens with.
// - Send the bytes as they are, with END on the last while send-END is on, and say how many were taken. The
//   drivers end every message with a line feed themselves. Texts travel as UTF-8.
// - End its reads as IMessage tells. A long reply is asked for in pieces.
// - Fail with VISA_E_TIMEOUT when the time is up, and give each failure a text with mervon::Fail: the client
//   reads it in the driver's error. A Clear follows every failure, and has to drop what the instrument had
//   still to say.
// - Serve several threads: one exchange at a time, but Clear and Close at any time. Both end the wait of the
//   thread that is in an exchange; Abort depends on that.
// - Refuse transfers after Close, and let go of the instrument with the last reference at the latest: after a
//   failed Initialize no Close comes.

inline constexpr HRESULT VISA_E_TIMEOUT = mervon::HResult(0x80040015);
inline constexpr HRESULT VISA_E_NOT_SUPPORTED = mervon::HResult(0x80040067);
/// The instrument has ended the connection, and may have lost its settings. See IReconnecting.
inline constexpr HRESULT VISA_E_CONNECTION_LOST = mervon::HResult(0x800400A6);

enum VisaInterfaceType : int16_t {
    VISA_INTERFACE_GPIB = 1,
    VISA_INTERFACE_VXI = 2,
    VISA_INTERFACE_GPIB_VXI = 3,
    VISA_INTERFACE_SERIAL = 4,
    VISA_INTERFACE_PXI = 5,
    VISA_INTERFACE_TCPIP = 6,
    VISA_INTERFACE_USB = 7,
};

/// Element types of lists and blocks; they are the variant types of the same name.
enum VisaElementType : int32_t {
    VISA_ELEMENT_I2 = VT_I2,
    VISA_ELEMENT_I4 = VT_I4,
    VISA_ELEMENT_R4 = VT_R4,
    VISA_ELEMENT_R8 = VT_R8,
    VISA_ELEMENT_BSTR = VT_BSTR,
    VISA_ELEMENT_ANY = VT_VARIANT,
    VISA_ELEMENT_UI1 = VT_UI1,
};

enum VisaBuffer : int32_t { VISA_BUFFER_READ = 0x10, VISA_BUFFER_WRITE = 0x20, VISA_BUFFER_BOTH = 0x30 };

struct IVisaSession : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IVisaSession");

    /// Milliseconds within which a text has to end, and for which other transfers may stand still; -1 waits
    /// for ever.
    virtual HRESULT get_Timeout(int32_t* milliseconds) = 0;
    virtual HRESULT put_Timeout(int32_t milliseconds) = 0;
    virtual HRESULT get_HardwareInterfaceType(int16_t* type) = 0;
    virtual HRESULT get_ResourceClass(BSTR* name) = 0;
    virtual HRESULT Close() = 0;
    /// One exchange at a time: held from setting the time-out to restoring it, re-entrant on one thread.
    /// Every transfer waits for it, but Close and Clear of IMessage wake whoever holds it. See ExchangeLock.
    virtual HRESULT LockExchange() = 0;
    virtual HRESULT UnlockExchange() = 0;
};

/// All that the drivers and the formatted I/O need of a site's session.
///
/// A read ends at its count, at the termination character where that is enabled, and with END on the buses
/// that have one: all but serial lines and sockets. There, fewer bytes than were asked for are taken for the
/// end of the reply, unless a block is unfinished or the read returns S_FALSE. What a read has received when
/// its time runs out is there for the next, until a new message or a Clear.
struct IMessage : IVisaSession {
    static constexpr GUID Iid = mervon::GuidFromName("IMessage");

    virtual HRESULT Read(int32_t count, SAFEARRAY** bytes) = 0;
    /// At most `count` characters, up to and including the termination character.
    virtual HRESULT ReadString(int32_t count, BSTR* text) = 0;
    virtual HRESULT Write(SAFEARRAY* bytes, int32_t count, int32_t* written) = 0;
    virtual HRESULT WriteString(BSTR text, int32_t* written) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT ReadSTB(int16_t* status) = 0;
    virtual HRESULT get_TerminationCharacter(uint8_t* character) = 0;
    virtual HRESULT put_TerminationCharacter(uint8_t character) = 0;
    virtual HRESULT get_TerminationCharacterEnabled(VARIANT_BOOL* enabled) = 0;
    virtual HRESULT put_TerminationCharacterEnabled(VARIANT_BOOL enabled) = 0;
    virtual HRESULT get_SendEndEnabled(VARIANT_BOOL* enabled) = 0;
    virtual HRESULT put_SendEndEnabled(VARIANT_BOOL enabled) = 0;
};

struct IFormattedIO488 : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IFormattedIO488");

    virtual HRESULT get_IO(IMessage** session) = 0;
    virtual HRESULT putref_IO(IMessage* session) = 0;
    virtual HRESULT get_InstrumentBigEndian(VARIANT_BOOL* bigEndian) = 0;
    virtual HRESULT put_InstrumentBigEndian(VARIANT_BOOL bigEndian) = 0;
    virtual HRESULT WriteString(BSTR text, VARIANT_BOOL flushAndEnd) = 0;
    virtual HRESULT WriteNumber(VARIANT value, VisaElementType type, VARIANT_BOOL flushAndEnd) = 0;
    virtual HRESULT WriteList(const VARIANT* values, VisaElementType type, BSTR separator,
                              VARIANT_BOOL flushAndEnd) = 0;
    /// The command, then the data as a definite-length block of big-endian elements.
    virtual HRESULT WriteIEEEBlock(BSTR command, const VARIANT* data, VARIANT_BOOL flushAndEnd) = 0;
    virtual HRESULT ReadString(BSTR* text) = 0;
    /// Without `flushToEnd`, what follows the next comma or semicolon is left for the next read.
    virtual HRESULT ReadNumber(VisaElementType type, VARIANT_BOOL flushToEnd, VARIANT* value) = 0;
    virtual HRESULT ReadList(VisaElementType type, BSTR separator, VARIANT* values) = 0;
    /// Without `seekToBlock` the block has to come first. Nothing in quotes is a block.
    virtual HRESULT ReadIEEEBlock(VisaElementType type, VARIANT_BOOL seekToBlock, VARIANT_BOOL flushToEnd,
                                  VARIANT* data) = 0;
    virtual HRESULT FlushWrite(VARIANT_BOOL sendEnd) = 0;
    /// Drops what is buffered for reading.
    virtual HRESULT FlushRead() = 0;
    /// Drops what is buffered for writing, so that a failed message never leaves with the next one.
    virtual HRESULT DiscardWrite() = 0;
    virtual HRESULT SetBufferSize(VisaBuffer buffers, int32_t bytes) = 0;
};

struct IResourceManager : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IResourceManager");

    virtual HRESULT Open(BSTR resource, int32_t accessMode, int32_t openTimeout, BSTR options,
                         IVisaSession** session) = 0;
};

struct IGpib : IVisaSession {
    static constexpr GUID Iid = mervon::GuidFromName("IGpib");

    /// 1 asserts the line, 2 releases it and sends go-to-local, 4 asserts it and sends local lockout. An
    /// adapter that cannot gives VISA_E_NOT_SUPPORTED.
    virtual HRESULT ControlREN(int32_t mode) = 0;
};

/// Register access of instruments that have registers. The socket transport offers none.
struct IRegister : IVisaSession {
    static constexpr GUID Iid = mervon::GuidFromName("IRegister");

    virtual HRESULT In8(int16_t space, int32_t offset, uint8_t* value) = 0;
    virtual HRESULT In16(int16_t space, int32_t offset, int16_t* value) = 0;
    virtual HRESULT In32(int16_t space, int32_t offset, int32_t* value) = 0;
    virtual HRESULT Out8(int16_t space, int32_t offset, uint8_t value) = 0;
    virtual HRESULT Out16(int16_t space, int32_t offset, int16_t value) = 0;
    virtual HRESULT Out32(int16_t space, int32_t offset, int32_t value) = 0;
    virtual HRESULT MoveIn8(int16_t space, int32_t offset, int32_t count, SAFEARRAY** data) = 0;
    virtual HRESULT MoveIn16(int16_t space, int32_t offset, int32_t count, SAFEARRAY** data) = 0;
    virtual HRESULT MoveIn32(int16_t space, int32_t offset, int32_t count, SAFEARRAY** data) = 0;
    virtual HRESULT MoveOut8(int16_t space, int32_t offset, int32_t count, SAFEARRAY* data) = 0;
    virtual HRESULT MoveOut16(int16_t space, int32_t offset, int32_t count, SAFEARRAY* data) = 0;
    virtual HRESULT MoveOut32(int16_t space, int32_t offset, int32_t count, SAFEARRAY* data) = 0;
};

// The platform library creates these classes itself, unless a site has registered its own.
inline constexpr CLSID CLSID_GlobalResourceManager = mervon::GuidFromName("GlobalResourceManager");
inline constexpr CLSID CLSID_ResourceManager = mervon::GuidFromName("ResourceManager");
inline constexpr CLSID CLSID_FormattedIO488 = mervon::GuidFromName("FormattedIO488");

namespace mervon {

/// Optional: a session that connects again after the instrument has hung up, as it does when it restarts. For
/// each hang-up one transfer fails with VISA_E_CONNECTION_LOST.
struct IReconnecting : IUnknown {
    static constexpr GUID Iid = mervon::GuidFromName("IReconnecting");

    /// How many the session has met so far. Waits for no exchange.
    virtual HRESULT get_HangUps(uint32_t* count) = 0;
};

/// Holds the exchange lock of a session, if there is one.
class ExchangeLock {
public:
    explicit ExchangeLock(ComPtr<IVisaSession> session) : session_(std::move(session)) {
        if (session_) session_->LockExchange();
    }
    ~ExchangeLock() {
        if (session_) session_->UnlockExchange();
    }
    ExchangeLock(const ExchangeLock&) = delete;
    ExchangeLock& operator=(const ExchangeLock&) = delete;

private:
    const ComPtr<IVisaSession> session_;
};

}  // namespace mervon
