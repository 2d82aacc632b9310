#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

// Stands for the library that comes with a site's interface card or cable. It knows nothing of the drivers.
// Here instrument.cpp imitates it.

namespace adapter {

enum class Bus { Gpib, Vxi, GpibVxi, Serial, Pxi, Lan, Usb };

/// What every function throws when it fails.
struct Error : std::runtime_error {
    enum Cause { kTimeout, kNotSupported, kOther };
    Error(Cause cause, const char* text) : std::runtime_error(text), cause(cause) {}

    Cause cause;
};

/// How the adapter is set up for an instrument.
struct Setup {
    int timeout = 2000;
    char terminator = '\n';
    bool terminatorOn = false;
    bool sendEnd = true;
};

/// What a read gives.
struct Piece {
    std::string bytes;
    bool cutShort = false;  ///< by the adapter, whose packets are small: the answer goes on
};

/// One instrument on a bus. Time-outs are in milliseconds; -1 waits for ever.
class Device {
public:
    virtual ~Device() = default;

    virtual Bus OnBus() const = 0;
    /// "INSTR", or "SOCKET" for a bare connection over the LAN.
    virtual std::string ResourceClass() const = 0;
    virtual Setup GetSetup() const = 0;

    /// With `end` the last byte carries END, on a bus that has this signal. Gives the number of bytes taken.
    virtual size_t Write(std::string_view bytes, bool end, int timeout) = 0;
    /// Ends after `count` bytes, after the byte `last`, or after a byte with END.
    virtual Piece Read(size_t count, std::optional<char> last, int timeout) = 0;
    /// The only function that may be called while another waits: that one fails.
    virtual void Clear() = 0;
    virtual uint8_t SerialPoll() = 0;

    virtual void RemoteEnable(int mode) = 0;

    /// Registers of `width` bytes each, as many as the buffer holds.
    virtual void Peek(int space, int offset, size_t width, std::span<std::byte> buffer) = 0;
    virtual void Poke(int space, int offset, size_t width, std::span<const std::byte> buffer) = 0;
};

/// Null when there is no instrument of this name.
std::shared_ptr<Device> Open(const std::string& resource);

}  // namespace adapter
