// The traces of the measurements: what they ask for, and whom they wait for.
#include <thread>

#include "mervon/edgegsm.h"
#include "tests/bench.h"

namespace {

using namespace std::chrono_literals;
using Reals = std::vector<double>;
using EvmTrace = IMervonEdgeGSMEdgeEVMTrace;
using EvmTraces = IMervonEdgeGSMEdgeEVMTraces;

// Names the collection type as the template argument and falls back to the EVM traces, so tests of
// other measurements spell theirs out.
template <class Traces = EvmTraces>
auto FindTrace(Bench& bench, std::string_view name) {
    // The temporary Bstr lives until the whole expression ends, so the pointer handed to get_Item
    // stays valid for the length of the call.
    return Get(bench.Select<Traces>("EdgeGSM"), &Traces::get_Item, Bstr(name).Get());
}

/// Fetches a trace from an analyzer that answers this query alone.
template <class Traces>
void ExpectFetched(Bench& bench, std::string_view name, const char* query) {
    // The answer is tied to the full query text, number included. A trace that asked under another
    // number would not get this block, so the value 0.5 coming back proves the query.
    bench.analyzer.Answer(query, RealBlock({0.5}));
    const auto trace = FindTrace<Traces>(bench, name);
    SAFEARRAY* data = nullptr;
    // The query and the error text are added because a dozen calls share this helper, and the line
    // of the failure alone would not tell which trace broke.
    EXPECT_EQ(trace->Fetch(&data), S_OK) << query << ": " << TakeErrorText();
    EXPECT_EQ(Take<double>(data), Reals{0.5});
}

// One trace goes through its five ways of getting data. Its number 20 shows up in each query, as
// EEVM20 when reading or fetching and as DATA20 when the analyzer is asked to calculate.
TEST(Traces, AskByTheirNumbers) {
    Bench bench(kHvk);
    const auto trace = FindTrace(bench, "PayLoadSubA");
    // All three values have an exact binary form, so they survive the trip through a 64-bit block
    // and can be compared with plain equality.
    const Reals reals{-1.5, 0, 2.25};
    // The five queries share one reply, so the returned values cannot tell them apart. The
    // comparison of the received messages at the end does that.
    for (const char* query : {"READ:EEVM20? 900, -10", "READ:EEVM20?", "FETC:EEVM20?",
                              "CALC:DATA20:PEAK? -30, 0.5, FREQ", "CALC:DATA20:COMP? DME, 0.000577, 0, 2, 8"})
        bench.analyzer.Answer(query, RealBlock(reals));

    // The first argument, 2000, is the time to wait and stays out of the message. Only 900 and -10
    // are sent, in that order.
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::ReadSignal, 2000, 900., -10.)), reals);
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Read, 2000)), reals);
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Fetch)), reals);
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Peaks, -30., 0.5, MervonEdgeGSMTraceSortFrequency)), reals);
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Compress, MervonEdgeGSMTraceCompressMethodDMean, 0.000577,
                               0., 2., 8)),
              reals);
    // The number format travels in the same message as the query, ahead of it, and is repeated for
    // each request. Answers are registered without this prefix.
    EXPECT_EQ(bench.analyzer.TakeReceived(),
              (Messages{":FORM REAL,64;:READ:EEVM20? 900, -10", ":FORM REAL,64;:READ:EEVM20?",
                        ":FORM REAL,64;:FETC:EEVM20?", ":FORM REAL,64;:CALC:DATA20:PEAK? -30, 0.5, FREQ",
                        ":FORM REAL,64;:CALC:DATA20:COMP? DME, 0.000577, 0, 2, 8"}));
}

// The order of the checks matters here: whether the trace supports the method is decided before
// its arguments are looked at.
TEST(Traces, RefuseWhatTheyHaveNoDataFor) {
    Bench bench(kHvk);
    const auto rawIQ = FindTrace(bench, "RawIQ"), results = FindTrace(bench, "Results"),
               error = FindTrace(bench, "EVMError");
    // Takes the sort as a bare number so that values outside the enum can be tried. Since Sent
    // also lists what reached the analyzer, a result holding nothing but the refusal shows that no
    // query went out.
    const auto peaks = [&](const ComPtr<EvmTrace>& trace, int32_t sort) {
        SAFEARRAY* none = nullptr;
        return bench.Sent(trace->Peaks(0, 0, MervonEdgeGSMTraceSortEnum{sort}, &none));
    };
    EXPECT_EQ(peaks(rawIQ, 0), "MervonEdgeGSM: Method Peaks not supported for this trace.");
    EXPECT_EQ(peaks(results, 3), "MervonEdgeGSM: Method Peaks not supported for this trace.");
    // The same 3 that went unnoticed for Results is named as the culprit here, because this trace
    // does have peaks and the check gets as far as the sort.
    EXPECT_EQ(peaks(error, 3), "MervonEdgeGSM: Invalid value (3) for method Peaks, parameter Sort.");

    SAFEARRAY* none = nullptr;
    // Mean and the bare number 77 must be refused alike: the method argument plays no part once
    // the trace itself is ruled out.
    for (const auto method :
         {MervonEdgeGSMTraceCompressMethodMean, MervonEdgeGSMTraceCompressMethodEnum{77}}) {
        EXPECT_EQ(results->Compress(method, 0, 0, 0, 0, &none), E_MERVONEDGEGSM_TRACE_METHOD_NOT_SUPPORTED);
        // The result code was compared above, so a plain E_FAIL stands in for it. The text still
        // is that of Compress, which means it comes from the error the call left behind; another
        // failing call in between would spoil it.
        EXPECT_EQ(bench.Sent(E_FAIL), "MervonEdgeGSM: Method Compress not supported for this trace.");
    }
}

// Pairs one trace of each measurement with the query it must send. The names are lookup keys and
// have to match the collections letter by letter, odd spellings included.
TEST(Traces, OfEachMeasurement) {
    Bench bench(kTrb);
    ExpectFetched<EvmTraces>(bench, "TSCVAMOS", "FETC:EEVM24?");
    ExpectFetched<IMervonEdgeGSMEdgeOutputRFSpectrumTraces>(bench, "Results3", "FETC:EORFspectr8?");
    ExpectFetched<IMervonEdgeGSMEdgePowerVsTimeTraces>(bench, "SlotLowerMask", "FETC:EPVT14?");
    // The number in a query is not the position in the collection: on this same model the
    // simulated transmit test finds this name at index 9, yet it is fetched as number 8.
    ExpectFetched<IMervonEdgeGSMEdgeTransmitBandSpuriousTraces>(bench, "UpAdjSepctrum", "FETC:ETSP8?");
    ExpectFetched<IMervonEdgeGSMOutputRFSpectrumTraces>(bench, "PowerLevel", "FETC:ORFS7?");
    ExpectFetched<IMervonEdgeGSMPhaseFrequencyErrorTraces>(bench, "SymbolValues", "FETC:PFER6?");
    ExpectFetched<IMervonEdgeGSMPowerVsTimeTraces>(bench, "PowerLevels", "FETC:PVT7?");
    ExpectFetched<IMervonEdgeGSMTransmitBandSpuriousTraces>(bench, "AmplitudeFreqOffset", "FETC:TSP12?");
    ExpectFetched<IMervonEdgeGSMTransmitPowerTraces>(bench, "RFEnvelope", "FETC:TXP2?");
    ExpectFetched<IMervonEdgeGSMWaveformTraces>(bench, "RFEnvelopeDbm", "FETC:WAV2?");
    ExpectFetched<IMervonEdgeGSMMonitorTraces>(bench, "Trace2", "FETC:MON2?");

    // A bench stands for one model throughout its life, so the trace taken from the other model
    // needs a second one.
    Bench other(kHvk);
    ExpectFetched<IMervonEdgeGSMSpectrumTraces>(other, "IQ", "FETC:SPEC3?");
}

TEST(Traces, OfBandSpuriousHavePeaksByFamily) {
    using Traces = IMervonEdgeGSMTransmitBandSpuriousTraces;
    const std::string refused = "MervonEdgeGSM: Method Peaks not supported for this trace.";
    // Builds a new simulated bench for each call, so no answers have to be prepared and no state
    // carries over. An empty result means success, anything else is the refusal.
    const auto peaks = [](std::string_view model, std::string_view name) {
        Bench bench(model, kSimulated);
        SAFEARRAY* data = nullptr;
        const HRESULT hr = FindTrace<Traces>(bench, name)->Peaks(0, 0, MervonEdgeGSMTraceSortTime, &data);
        // Peaks hands the array to the caller. After a refusal the pointer is still null, which
        // SafeArrayDestroy accepts.
        SafeArrayDestroy(data);
        return bench.Sent(hr);
    };
    EXPECT_EQ(peaks(kHvk, "Limit"), "");
    // LowSegLimit is refused on this model and granted on the next line for kTrb, so support hangs
    // on model and name together, not on the name alone.
    EXPECT_EQ(peaks(kHvk, "LowSegLimit"), refused);
    EXPECT_EQ(peaks(kTrb, "LowSegLimit"), "");
    EXPECT_EQ(peaks(kTrb, "RawIQ"), refused);
}

TEST(Traces, OfTheMonitorHaveSettingsOfTheirOwn) {
    using Trace = IMervonEdgeGSMMonitorTrace;
    {
        Bench bench(kTrb);
        // The digit in the name picks the trace in each command that follows: Trace3 becomes
        // TRAC3.
        const auto trace = FindTrace<IMervonEdgeGSMMonitorTraces>(bench, "Trace3");
        EXPECT_EQ(bench.Sent(trace->put_Display(VARIANT_TRUE)), "TRAC3:MON:DISP:STAT 1");
        EXPECT_EQ(bench.Sent(trace->put_Update(VARIANT_FALSE)), "TRAC3:MON:UPD:STAT 0");
        EXPECT_EQ(bench.Sent(trace->put_Type(MervonEdgeGSMTraceTypeMaxHold)), "TRAC3:MON:TYPE MAXH");
        // The keyword sent back is translated to the enum, the reverse of what put_Type did with
        // MAXH.
        bench.analyzer.Answer("TRAC3:MON:TYPE?", "AVER");
        EXPECT_EQ(Get(trace, &Trace::get_Type), MervonEdgeGSMTraceTypeAverage);
    }
    {
        Bench bench(kTrb, kSimulated);
        const auto one = FindTrace<IMervonEdgeGSMMonitorTraces>(bench, "Trace1");
        EXPECT_EQ(one->put_Type(MervonEdgeGSMTraceTypeMinHold), S_OK);
        EXPECT_EQ(Get(one, &Trace::get_Type), MervonEdgeGSMTraceTypeMinHold);
        // Trace2 still reports Write after Trace1 was set to MinHold, so simulated settings are
        // held per trace and not once for the measurement.
        EXPECT_EQ(Get(FindTrace<IMervonEdgeGSMMonitorTraces>(bench, "Trace2"), &Trace::get_Type),
                  MervonEdgeGSMTraceTypeWrite);
    }
}

TEST(Traces, ReadWaitsAsLongAsTheClientSays) {
    // One reply, 100 ms late, serves both models, so the different outcomes can come only from how
    // each treats the limit of 20 given to Read.
    const Reply answer = Late(100ms, RealBlock({1}));
    SAFEARRAY* data = nullptr;
    {
        Bench bench(kHvk);
        bench.analyzer.Answer("READ:EEVM2?", answer);
        // The limit runs out long before the answer arrives, and the wait ends with a code of its
        // own, distinct from the one an abort gives.
        EXPECT_EQ(FindTrace(bench, "EVMError")->Read(20, &data), HResult(0x80044215));
    }
    {
        // These know best how long their measurement takes.
        Bench bench(kTrb);
        bench.analyzer.Answer("READ:EEVM2?", answer);
        // The same 20 does not cut the wait short here: the block that comes after 100 ms is still
        // returned.
        EXPECT_EQ(Take<double>(Get(FindTrace(bench, "EVMError"), &EvmTrace::Read, 20)), Reals{1});
    }
}

// Whether stray text ahead of a block is skipped depends on model, measurement and operation at
// once, so the four expectations below each differ from another in one or two of these.
TEST(Traces, OnlySomeReadsPassOverTextBeforeTheBlock) {
    // The finder and the reader are generic parameters because the traces of different
    // measurements have unrelated interface types.
    const auto passesOver = [](std::string_view model, const char* query, auto find, auto read) {
        Bench bench(model);
        // Puts "1;" in front of an otherwise valid block. A reader that insists on the block
        // coming first cannot get 0.5 out of this.
        bench.analyzer.Answer(query, "1;" + RealBlock({0.5}).text);
        SAFEARRAY* data = nullptr;
        // The result code is dropped on purpose: a call that fails and one that delivers other
        // values both count as not passing over the text.
        read(find(bench), &data);
        return Take<double>(data) == Reals{0.5};
    };
    const auto evm = [](Bench& bench) { return FindTrace(bench, "EVMError"); };
    const auto spectrum = [](Bench& bench) {
        return FindTrace<IMervonEdgeGSMEdgeOutputRFSpectrumTraces>(bench, "Results");
    };
    const auto read = [](const auto& trace, SAFEARRAY** data) { trace->Read(2000, data); };
    const auto fetch = [](const auto& trace, SAFEARRAY** data) { trace->Fetch(data); };
    EXPECT_TRUE(passesOver(kHvk, "READ:EEVM2?", evm, read));
    EXPECT_FALSE(passesOver(kTrb, "READ:EEVM2?", evm, read));
    // Same model, same trace and same text as in the first expectation; only Read has become
    // Fetch, and the tolerance is gone.
    EXPECT_FALSE(passesOver(kHvk, "FETC:EEVM2?", evm, fetch));
    EXPECT_TRUE(passesOver(kTrb, "READ:EORFspectr1?", spectrum, read));
}

TEST(Traces, AbortEndsTheWaitOfAnotherThread) {
    Bench bench(kHvk);
    const auto traces = bench.Select<EvmTraces>("EdgeGSM");
    const auto trace = FindTrace(bench, "EVMError");
    // Written by the reader thread and looked at only after the join, which is what makes the
    // plain variable usable without a lock.
    HRESULT read = S_OK;
    std::thread reader([&] {
        SAFEARRAY* none = nullptr;
        // No answer is registered and the limit is a full minute, so a prompt end of this call can
        // only be the work of Abort.
        read = trace->Read(60000, &none);
    });
    // Makes sure the query is out before aborting. Without this step Abort could run first and the
    // read would then sit out its minute.
    EXPECT_TRUE(bench.analyzer.WaitFor(":FORM REAL,64;:READ:EEVM2?"));
    // Abort has to get through while the other thread is still inside Read, so it must not wait
    // for that call to finish. Waiting for the query did not remove it from the record, hence both
    // messages.
    EXPECT_EQ(bench.Sent(traces->Abort()), ":FORM REAL,64;:READ:EEVM2?\nABOR");
    reader.join();
    EXPECT_EQ(read, HResult(0x80044214));
}

TEST(Traces, KeptAfterCloseHaveNoConnection) {
    Bench bench(kHvk);
    // The collection and the trace are both taken before Close, since the test is about objects a
    // client still holds afterwards.
    const auto traces = bench.Select<EvmTraces>("EdgeGSM");
    const auto trace = FindTrace(bench, "EVMError");
    EXPECT_EQ(bench.host->Close(), S_OK);
    SAFEARRAY* none = nullptr;
    EXPECT_EQ(bench.Sent(trace->Fetch(&none)),
              "MervonEdgeGSM: A connection to the instrument has not been established.");
    ComPtr<EvmTrace> another;
    // The collection answers a closed host differently from the trace: a bare E_UNEXPECTED instead
    // of the message about the connection.
    EXPECT_EQ(traces->get_Item(Bstr("EVMError").Get(), another.Out()), E_UNEXPECTED);
}

TEST(Traces, SimulatedHoldEightZeros) {
    Bench bench(kTrb, kSimulated);
    const auto trace = FindTrace(bench, "Fail2");
    // The parentheses matter: Reals(8) is eight zeros, while Reals{8} would be a single element of
    // value 8.
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Read, 0)), Reals(8));
    // Sort 3, refused as invalid on the live kHvk bench above, is let through here.
    EXPECT_EQ(Take<double>(Get(trace, &EvmTrace::Peaks, 0., 0., MervonEdgeGSMTraceSortEnum{3})), Reals(8));
    SAFEARRAY* none = nullptr;
    // Simulation does not lift the limits of the model. ReadSignal works on kHvk and is refused
    // for kTrb even with no analyzer involved.
    EXPECT_EQ(bench.Sent(trace->ReadSignal(0, 0, 0, &none)),
              "MervonEdgeGSM: Instrument model does not support this feature: ReadSignal.");
    EXPECT_EQ(bench.Sent(FindTrace(bench, "RawIQ")->Peaks(0, 0, MervonEdgeGSMTraceSortTime, &none)),
              "MervonEdgeGSM: Method Peaks not supported for this trace.");
}

TEST(Traces, AreFoundByNameAndNumber) {
    Bench bench(kHvk);
    const auto traces = bench.Select<EvmTraces>("EdgeGSM");
    EXPECT_EQ(Get(traces, &EvmTraces::get_Count), 22);
    // Positions count from 1, so with 22 traces the valid range is 1 to 22, and 23 is the first
    // one refused below.
    EXPECT_EQ(Get(traces, &EvmTraces::get_Name, 1), "RawIQ");
    EXPECT_EQ(Get(traces, &EvmTraces::get_Name, 22), "Fail2");
    // Blanks around the name and its case are ignored. Comparing the raw pointers shows more: both
    // lookups return the very same object, not two equal ones.
    EXPECT_EQ(FindTrace(bench, " phaseerror ").Get(), FindTrace(bench, "PhaseError").Get());

    Bstr name;
    EXPECT_EQ(bench.Sent(traces->get_Name(23, name.Out())),
              "MervonEdgeGSM: Invalid value (23) for method get_Name, parameter Index.");
    ComPtr<EvmTrace> none;
    EXPECT_EQ(bench.Sent(traces->get_Item(Bstr("").Get(), none.Out())),
              "MervonEdgeGSM: Unknown physical repeated capability selector.");
}

}  // namespace
