#pragma once

#include <condition_variable>
#include <map>
#include <mutex>

#include "tests/site/adapter.h"

/// An instrument that the adapter's library finds under its resource name, as long as the object lives.
///
/// It notes what happens on its bus in one text: the bytes written as they are, and "<END>", "<clear>",
/// "<REN 4>" for the signals. A serial line and a socket have no END, in either direction.
class Instrument final : public adapter::Device {
public:
    Instrument(std::string resource, adapter::Bus bus, std::string resourceClass = "INSTR");
    ~Instrument() override;

    const std::string& Resource() const { return resource_; }

    /// Answers this message with exactly these bytes from now on. A new message drops what was not read.
    void Answer(std::string message, std::string reply);
    /// Has the bytes ready without being asked.
    void Say(std::string reply);
    /// The next operation fails, after `spared` that do not.
    void FailNext(adapter::Error::Cause cause, int spared = 0);
    /// What has happened since the last call.
    std::string TakeEvents();
    /// Waits until somebody waits for an answer, five seconds at most.
    bool WaitForReader();
    /// How many sessions hold it.
    long Sessions() const;

    adapter::Setup setup;
    size_t takesAtMost = SIZE_MAX;  ///< of the bytes of one write
    size_t givesAtMost = SIZE_MAX;  ///< to one read
    size_t mostAskedFor = 0;        ///< by one read
    uint8_t statusByte = 0;

private:
    adapter::Bus OnBus() const override { return bus_; }
    std::string ResourceClass() const override { return resourceClass_; }
    adapter::Setup GetSetup() const override { return setup; }
    size_t Write(std::string_view bytes, bool end, int timeout) override;
    adapter::Piece Read(size_t count, std::optional<char> last, int timeout) override;
    void Clear() override;
    uint8_t SerialPoll() override;
    void RemoteEnable(int mode) override;
    void Peek(int space, int offset, size_t width, std::span<std::byte> buffer) override;
    void Poke(int space, int offset, size_t width, std::span<const std::byte> buffer) override;

    bool HasEnd() const { return bus_ != adapter::Bus::Serial && resourceClass_ != "SOCKET"; }
    /// Notes the event, takes the lock, and fails when that was asked for.
    std::unique_lock<std::mutex> Begin(const std::string& event);

    const std::string resource_;
    const adapter::Bus bus_;
    const std::string resourceClass_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, std::string> answers_;
    std::map<std::pair<int, int>, std::byte> registers_;
    std::string events_, input_, said_;
    std::string_view output_;  ///< what is not read of that yet
    std::optional<adapter::Error::Cause> failure_;
    int spared_ = 0;
    bool readerWaits_ = false;
};
