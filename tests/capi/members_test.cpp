/*
 * Tests the C functions against one COM object that plays the driver, the personalities and their
 * items all at once. Each test has a session attached to that object, calls a C function, and then
 * compares two sides: what the object noted of the arguments, and what the caller's buffers and
 * the returned status hold. The object's result field makes many of its members succeed, warn or
 * fail, so the same calls also show how an HRESULT becomes a status. No instrument takes part.
 */
#include <gtest/gtest.h>

#include "mervon/edgegsm.h"
#include "mervon/error.h"
#include "mervon/host.h"
#include "mervon/object.h"
#include "mervon/pnoise.h"
#include "mervon/wcdma.h"
#include "tests/capi/status.h"

using namespace mervon;

namespace {

using Offsets = IMervonWCDMAMultiCarrierPowerOffsetLists;
using Carriers = IMervonEdgeGSMFrequencyCarrierLists;
using Traces = IMervonEdgeGSMEdgeEVMTraces;
using Trace = IMervonEdgeGSMEdgeEVMTrace;
using Average = IMervonEdgeGSMEdgeEVMAverage;
using Display = IMervonPNoiseSpotFrequencyDisplay;

/// A driver whose members note what they get and answer what the test has set. It is the personalities too.
class Driver final
    : public ComObject<IMervonPersonality, Offsets, Carriers, Traces, Trace, Average, Display> {
public:
    // Returned by the members that finish with End(), after they have filled their outputs. A test
    // can thus see outputs and a failure together.
    HRESULT result = S_OK;
    // Grows over all calls of a test, so a test that wants only the latest entries clears it
    // first.
    std::string log;
    // Keeps the raw values, so that a test can tell VARIANT_TRUE, which is -1, from a plain 1.
    std::vector<VARIANT_BOOL> truths;
    std::vector<double> numbers;

    // Whatever the name, the answer is this same object, with a reference added that the caller
    // must release. The log is the only trace of which personality was asked for.
    HRESULT Select(BSTR name, IUnknown** val) override {
        log += "Select " + Utf8(name) + "\n";
        return QueryInterface(IUnknown::Iid, reinterpret_cast<void**>(val));
    }
    HRESULT GetPersonalityNames(SAFEARRAY**) override { return E_NOTIMPL; }

    // Reads all four values before it overwrites them, and dereferences each pointer
    // unconditionally. The C function must therefore hand over storage of its own where its caller
    // gave a null pointer.
    HRESULT QueryRelativeLimitCarrier(double* a, double* b, double* c, double* d) override {
        numbers = {*a, *b, *c, *d};
        *a = -1, *b = -2, *c = -3, *d = -4;
        return End();
    }
    HRESULT QueryAbsoluteLimit(double*, double*, double*, double*) override { return E_NOTIMPL; }
    // Notes the first and last values only and changes just the last, so a mix-up in the order of
    // the four arguments would show.
    HRESULT QueryTest(MervonWCDMATestEnum* a, MervonWCDMATestEnum*, MervonWCDMATestEnum*,
                      MervonWCDMATestEnum* d) override {
        numbers = {double(*a), double(*d)};
        *d = MervonWCDMATestEnum(3);
        return End();
    }
    HRESULT ConfigureTest(MervonWCDMATestEnum, MervonWCDMATestEnum, MervonWCDMATestEnum,
                          MervonWCDMATestEnum) override {
        return E_NOTIMPL;
    }
    HRESULT ConfigureRelativeLimitCarrier(double, double, double, double) override { return E_NOTIMPL; }
    HRESULT ConfigureAbsoluteLimit(double, double, double, double) override { return E_NOTIMPL; }

    /// The member replaces the list that it gets.
    HRESULT SetPowerPresent(SAFEARRAY** State) override {
        // A null array differs from an empty one here: it is what a negative size in C leads to.
        log += *State ? "" : "no array\n";
        const auto elements = Elements<VARIANT_BOOL>(*State);
        truths.assign(elements.begin(), elements.end());
        // An array passed in and out belongs to the member while it runs, so the old one is
        // destroyed before its pointer is replaced. The copy into truths has to be made before
        // that.
        SafeArrayDestroy(*State);
        return GetPowerPresent(State);
    }
    // Gives a new array of false, true, false, which the caller then owns. In C it arrives as 0,
    // 1, 0.
    HRESULT GetPowerPresent(SAFEARRAY** val) override {
        *val = SafeArrayCreateVector(VT_BOOL, 0, 3);
        Elements<VARIANT_BOOL>(*val)[1] = VARIANT_TRUE;
        return End();
    }
    // Succeeds without touching the pointer, which stands for a member that has no list to give.
    HRESULT GetCouplingEnabled(SAFEARRAY**) override { return S_OK; }
    HRESULT SetCouplingEnabled(SAFEARRAY**) override { return E_NOTIMPL; }
    HRESULT GetInterval(SAFEARRAY**) override { return E_NOTIMPL; }
    HRESULT SetInterval(SAFEARRAY**) override { return E_NOTIMPL; }

    HRESULT InitiateSignal(double, double) override { return E_NOTIMPL; }
    HRESULT Initiate() override { return E_NOTIMPL; }
    HRESULT Abort() override { return E_NOTIMPL; }
    HRESULT get_Count(int32_t* val) override {
        *val = 5;
        return End();
    }
    // Every name finds this same object, now as the item, so the log has to tell which name the
    // selector led to.
    HRESULT get_Item(BSTR Name, Trace** val) override {
        log += "Item " + Utf8(Name) + "\n";
        return QueryInterface(Trace::Iid, reinterpret_cast<void**>(val));
    }
    // Index 1 alone has a name that is not empty. Detach gives the string to the caller, who must
    // free it.
    HRESULT get_Name(int32_t Index, BSTR* val) override {
        *val = Bstr(Index == 1 ? "RawIQ" : "").Detach();
        return End();
    }

    HRESULT ReadSignal(int32_t, double, double, SAFEARRAY**) override { return E_NOTIMPL; }
    HRESULT Read(int32_t, SAFEARRAY**) override { return E_NOTIMPL; }
    HRESULT Peaks(double, double, MervonEdgeGSMTraceSortEnum, SAFEARRAY**) override { return E_NOTIMPL; }
    // Gives five values, more than the tests have room for, so that a cut list and its full count
    // can be told apart.
    HRESULT Fetch(SAFEARRAY** val) override {
        *val = SafeArrayCreateVector(VT_R8, 0, 5);
        std::fill_n(Elements<double>(*val).begin(), 5, 2.5);
        return End();
    }
    HRESULT Compress(MervonEdgeGSMTraceCompressMethodEnum, double, double, double, int32_t,
                     SAFEARRAY**) override {
        return E_NOTIMPL;
    }

    HRESULT put_Count(int32_t) override { return End(); }
    // Answers 1 instead of VARIANT_TRUE, so a caller that compares with -1 would take it for
    // false.
    HRESULT get_Enabled(VARIANT_BOOL* val) override {
        *val = 1;
        return End();
    }
    HRESULT put_Enabled(VARIANT_BOOL val) override {
        truths = {val};
        return End();
    }
    HRESULT get_Mode(MervonEdgeGSMAveragingModeEnum* val) override {
        *val = MervonEdgeGSMAveragingModeRepeat;
        return End();
    }
    HRESULT put_Mode(MervonEdgeGSMAveragingModeEnum) override { return End(); }

    // The text goes in as well as out, so a string that the caller hands in is noted in the log.
    // The test expects none, although its buffer is not empty at that time.
    HRESULT Name(BSTR* Name, int32_t Index1, int32_t Index2) override {
        log += *Name ? "an old text\n" : "";
        numbers = {double(Index1), double(Index2)};
        *Name = Bstr("Spots").Detach();
        return End();
    }
    HRESULT get_Attribute1200181(BSTR*) override { return E_NOTIMPL; }
    HRESULT put_Attribute1200181(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Attribute1200182(int32_t*) override { return E_NOTIMPL; }
    HRESULT put_Attribute1200182(int32_t) override { return E_NOTIMPL; }

private:
    // Any result but S_OK, a warning included, goes through Fail with a text, which the tests
    // later look for in the session's error.
    HRESULT End() { return result == S_OK ? S_OK : Fail(result, "The member's own words"); }
};

// Attaches a session to a fresh driver for each test. The members are initialised before the
// constructor's body runs, so driver is ready there although it is declared further down.
class CMembers : public testing::Test {
protected:
    CMembers() { EXPECT_EQ(Mvr_AttachToExistingCOMSession(Unknown(), &vi), VI_SUCCESS); }
    // The object has one IUnknown base for each of its interfaces, so a direct conversion would be
    // ambiguous. The cast settles on one, and the last test compares the session's native pointer
    // with it.
    IUnknown* Unknown() const { return static_cast<IMervonPersonality*>(driver.Get()); }

    ComPtr<Driver> driver = MakeComObject<Driver>();
    ViSession vi = VI_NULL;
};

// A result and the status that the C functions make of it. Both have the top bit clear, so neither
// counts as a failure.
constexpr HRESULT kWarning = HResult(0x00047065);
constexpr ViStatus kMappedWarning = Status(0x3FFA0065);

TEST_F(CMembers, StartFromTheCallersValuesWhereTheyReadThem) {
    ViReal64 a = 1, b = 2, d = 4;
    // The missing third value goes in as 0, and the member is still called. Its other three
    // answers reach the caller before the status reports the one that was lost.
    EXPECT_EQ(Mvr_WCDMA_MultiCarrierPowerOffsetListsQueryRelativeLimitCarrier(vi, &a, &b, nullptr, &d),
              kFailure)
        << "one value has no place to go to";
    EXPECT_EQ(driver->numbers, (std::vector<double>{1, 2, 0, 4}));
    EXPECT_EQ((std::vector<double>{a, b, d}), (std::vector<double>{-1, -2, -4})) << "the others are there";
    EXPECT_EQ(driver->log, "Select WCDMA\n");

    ViInt32 first = 2, second = 0, third = 0, last = 1;
    EXPECT_EQ(Mvr_WCDMA_MultiCarrierPowerOffsetListsQueryTest(vi, &first, &second, &third, &last),
              VI_SUCCESS);
    // The 2 and the 1 are the caller's first and last values, which shows that enumerations also
    // go in before they come out.
    EXPECT_EQ(driver->numbers, (std::vector<double>{2, 1}));
    EXPECT_EQ(last, 3);
}

TEST_F(CMembers, ArraysGoInAndComeBack) {
    ViBoolean states[] = {1, 0, 5};
    ViInt32 count = 0;
    // The three states serve as input and output. Going in, 1, 0, 5 become true, false, true,
    // since any value but 0 is true; coming back, the member's own list overwrites them.
    EXPECT_EQ(Mvr_EdgeGSM_FrequencyCarrierListsSetPowerPresent(vi, 3, states, &count), VI_SUCCESS);
    EXPECT_EQ(driver->truths, (std::vector<VARIANT_BOOL>{VARIANT_TRUE, VARIANT_FALSE, VARIANT_TRUE}));
    EXPECT_EQ((std::vector<ViBoolean>(states, states + 3)), (std::vector<ViBoolean>{0, 1, 0}));
    EXPECT_EQ(count, 3);

    // A negative size passes no array at all, yet the member's answer is still accepted.
    EXPECT_EQ(Mvr_EdgeGSM_FrequencyCarrierListsSetPowerPresent(vi, -1, states, &count), VI_SUCCESS);
    // The personality is selected anew for each call, and before the member runs.
    EXPECT_EQ(driver->log, "Select EdgeGSM\nSelect EdgeGSM\nno array\n");
    char error[50] = "";
    // A null pointer with a size of 3 is refused as input. With a size of 0 there is nothing to
    // read, so the call gets as far as the output and fails there, with another status and text.
    EXPECT_EQ(Mvr_EdgeGSM_FrequencyCarrierListsSetPowerPresent(vi, 3, nullptr, &count), Status(0xBFFA0058));
    Mvr_GetError(vi, nullptr, sizeof error, error);
    EXPECT_STREQ(error, "An array argument is a null pointer.");
    EXPECT_EQ(Mvr_EdgeGSM_FrequencyCarrierListsSetPowerPresent(vi, 0, nullptr, &count), kFailure);
    Mvr_GetError(vi, nullptr, sizeof error, error);
    EXPECT_STREQ(error, "An output argument is a null pointer.");
    EXPECT_EQ(count, 3);

    EXPECT_EQ(Mvr_EdgeGSM_FrequencyCarrierListsGetCouplingEnabled(vi, 3, states, &count), VI_SUCCESS);
    EXPECT_EQ(count, 0) << "the member gave no array";
}

TEST_F(CMembers, OfItemsGoToTheOneThatTheSelectorNames) {
    // Colons at the start are skipped and the name ends at the next colon, so both "RawIQ:EVM" and
    // "::RawIQ" give RawIQ. A comma does not split a name, and a null selector counts as an empty
    // one.
    const struct {
        const char* selector;
        const char* name;
    } cases[] = {{"RawIQ", "RawIQ"}, {"RawIQ:EVM", "RawIQ"}, {"::RawIQ", "RawIQ"}, {"1, 2", "1, 2"},
                 {"", ""},           {nullptr, ""}};
    for (const auto& [selector, name] : cases) {
        driver->log.clear();
        ViReal64 values[5] = {};
        ViInt32 count = 0;
        // There is room for 2 of the 5 values: two are copied, the third element keeps its 0, and
        // count tells the full 5. A short buffer is no failure.
        EXPECT_EQ(Mvr_EdgeGSM_EdgeEVMTraceFetch(vi, selector, 2, values, &count), VI_SUCCESS);
        EXPECT_EQ(driver->log, std::string("Select EdgeGSM\nItem ") + name + "\n");
        EXPECT_EQ(count, 5);
        EXPECT_EQ((std::vector<double>(values, values + 3)), (std::vector<double>{2.5, 2.5, 0}));
    }
    ViInt32 count = 0;
    // Without a buffer the call fails, but count still tells how many values there were.
    EXPECT_EQ(Mvr_EdgeGSM_EdgeEVMTraceFetch(vi, "", 2, nullptr, &count), kFailure);
    EXPECT_EQ(count, 5);
}

TEST_F(CMembers, TextsTellTheSizeThatTheyNeed) {
    char name[] = "......";
    // The result is the size needed with the terminator, 5 + 1 = 6 for RawIQ. A size of 4 leaves
    // room for three letters and the terminator.
    EXPECT_EQ(Mvr_EdgeGSM_GetEdgeEVMTraceName(vi, 1, 4, name), 6);
    EXPECT_STREQ(name, "Raw");
    // A size of 0 allows a null buffer, which is how a caller asks for the size. An exact fit of 6
    // then returns 0.
    EXPECT_EQ(Mvr_EdgeGSM_GetEdgeEVMTraceName(vi, 1, 0, nullptr), 6);
    EXPECT_EQ(Mvr_EdgeGSM_GetEdgeEVMTraceName(vi, 1, 6, name), 0);
    EXPECT_STREQ(name, "RawIQ");

    driver->log.clear();
    // The buffer and its size come before the indices here, while the member takes the indices
    // last and the name first. "Spots" also needs 6, and a size of 3 keeps "Sp".
    EXPECT_EQ(Mvr_PNoise_SpotFrequencyDisplayName(vi, 3, name, 7, 8), 6);
    EXPECT_STREQ(name, "Sp");
    EXPECT_EQ(driver->numbers, (std::vector<double>{7, 8}));
    EXPECT_EQ(driver->log, "Select PNoise\n");
}

TEST_F(CMembers, WarningsAreReportedWhereNothingElseIs) {
    driver->result = kWarning;
    ViReal64 values[1];
    ViInt32 count = 0;
    char name[2];
    // With S_OK a null output gives kFailure; here the member's warning takes precedence over it.
    EXPECT_EQ(Mvr_EdgeGSM_EdgeEVMTraceFetch(vi, "", 1, values, nullptr), kMappedWarning)
        << "before a lost output";
    // The returned number is already in use for the size, 6, so the warning gives way to it.
    // Reading an attribute drops the warning too, and still delivers the value.
    EXPECT_EQ(Mvr_EdgeGSM_GetEdgeEVMTraceName(vi, 1, 2, name), 6);
    EXPECT_EQ(Mvr_SetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_COUNT, 1), kMappedWarning);
    EXPECT_EQ(Mvr_GetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_MODE, &count), VI_SUCCESS);
    EXPECT_EQ(count, MVR_VAL_EDGEGSM_AVERAGING_MODE_REPEAT);
}

TEST_F(CMembers, FailuresHaveTheStatusOfTheirOwner) {
    ViInt32 count = 77;
    char name[10] = "?";
    // The same result means different things to different owners. The averaging mode belongs to
    // EdgeGSM, while the count and the names of traces are translated as the host's, so 0x80044003
    // is known to the first only and 0x80044217 to the second only.
    const struct {
        uint32_t result, asEdgeGSM, asHost;
    } cases[] = {{0x80044003, 0xBFFA4003, 0x80000000},
                 {0x8000021C, 0xBFFA421C, 0x80000000},
                 {0x80044217, 0x80000000, 0xBFFA4217},
                 {0x80044215, 0xBFFA4215, 0xBFFA4215}};
    for (const auto& [result, asEdgeGSM, asHost] : cases) {
        driver->result = HResult(result);
        EXPECT_EQ(Mvr_GetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_MODE, &count),
                  Status(asEdgeGSM));
        EXPECT_EQ(Mvr_GetAttributeViInt32(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_TRACES_COUNT, &count),
                  Status(asHost));
        EXPECT_EQ(Mvr_EdgeGSM_GetEdgeEVMTraceName(vi, 1, sizeof name, name), Status(asHost));
    }
    // The member fills its outputs before it fails, but nothing of that may reach the caller's
    // variables.
    EXPECT_EQ(count, 77);
    EXPECT_STREQ(name, "?");

    ViStatus status = 0;
    char text[50];
    // The error kept is that of the last failing call, with the text that the member set and not a
    // standard one.
    EXPECT_EQ(Mvr_GetError(vi, &status, sizeof text, text), VI_SUCCESS);
    EXPECT_EQ(status, Status(0xBFFA4215));
    EXPECT_STREQ(text, "The member's own words");
}

TEST_F(CMembers, TruthValuesAreOneAndMinusOne) {
    // The caller's 2 is true and reaches the member as -1, the COM form. On the way back the
    // member's 1 becomes VI_TRUE.
    EXPECT_EQ(Mvr_SetAttributeViBoolean(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_ENABLED, 2), VI_SUCCESS);
    EXPECT_EQ(driver->truths, std::vector<VARIANT_BOOL>{VARIANT_TRUE});
    ViBoolean value = 0;
    EXPECT_EQ(Mvr_GetAttributeViBoolean(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_ENABLED, &value),
              VI_SUCCESS);
    EXPECT_EQ(value, VI_TRUE);
    EXPECT_EQ(Mvr_GetAttributeViBoolean(vi, "", MVR_ATTR_EDGEGSM_EDGEEVM_AVERAGE_ENABLED, nullptr), kFailure);
}

TEST_F(CMembers, OfAnotherKindOfObjectAreMissing) {
    // Attaching accepts any object. That the interface is missing shows only when a call needs it,
    // and closing is such a call.
    EXPECT_EQ(Mvr_StatusClear(vi), kFailure) << "this driver has no such interface";
    EXPECT_EQ(Mvr_close(vi), kFailure);
    IUnknown* native = nullptr;
    EXPECT_EQ(Mvr_GetNativeIUnknownPtr(vi, &native), VI_SUCCESS);
    EXPECT_EQ(native, Unknown());
    // The function hands out a reference of its own, so the caller has to release it.
    native->Release();
}

}  // namespace
