// The traces of the measurements: what they ask for, which of them refuse, and how long they wait.
#include "mervon/wcdma.h"
#include "tests/bench.h"

namespace {

using namespace std::chrono_literals;
using Reals = std::vector<double>;

// The same code that wcdma/wcdma.cpp registers with the text "Method %1 not supported for this
// trace."
constexpr HRESULT kNotForThisTrace = HResult(0x80044001);
// What a waiting Read returns once another thread calls Abort on the collection.
constexpr HRESULT kAborted = HResult(0x80044214);
// What a Read returns when the reply comes later than the time the client allowed.
constexpr HRESULT kTimeout = HResult(0x80044215);

/// Find(bench, &IMervonWCDMAACPTraces::get_Item, "Results")
template <class Traces, class Trace>
ComPtr<Trace> Find(Bench& bench, HRESULT (Traces::*getItem)(BSTR, Trace**), std::string_view name) {
    // The temporary Bstr lives until the end of the full expression, so the name stays valid for
    // as long as get_Item runs.
    return Get(bench.Select<Traces>("WCDMA"), getItem, Bstr(name).Get());
}

/// Reads a trace from an analyzer that answers this message and no other.
template <class Trace, class... Parameters, class... Arguments>
void ExpectAsked(const std::string& message, Bench& bench, const ComPtr<Trace>& trace,
                 HRESULT (Trace::*method)(Parameters...), Arguments... arguments) {
    // A negative, a zero and a fraction, all exact in binary, so the values that come back can be
    // compared without a tolerance.
    const Reals reals{-1.5, 0, 2.25};
    // The answer has to be in place before the call below, which sends the query and waits for it.
    bench.analyzer.Answer(message, RealBlock(reals));
    EXPECT_EQ(Take<double>(Get(trace, method, arguments...)), reals);
    // Sent yields what went out since it was last called, so an extra message before or after the
    // expected one fails here too.
    EXPECT_EQ(bench.Sent(S_OK), message);
}

// Fetch takes nothing from the client but the place for its result, so a trace is described by its
// collection, its name and its message. The format prefix is added here and the callers leave it
// out.
template <class Traces, class Trace>
void ExpectFetched(const std::string& message, Bench& bench, HRESULT (Traces::*getItem)(BSTR, Trace**),
                   std::string_view name) {
    ExpectAsked("FORM REAL,64;" + message, bench, Find(bench, getItem, name), &Trace::Fetch);
}

// The number in the message need not be the place in the collection. FailRelativeLimits is the
// ninth of the ACP traces but asks for ACP8, while FailLower is the seventh of its collection and
// asks for PVT7. On kHvk the spectrum collection holds seven traces, yet AverageSpectrum, which is
// not the last, asks for SPEC7. A table of traces therefore has to give the number of each.
TEST(WcdmaTraces, FetchByTheirNumbers) {
    {
        Bench bench(kHvk);
        ExpectFetched(":FETC:ACP8?", bench, &IMervonWCDMAACPTraces::get_Item, "FailRelativeLimits");
        ExpectFetched(":FETC:CHP2?", bench, &IMervonWCDMAChannelPowerTraces::get_Item, "Spectrum");
        ExpectFetched(":FETC:CDP0?", bench, &IMervonWCDMACodeDomainPowerTraces::get_Item, "RawIQ");
        ExpectFetched(":FETC:EVMQ5?", bench, &IMervonWCDMAEVMQPSKTraces::get_Item, "IQCorrected");
        ExpectFetched(":FETC:IM2?", bench, &IMervonWCDMAIntermodTraces::get_Item, "Spectrum");
        ExpectFetched(":FETC:RHO14?", bench, &IMervonWCDMAModulationAccuracyTraces::get_Item,
                      "AverageReults");
        ExpectFetched(":FETC:MCP2?", bench, &IMervonWCDMAMultiCarrierPowerTraces::get_Item, "Fail");
        ExpectFetched(":FETC:PST4?", bench, &IMervonWCDMAPowerStatisticsTraces::get_Item, "Reference");
        ExpectFetched(":FETC:SEM12?", bench, &IMervonWCDMASEMaskTraces::get_Item, "BandPower");
        ExpectFetched(":FETC:SPEC7?", bench, &IMervonWCDMASpectrumTraces::get_Item, "AverageSpectrum");
        // This message has no leading colon, unlike its neighbours. The comparison is exact, so
        // the difference is part of what the test fixes.
        ExpectFetched("FETC:PCON1?", bench, &IMervonWCDMAPowerControlTraces::get_Item, "Results");
        ExpectFetched(":FETC:PVT7?", bench, &IMervonWCDMAPowerVsTimeTraces::get_Item, "FailLower");
        ExpectFetched(":FETC:OBW1?", bench, &IMervonWCDMAOccupiedBandwidthTraces::get_Item, "Results");
    }
    {
        // The spurious measurement runs on this model, whereas kHvk refuses to initiate it, as
        // CollectionsOfOtherFamiliesAreClosed shows.
        Bench bench(kTrb);
        ExpectFetched(":FETC:SPUR1?", bench, &IMervonWCDMASpuriousTraces::get_Item, "Results");
        ExpectFetched(":FETC:SPUR22?", bench, &IMervonWCDMASpuriousTraces::get_Item, "NumberOfSpurFound");
        ExpectFetched(":FETC:SPUR42?", bench, &IMervonWCDMASpuriousTraces::get_Item, "Spectrum20Detector2");
        ExpectFetched(":FETC:MON1?", bench, &IMervonWCDMAMonitorTraces::get_Item, "Trace1");
    }
    {
        Bench bench(kZcu);
        ExpectFetched(":FETC:WAV4?", bench, &IMervonWCDMAWaveformTraces::get_Item, "Phase");
        // This model fetches the linear spectrum. On kHvk the same call is refused with
        // kNotForThisTrace, so what a trace can do depends on the model as well as on its place.
        ExpectFetched(":FETC:SPEC11?", bench, &IMervonWCDMASpectrumTraces::get_Item, "LinearSpectrum");
    }
}

TEST(WcdmaTraces, HaveTheAnalyzerMeasureAndReduce) {
    Bench bench(kHvk);
    using Acp = IMervonWCDMAACPTrace;
    const auto power = Find(bench, &IMervonWCDMAACPTraces::get_Item, "TotalPower");
    // The 2000 is the time the client allows. It governs the wait and does not appear in the
    // message.
    ExpectAsked("FORM REAL,64;:READ:ACP2?", bench, power, &Acp::Read, 2000);
    // The two signal values follow the query, written without needless decimals: -10. becomes
    // "-10".
    ExpectAsked("FORM REAL,64;:READ:ACP2? 2.5, -10", bench, power, &Acp::ReadSignal, 2000, 2.5, -10.);
    ExpectAsked("FORM REAL,64;:CALC:DATA2:PEAK? -50, 3, AMPL", bench, power, &Acp::Peaks, -50., 3.,
                MervonWCDMATraceSortAmplitude);
    ExpectAsked("FORM REAL,64;:CALC:DATA2:COMP? MEAN, 0, 0.001, 0.002, 10", bench, power, &Acp::Compress,
                MervonWCDMATraceCompressMean, 0., 0.001, 0.002, 10);

    const auto spectrum = Find(bench, &IMervonWCDMASpectrumTraces::get_Item, "Spectrum");
    // This ReadSignal takes a further value, here 1e6, that is not sent. The separator is a bare
    // comma, where the ACP trace puts a space after it.
    ExpectAsked("FORM REAL,64;:READ:SPEC4? 2.5,-10", bench, spectrum, &IMervonWCDMASpectrumTrace::ReadSignal,
                2000, 2.5, -10., 1e6);
    // FailUpper reduces its data under the number it is read by: DATA6 here, PVT6 in
    // AbortEndsTheWaitOfAnotherThread.
    const auto fail = Find(bench, &IMervonWCDMAPowerVsTimeTraces::get_Item, "FailUpper");
    ExpectAsked("FORM REAL,64;:CALC:DATA6:PEAK? -50, 3, FREQ", bench, fail,
                &IMervonWCDMAPowerVsTimeTrace::Peaks, -50., 3., MervonWCDMATraceSortFrequency);
    // The analyzer judges what it does not know.
    ExpectAsked("FORM REAL,64;:CALC:DATA6:PEAK? -50, 3, ", bench, fail, &IMervonWCDMAPowerVsTimeTrace::Peaks,
                -50., 3., MervonWCDMATraceSortEnum{3});

    Bench trb(kTrb);
    ExpectAsked("FORM REAL,64;:CALC:DATA2:PEAK? 0, 0, TIME", trb,
                Find(trb, &IMervonWCDMASpuriousTraces::get_Item, "Spectrum2Detector1"),
                &IMervonWCDMASpuriousTrace::Peaks, 0., 0., MervonWCDMATraceSortTime);
    // Trace3 can search for peaks, while Trace2 of the same collection is refused in the next
    // test.
    ExpectAsked("FORM REAL,64;:CALC:DATA3:PEAK? 0, 0, TIME", trb,
                Find(trb, &IMervonWCDMAMonitorTraces::get_Item, "Trace3"), &IMervonWCDMAMonitorTrace::Peaks,
                0., 0., MervonWCDMATraceSortTime);
}

TEST(WcdmaTraces, RefuseByPlaceWhileSimulatingToo) {
    // A refusal has to come before simulation supplies a result, otherwise a client would learn
    // only on a real instrument that the call does not exist.
    for (const Mode mode : {kLive, kSimulated}) {
        Bench hvk(kHvk, mode), trb(kTrb, mode);
        SAFEARRAY* none = nullptr;
        // RawIQ refuses Fetch, Read and Peaks but not ReadSignal, which SimulatedHoldThreeZeros
        // calls on the same trace.
        const auto rawIQ = Find(hvk, &IMervonWCDMAACPTraces::get_Item, "RawIQ");
        const auto results = Find(hvk, &IMervonWCDMAACPTraces::get_Item, "Results");
        const auto phase = Find(hvk, &IMervonWCDMAWaveformTraces::get_Item, "Phase");
        const auto linear = Find(hvk, &IMervonWCDMASpectrumTraces::get_Item, "LinearSpectrum");
        const auto trace2 = Find(trb, &IMervonWCDMAMonitorTraces::get_Item, "Trace2");
        const auto spurious = Find(trb, &IMervonWCDMASpuriousTraces::get_Item, "Spectrum1Detector1");
        // The elements of a braced list are evaluated from left to right, so the calls run in the
        // order written and each result keeps its index for the report below.
        const HRESULT refused[] = {
            rawIQ->Fetch(&none),
            rawIQ->Read(0, &none),
            rawIQ->Peaks(0, 0, MervonWCDMATraceSortTime, &none),
            results->Compress(MervonWCDMATraceCompressRMS, 0, 0, 0, 0, &none),
            phase->ReadSignal(0, 0, 0, &none),
            linear->Fetch(&none),
            trace2->Peaks(0, 0, MervonWCDMATraceSortTime, &none),
            trace2->Compress(MervonWCDMATraceCompressRMS, 0, 0, 0, 0, &none),
            spurious->Compress(MervonWCDMATraceCompressRMS, 0, 0, 0, 0, &none),
        };
        // hr has to be a reference: its address minus the start of the array is the index of the
        // call. A failure that prints 5 means linear->Fetch.
        for (const HRESULT& hr : refused) EXPECT_EQ(hr, kNotForThisTrace) << &hr - refused;
        // This is the first look at what hvk sent, and it holds nothing but the error text. So
        // none of the calls refused above reached the instrument either.
        EXPECT_EQ(hvk.Sent(linear->Read(0, &none)), "MervonWCDMA: Method Read not supported for this trace.");
        // The three refused calls on trb sent nothing.
        EXPECT_EQ(trb.Sent(S_OK), "");
    }
}

TEST(WcdmaTraces, SimulatedHoldThreeZeros) {
    Bench bench(kHvk, kSimulated);
    const auto rawIQ = Find(bench, &IMervonWCDMAACPTraces::get_Item, "RawIQ");
    // Reals(3) in parentheses is three zeros. Reals{3} would be a single element of value 3.
    EXPECT_EQ(Take<double>(Get(rawIQ, &IMervonWCDMAACPTrace::ReadSignal, 0, 0., 0.)), Reals(3));
    const auto pilots = Find(bench, &IMervonWCDMAModulationAccuracyTraces::get_Item, "SlotCPICHPower");
    EXPECT_EQ(Take<double>(Get(pilots, &IMervonWCDMAModulationAccuracyTrace::Fetch)), Reals(3));
    // Simulated reads give their zeros without sending a message.
    EXPECT_EQ(bench.Sent(S_OK), "");
}

// Both traces get the same late answer and the same short time, so the outcome differs only by the
// measurement they belong to.
TEST(WcdmaTraces, OnlyQpskEvmIgnoresTheClientsTime) {
    Bench bench(kHvk);
    // The delay of 100 ms is well above the 20 that both reads allow, so a read that honours the
    // client's time cannot succeed.
    const Reply answer = Late(100ms, RealBlock({1}));
    bench.analyzer.Answer("READ:EVMQ2?", answer);
    bench.analyzer.Answer("READ:CDP5?", answer);
    const auto qpsk = Find(bench, &IMervonWCDMAEVMQPSKTraces::get_Item, "EVM");
    const auto codes = Find(bench, &IMervonWCDMACodeDomainPowerTraces::get_Item, "EVM");
    // The value arrives although the 20 has long passed, so this read waits by some other limit.
    EXPECT_EQ(Take<double>(Get(qpsk, &IMervonWCDMAEVMQPSKTrace::Read, 20)), Reals{1});
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(codes->Read(20, &none), kTimeout);
    // A read that times out hands no array to the client, who then has nothing to free.
    EXPECT_EQ(none, nullptr);
}

TEST(WcdmaTraces, MonitorTracesHaveTheirOwnSettings) {
    using Trace = IMervonWCDMAMonitorTrace;
    {
        Bench bench(kTrb);
        const auto second = Find(bench, &IMervonWCDMAMonitorTraces::get_Item, "Trace2");
        // Any nonzero truth value is sent as 1, here a 5. The 2 after TRAC is the number of the
        // trace.
        EXPECT_EQ(bench.Sent(second->put_Display(5)), "TRAC2:MON:DISP:STAT 1");
        EXPECT_EQ(bench.Sent(second->put_Type(MervonWCDMATraceTypeMinHold)), "TRAC2:MON:TYPE MINH");
        // A type without a keyword is not refused here. The message goes out with nothing after
        // the blank, and the instrument has to judge it.
        EXPECT_EQ(bench.Sent(second->put_Type(MervonWCDMATraceTypeEnum{7})), "TRAC2:MON:TYPE ");
        EXPECT_EQ(bench.Sent(second->put_Update(VARIANT_FALSE)), "TRAC2:MON:UPD:STAT 0");
        bench.analyzer.Answer("TRAC2:MON:TYPE?", "AVER");
        EXPECT_EQ(Get(second, &Trace::get_Type), MervonWCDMATraceTypeAverage);
        bench.analyzer.Answer("TRAC2:MON:UPD:STAT?", "ON");
        // Starts as true, so that the false checked below must come from the failed call.
        VARIANT_BOOL updated = VARIANT_TRUE;
        // The type query is listed as well, because Get above did not take it from the record. The
        // reply "ON" does not count as a truth value and gives the error.
        EXPECT_EQ(bench.Sent(second->get_Update(&updated)),
                  "TRAC2:MON:TYPE?\nTRAC2:MON:UPD:STAT?\n"
                  "MervonWCDMA: Unexpected response from instrument.");
        EXPECT_EQ(updated, VARIANT_FALSE);
    }
    {
        Bench bench(kTrb, kSimulated);
        // While simulating, a setting is kept for each trace by itself: switching on the display
        // of Trace1 leaves that of Trace2 off.
        const auto first = Find(bench, &IMervonWCDMAMonitorTraces::get_Item, "Trace1");
        EXPECT_EQ(first->put_Display(VARIANT_TRUE), S_OK);
        EXPECT_TRUE(Get(first, &Trace::get_Display));
        EXPECT_FALSE(Get(Find(bench, &IMervonWCDMAMonitorTraces::get_Item, "Trace2"), &Trace::get_Display));
    }
}

// ---- The collections

TEST(WcdmaTraces, StartAndStopTheMeasurement) {
    Bench bench(kHvk);
    // With the status query on, some calls are followed by "*ESR?" and others are not. Initiate of
    // the ACP traces goes without it and that of the power statistics has it, while InitiateSignal
    // of the power statistics again goes without. The expectations below fix this call by call.
    EXPECT_EQ(bench.Host<IIviDriverOperation>()->put_QueryInstrumentStatus(VARIANT_TRUE), S_OK);
    const auto acp = bench.Select<IMervonWCDMAACPTraces>("WCDMA");
    EXPECT_EQ(bench.Sent(acp->Initiate()), "INIT:ACP");
    // A third of 1e9 is written with 15 significant digits: nine before the point and six after
    // it.
    EXPECT_EQ(bench.Sent(acp->InitiateSignal(1e9 / 3, -20.25)), "INIT:ACP 333333333.333333, -20.25");
    EXPECT_EQ(bench.Sent(acp->Abort()), "ABOR\n*ESR?");
    const auto statistics = bench.Select<IMervonWCDMAPowerStatisticsTraces>("WCDMA");
    EXPECT_EQ(bench.Sent(statistics->Initiate()), "INIT:PST\n*ESR?");
    EXPECT_EQ(bench.Sent(statistics->InitiateSignal(2.5, -10)), "INIT:PST 2.5, -10");
    EXPECT_EQ(bench.Sent(bench.Select<IMervonWCDMAPowerVsTimeTraces>("WCDMA")->InitiateSignal(0, 0)),
              "INIT:PVT 0, 0\n*ESR?");
    // The third value stays out of the message, as it does for ReadSignal of the spectrum traces.
    EXPECT_EQ(bench.Sent(bench.Select<IMervonWCDMASpectrumTraces>("WCDMA")->InitiateSignal(1, 2, 3)),
              "INIT:SPEC 1, 2");

    Bench trb(kTrb);
    const auto monitor = trb.Select<IMervonWCDMAMonitorTraces>("WCDMA");
    EXPECT_EQ(trb.Sent(monitor->Clear(MervonWCDMATraceNameTRACE3)), "TRAC:MON:CLE");
    EXPECT_EQ(trb.Sent(monitor->ClearAll()), "TRAC:MON:CLE:ALL");
}

/// Another thread waits for a trace that the analyzer never answers.
template <class Traces, class Trace>
void ExpectAbortEndsRead(std::string_view model, HRESULT (Traces::*getItem)(BSTR, Trace**),
                         std::string_view name, const std::string& message) {
    Bench bench(model);
    // Abort is called on this object, while Find selects the collection anew for the trace. The
    // abort has to reach the wait across the two.
    const auto traces = bench.Select<Traces>("WCDMA");
    const auto trace = Find(bench, getItem, name);
    // The reader writes this and the test looks at it only after join, so the two threads need no
    // lock for it.
    HRESULT read = S_OK;
    std::thread reader([&] {
        SAFEARRAY* none = nullptr;
        // The 60000 is far longer than the test should take, so the read ends through Abort and
        // not through its own time.
        read = trace->Read(60000, &none);
    });
    // Abort must not come before the query is out, or there would be no wait to end. EXPECT is
    // used rather than ASSERT because leaving the function early would destroy a thread that is
    // still joinable, which terminates the program.
    EXPECT_TRUE(bench.analyzer.WaitFor(message));
    EXPECT_EQ(bench.Sent(traces->Abort()), message + "\nABOR");
    // The thread holds references to the locals of this function, so it has to end before they go.
    reader.join();
    EXPECT_EQ(read, kAborted);
}

TEST(WcdmaTraces, AbortEndsTheWaitOfAnotherThread) {
    // Read puts a colon before READ:PCON1, although Fetch of the same trace sends FETC:PCON1
    // without one.
    ExpectAbortEndsRead(kTrb, &IMervonWCDMAPowerControlTraces::get_Item, "Results",
                        "FORM REAL,64;:READ:PCON1?");
    ExpectAbortEndsRead(kHvk, &IMervonWCDMAPowerVsTimeTraces::get_Item, "FailUpper",
                        "FORM REAL,64;:READ:PVT6?");
    ExpectAbortEndsRead(kTrb, &IMervonWCDMASpuriousTraces::get_Item, "Results", "FORM REAL,64;:READ:SPUR1?");
    ExpectAbortEndsRead(kTrb, &IMervonWCDMAMonitorTraces::get_Item, "Trace1", "FORM REAL,64;:READ:MON1?");
}

TEST(WcdmaTraces, CollectionsOfOtherFamiliesAreClosed) {
    Bench hvk(kHvk), trb(kTrb, kSimulated);
    const auto spurious = hvk.Select<IMervonWCDMASpuriousTraces>("WCDMA");
    // Abort works even on a collection whose measurement this model does not support.
    EXPECT_EQ(hvk.Sent(spurious->Abort()), "ABOR");
    EXPECT_EQ(hvk.Sent(spurious->Initiate()),
              "MervonWCDMA: Instrument model does not support this feature: Initiate.");
    // The refusal holds while simulating too, since trb was created with kSimulated.
    EXPECT_EQ(trb.Sent(trb.Select<IMervonWCDMAACPTraces>("WCDMA")->InitiateSignal(0, 0)),
              "MervonWCDMA: Instrument model does not support this feature: InitiateSignal.");
    // Starts at 1, so that the 0 checked below shows that the refused call cleared it.
    int32_t count = 1;
    EXPECT_EQ(trb.Sent(trb.Select<IMervonWCDMAIntermodTraces>("WCDMA")->get_Count(&count)),
              "MervonWCDMA: Instrument model does not support this feature: get_Count.");
    EXPECT_EQ(count, 0);
}

/// How many traces there are, and the name of the last.
template <class Traces>
std::pair<int32_t, std::string> Last(Bench& bench) {
    const auto traces = bench.Select<Traces>("WCDMA");
    const int32_t count = Get(traces, &Traces::get_Count);
    // Names are counted from 1, so the count itself is the index of the last one.
    return {count, Get(traces, &Traces::get_Name, count)};
}

TEST(WcdmaTraces, AreListed) {
    using Expected = std::pair<int32_t, std::string>;
    Bench hvk(kHvk), trb(kTrb);
    EXPECT_EQ(Last<IMervonWCDMAACPTraces>(hvk), Expected(9, "FailRelativeLimits"));
    EXPECT_EQ(Last<IMervonWCDMAChannelPowerTraces>(hvk), Expected(3, "Spectrum"));
    EXPECT_EQ(Last<IMervonWCDMACodeDomainPowerTraces>(hvk), Expected(15, "Modulation"));
    EXPECT_EQ(Last<IMervonWCDMAEVMQPSKTraces>(hvk), Expected(6, "IQCorrected"));
    EXPECT_EQ(Last<IMervonWCDMAIntermodTraces>(hvk), Expected(3, "Spectrum"));
    EXPECT_EQ(Last<IMervonWCDMAModulationAccuracyTraces>(hvk), Expected(16, "PeakResults"));
    EXPECT_EQ(Last<IMervonWCDMAMultiCarrierPowerTraces>(hvk), Expected(3, "Fail"));
    EXPECT_EQ(Last<IMervonWCDMAPowerStatisticsTraces>(hvk), Expected(5, "Reference"));
    EXPECT_EQ(Last<IMervonWCDMASEMaskTraces>(hvk), Expected(13, "BandPower"));
    EXPECT_EQ(Last<IMervonWCDMASpectrumTraces>(hvk), Expected(7, "AverageLinearSpectrum"));
    EXPECT_EQ(Last<IMervonWCDMAWaveformTraces>(hvk), Expected(6, "IQ"));
    EXPECT_EQ(Last<IMervonWCDMAPowerControlTraces>(hvk), Expected(16, "FrequencyError"));
    EXPECT_EQ(Last<IMervonWCDMAPowerVsTimeTraces>(hvk), Expected(7, "FailLower"));
    // Counting and naming work here on kHvk although Initiate is refused there. Support is decided
    // member by member: for the intermodulation traces on kTrb, even get_Count is refused.
    EXPECT_EQ(Last<IMervonWCDMASpuriousTraces>(hvk), Expected(42, "Spectrum20Detector2"));
    EXPECT_EQ(Last<IMervonWCDMAOccupiedBandwidthTraces>(hvk), Expected(3, "Spectrum"));
    EXPECT_EQ(Last<IMervonWCDMAMonitorTraces>(trb), Expected(3, "Trace3"));
}

}  // namespace
