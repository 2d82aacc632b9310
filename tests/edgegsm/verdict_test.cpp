// No measurement passes its limit test unless the analyzer says so.
#include "tests/edgegsm/personality.h"

namespace {

constexpr HRESULT kUnexpectedResponse = HResult(0x80047059);

struct Verdict {
    const char* reply;
    HRESULT result;
    // Compared after an error too, because the getter writes it even when it refuses the reply.
    VARIANT_BOOL failed;
};

template <class Measurement>
void ExpectOf(Bench& bench, const Verdict& expected) {
    bench.analyzer.Answer("CALC:CLIM:FAIL?", expected.reply);
    // Starts at 7, which is neither kOn nor kOff, so a getter that leaves it unwritten fails the
    // comparison.
    VARIANT_BOOL failed = 7;
    EXPECT_EQ(Select<Measurement>(bench)->get_LimitFail(&failed), expected.result);
    EXPECT_EQ(failed, expected.failed);
}

template <class... Measurements>
void Expect(std::initializer_list<Verdict> verdicts) {
    Bench bench(kHvk);
    for (const Verdict& verdict : verdicts) {
        SCOPED_TRACE(verdict.reply);
        (ExpectOf<Measurements>(bench, verdict), ...);
    }
}

// The reply is read as a number, so 0.1E+01 is one. Anything but zero or one, even 0.5, returns an
// error and still reports the limit as failed.
TEST(Verdict, IsTheNumberZeroOrOne) {
    Expect<IMervonEdgeGSMEdgeEVM, IMervonEdgeGSMEdgeOutputRFSpectrum, IMervonEdgeGSMEdgePowerVsTime,
           IMervonEdgeGSMEdgeTransmitBandSpurious, IMervonEdgeGSMPhaseFrequencyError,
           IMervonEdgeGSMPowerVsTime, IMervonEdgeGSMTransmitPower>({
        {"0", S_OK, kOff},
        {"1", S_OK, kOn},
        {" +0.0E+00\r", S_OK, kOff},
        {"0.1E+01", S_OK, kOn},
        {"", kUnexpectedResponse, kOn},
        {"garbage", kUnexpectedResponse, kOn},
        {"-113,\"Undefined header\"", kUnexpectedResponse, kOn},
        {"+0,\"No error\"", kUnexpectedResponse, kOn},
        {"2", kUnexpectedResponse, kOn},
        {"0.5", kUnexpectedResponse, kOn},
        {"9.91E+37", kUnexpectedResponse, kOn},
    });
}

// Here the text itself counts: +0 is refused although it equals zero, and a refused reply gives
// kOff instead of kOn, so the HRESULT has to be looked at.
TEST(Verdict, IsABareDigitForSomeMeasurements) {
    Expect<IMervonEdgeGSMOutputRFSpectrum, IMervonEdgeGSMTransmitBandSpurious>({
        {"0", S_OK, kOff},
        {"1", S_OK, kOn},
        {"+0", kUnexpectedResponse, kOff},
        {"2", kUnexpectedResponse, kOff},
    });
}

}  // namespace
