/*
 * Tests the COM base layer through its public calls: GUID texts, reference-counted objects, the
 * error object of each thread, and the strings, variants and arrays with their owning wrappers.
 * Ownership is checked with a small object that counts itself in a variable of the test, which
 * must be back at 0 once the last holder is gone. Several tests also check what a failed call
 * leaves untouched.
 */
#include "mervon/com.h"

#include <gtest/gtest.h>

#include <limits>
#include <thread>

#include "mervon/error.h"
#include "mervon/object.h"

using namespace mervon;

namespace {

struct ICounted : IUnknown {
    // The identifier is computed from the text, so changing the text gives the interface another
    // identity.
    static constexpr GUID Iid = GuidFromName("ICounted");
    virtual int Count() = 0;
};
struct ILeft : ICounted {
    static constexpr GUID Iid = GuidFromName("ILeft");
    virtual int Left() = 0;
};
struct IRight : ICounted {
    static constexpr GUID Iid = GuidFromName("IRight");
    virtual int Right() = 0;
};

/// The common base comes twice, once with each side.
class TwoSided final : public ComObject<ICounted, ILeft, IRight> {
public:
    // The counter is held by reference and written again in the destructor, so it must outlive the
    // object. The tests therefore declare it before anything that can hold one.
    explicit TwoSided(int& alive) : alive_(alive) { ++alive_; }
    ~TwoSided() override { --alive_; }
    int Count() override { return 5; }
    int Left() override { return 1; }
    int Right() override { return 2; }

private:
    int& alive_;
};

// Release returns the number of references left, so a pair of AddRef and Release reads the count
// without changing it.
uint32_t References(IUnknown* object) {
    object->AddRef();
    return object->Release();
}

}  // namespace

TEST(Guid, NamesAndTextsAreStable) {
    // A name-based GUID that was worked out elsewhere: interfaces of one release must be found by the next.
    EXPECT_EQ(GuidToText(GuidFromName("IUnknown")), "{12AA85B4-88D0-5B76-80D9-3400847E4DE7}");

    GUID guid;
    ASSERT_TRUE(GuidFromText("{47ed515C-A398-11D4-BA58-000064657374}", guid));
    EXPECT_EQ(guid, (GUID{0x47ED515C, 0xA398, 0x11D4, {0xBA, 0x58, 0, 0, 0x64, 0x65, 0x73, 0x74}}));
    EXPECT_EQ(GuidToText(guid), "{47ED515C-A398-11D4-BA58-000064657374}");

    const GUID before = guid;
    // In turn: empty, without braces, one digit short, a letter that is no hex digit, a plus for a
    // hyphen, and a leading minus, which common number parsers would accept. The GUID passed in
    // must survive all of them.
    for (const char* wrong :
         {"", "47ED515C-A398-11D4-BA58-000064657374", "{47ED515C-A398-11D4-BA58-00006465737}",
          "{47ED515C-A398-11D4-BA58-00006465737G}", "{47ED515C+A398-11D4-BA58-000064657374}",
          "{-7ED515C-A398-11D4-BA58-000064657374}"})
        EXPECT_FALSE(GuidFromText(wrong, guid)) << wrong;
    EXPECT_EQ(guid, before);
}

TEST(Object, OneIdentityUnderEveryInterface) {
    int alive = 0;
    {
        const ComPtr<TwoSided> object = MakeComObject<TwoSided>(alive);
        const auto left = object.As<ILeft>();
        const auto right = object.As<IRight>();
        ASSERT_TRUE(left && right);
        EXPECT_EQ(left->Left(), 1);
        EXPECT_EQ(right->Right(), 2);
        EXPECT_EQ(right.As<ICounted>()->Count(), 5);
        // COM identifies an object by its IUnknown pointer, so both sides must lead to the same
        // address.
        EXPECT_EQ(left.As<IUnknown>().Get(), right.As<IUnknown>().Get());
        // The three references are object, left and right. The temporary pointers of the lines
        // above have already released theirs.
        EXPECT_EQ(References(left.Get()), 3u);

        // Starts as a valid address to show that a failed query sets the pointer to null.
        void* nothing = &alive;
        EXPECT_EQ(object->QueryInterface(IDispatch::Iid, &nothing), E_NOINTERFACE);
        EXPECT_EQ(nothing, nullptr);
        EXPECT_EQ(object->QueryInterface(IUnknown::Iid, nullptr), E_POINTER);
    }
    EXPECT_EQ(alive, 0);
}

TEST(ErrorObject, BelongsToItsThreadAndIsTakenOnce) {
    EXPECT_EQ(Fail(E_INVALIDARG, "Mein Fehler \xC3\xBC"), E_INVALIDARG);
    // The new thread must not see this thread's error, and the error it leaves must not replace
    // this one. The join makes sure that it has finished before the check.
    std::thread([] {
        EXPECT_EQ(TakeErrorText(), "");
        Fail(E_FAIL, "left behind");
    }).join();
    EXPECT_EQ(TakeErrorText(), "Mein Fehler \xC3\xBC");
    EXPECT_EQ(TakeErrorText(), "");

    Fail(E_FAIL, "cleared");
    SetErrorInfo(0, nullptr);
    EXPECT_EQ(TakeErrorText(), "");
}

TEST(ErrorObject, KeepsEveryField) {
    ComPtr<ICreateErrorInfo> made;
    ASSERT_EQ(CreateErrorInfo(made.Out()), S_OK);
    made->SetGUID(ILeft::Iid);
    made->SetSource(u"Mervon.Mervon.1");
    made->SetHelpFile(u"help");
    made->SetHelpContext(7);

    const auto info = made.As<IErrorInfo>();
    GUID guid;
    Bstr source, helpFile, description;
    uint32_t context = 0;
    info->GetGUID(&guid);
    info->GetSource(source.Out());
    info->GetHelpFile(helpFile.Out());
    info->GetHelpContext(&context);
    info->GetDescription(description.Out());
    EXPECT_EQ(guid, ILeft::Iid);
    EXPECT_EQ(source.Utf8(), "Mervon.Mervon.1");
    EXPECT_EQ(helpFile.Utf8(), "help");
    EXPECT_EQ(context, 7u);
    EXPECT_EQ(description.Utf8(), "");
}

TEST(Guarded, TurnsExceptionsIntoCodes) {
    EXPECT_EQ(Guarded([]() -> HRESULT { throw std::bad_alloc(); }), E_OUTOFMEMORY);
    // The text of the exception becomes the error text, which the next line takes.
    EXPECT_EQ(Guarded([]() -> HRESULT { throw std::runtime_error("disk on fire"); }), E_FAIL);
    EXPECT_EQ(TakeErrorText(), "disk on fire");
}

TEST(Strings, CarryTheirLength) {
    // The length is given explicitly because the literal alone would end at the zero in its
    // middle. The terminating zero at index 3 is not part of the length.
    const Bstr text(std::u16string_view(u"a\0b", 3));
    EXPECT_EQ(SysStringLen(text.Get()), 3u);
    EXPECT_EQ(text.Get()[3], u'\0');
    EXPECT_EQ(SysStringLen(nullptr), 0u);
    EXPECT_EQ(SysAllocString(nullptr), nullptr);
    Bstr copy;
    *copy.Out() = SysAllocString(text.Get());
    EXPECT_EQ(copy.Utf8(), "a") << "a plain text ends at its first zero";
    // At two bytes a character this length does not fit into 32 bits, so the answer must be null
    // and not a block that is too small.
    EXPECT_EQ(SysAllocStringLen(nullptr, UINT32_MAX), nullptr);
}

TEST(Variants, OwnWhatTheyHold) {
    int alive = 0;
    {
        const ComPtr<TwoSided> object = MakeComObject<TwoSided>(alive);
        // The cast picks one side, because the object contains several IUnknown bases and a direct
        // conversion would be ambiguous. With the copy, object and original make three references.
        const Variant original(static_cast<ILeft*>(object.Get()));
        const Variant copy = original;
        EXPECT_EQ(References(static_cast<ILeft*>(object.Get())), 3u);
    }
    EXPECT_EQ(alive, 0);

    const Variant text("abc");
    Variant copy = text;
    copy.Get().bstrVal[0] = u'x';
    EXPECT_EQ(Utf8(text.Get().bstrVal), "abc");
    EXPECT_EQ(Utf8(copy.Get().bstrVal), "xbc");

    BSTR outside = text.Get().bstrVal;
    VARIANT reference;
    reference.vt = VT_BSTR | VT_BYREF;
    reference.pbstrVal = &outside;
    // A variant by reference is copied as the address alone; the text behind it is not duplicated.
    EXPECT_EQ(VariantCopy(&copy, &reference), S_OK);
    EXPECT_EQ(copy.Get().pbstrVal, &outside);
}

TEST(Variants, ConvertBetweenTextNumbersAndTruth) {
    const auto change = [](const Variant& from, VARTYPE type) {
        Variant to;
        const HRESULT hr = VariantChangeType(&to, &from.Get(), 0, type);
        return std::pair(hr, to);
    };
    EXPECT_EQ(change(Variant("1"), VT_BOOL).second.Get().boolVal, VARIANT_TRUE);
    EXPECT_EQ(change(Variant("False"), VT_BOOL).second.Get().boolVal, VARIANT_FALSE);
    EXPECT_EQ(change(Variant(" 2.5e3 "), VT_R8).second.Get().dblVal, 2500.0);
    EXPECT_EQ(change(Variant(2.5), VT_I4).second.Get().lVal, 2);
    EXPECT_EQ(change(Variant(255.4), VT_UI1).second.Get().bVal, 255);
    EXPECT_EQ(Utf8(change(Variant(int32_t{-17}), VT_BSTR).second.Get().bstrVal), "-17");

    // A text must be a number as a whole: blanks around " 2.5e3 " are accepted, a unit or an empty
    // text is a type mismatch. A number beyond the target's range, or NaN, is an overflow.
    EXPECT_EQ(change(Variant("12 MHz"), VT_I4).first, DISP_E_TYPEMISMATCH);
    EXPECT_EQ(change(Variant(""), VT_R8).first, DISP_E_TYPEMISMATCH);
    EXPECT_EQ(change(Variant(256.0), VT_UI1).first, DISP_E_OVERFLOW);
    EXPECT_EQ(change(Variant(std::numeric_limits<double>::quiet_NaN()), VT_I4).first, DISP_E_OVERFLOW);
    EXPECT_EQ(change(Variant(1.0), VT_UNKNOWN).first, DISP_E_TYPEMISMATCH);
}

TEST(Variants, EachTypeOfNumberHoldsItsWholeRange) {
    const struct {
        VARTYPE type;
        double lowest, highest;
    } cases[] = {{VT_UI1, 0, 255},
                 {VT_I2, -32768, 32767},
                 {VT_UI2, 0, 65535},
                 {VT_I4, INT32_MIN, INT32_MAX},
                 {VT_UI4, 0, UINT32_MAX}};
    for (const auto& [type, lowest, highest] : cases)
        for (const double number : {lowest - 1, lowest, highest, highest + 1}) {
            // Source and target are the same variant. If the number does not fit, the variant must
            // still hold the double, so the way back to VT_R8 gives the starting number in both
            // cases.
            Variant value(number);
            const bool fits = number >= lowest && number <= highest;
            EXPECT_EQ(VariantChangeType(&value, &value.Get(), 0, type), fits ? S_OK : DISP_E_OVERFLOW)
                << number;
            EXPECT_EQ(VariantChangeType(&value, &value.Get(), 0, VT_R8), S_OK);
            EXPECT_EQ(value.Get().dblVal, number);
        }
}

TEST(Variants, StartEmptyWithoutFreeingWhatWasThere) {
    const Variant owner("abc");
    // A plain copy of the structure shares the owner's text. If VariantInit freed it, the owner
    // would be left with a dead pointer.
    VARIANT stale = owner.Get();
    VariantInit(&stale);
    EXPECT_EQ(stale.vt, VT_EMPTY);
    EXPECT_EQ(Utf8(owner.Get().bstrVal), "abc");
}

TEST(Variants, ChangeInPlaceKeepsTheValueWhenItFails) {
    Variant value("12 MHz");
    EXPECT_EQ(VariantChangeType(&value, &value.Get(), 0, VT_I4), DISP_E_TYPEMISMATCH);
    EXPECT_EQ(Utf8(value.Get().bstrVal), "12 MHz");
    value = Variant("12");
    EXPECT_EQ(VariantChangeType(&value, &value.Get(), 0, VT_I4), S_OK);
    EXPECT_EQ(value.Get().lVal, 12);
}

TEST(Arrays, RememberTypeBoundsAndOrder) {
    // Each bound is a count and a lowest index: two elements from -1 to 0, and three from 10 to
    // 12.
    const SAFEARRAYBOUND bounds[] = {{2, -1}, {3, 10}};
    SAFEARRAY* array = SafeArrayCreate(VT_I4, 2, bounds);
    ASSERT_NE(array, nullptr);
    VARTYPE type = 0;
    int32_t lower = 0, upper = 0;
    EXPECT_EQ(SafeArrayGetVartype(array, &type), S_OK);
    EXPECT_EQ(type, VT_I4);
    EXPECT_EQ(SafeArrayGetDim(array), 2u);
    SafeArrayGetLBound(array, 1, &lower);
    SafeArrayGetUBound(array, 2, &upper);
    EXPECT_EQ(lower, -1);
    EXPECT_EQ(upper, 12);
    EXPECT_EQ(SafeArrayGetLBound(array, 3, &lower), DISP_E_BADINDEX);

    void* data = nullptr;
    SafeArrayAccessData(array, &data);
    for (int i = 0; i < 6; ++i) static_cast<int32_t*>(data)[i] = i;
    SafeArrayUnaccessData(array);
    // Counted from the lower bounds, (0, 11) is offset 1 in both dimensions. With two elements in
    // the first, its position is 1 + 1 * 2 = 3. Index 13 is past the upper bound 12.
    const int32_t second[] = {0, 11}, outside[] = {0, 13};
    int32_t element = 0;
    EXPECT_EQ(SafeArrayGetElement(array, second, &element), S_OK);
    EXPECT_EQ(element, 3);  // the first index runs fastest
    EXPECT_EQ(SafeArrayGetElement(array, outside, &element), DISP_E_BADINDEX);
    SafeArrayDestroy(array);
}

TEST(Arrays, OwnTheirElements) {
    int alive = 0;
    SAFEARRAY* array = SafeArrayCreateVector(VT_VARIANT, 1, 2);
    const auto elements = Elements<VARIANT>(array);
    ASSERT_EQ(elements.size(), 2u);
    // Detach hands the content to the array; otherwise the temporary variant would free it at the
    // end of the statement.
    elements[0] = Variant("text").Detach();
    elements[1] = Variant(static_cast<ILeft*>(MakeComObject<TwoSided>(alive).Get())).Detach();

    SAFEARRAY* copy = nullptr;
    ASSERT_EQ(SafeArrayCopy(array, &copy), S_OK);
    SafeArrayDestroy(array);
    // The count is 1 and not 2: the copy holds a further reference to the same object, which keeps
    // it alive after the first array is gone.
    EXPECT_EQ(alive, 1);

    // The vector starts at 1, so this is the first element. The text fetched is a copy of its own
    // and outlives the array.
    const int32_t first = 1;
    Variant element;
    EXPECT_EQ(SafeArrayGetElement(copy, &first, &element), S_OK);
    SafeArrayDestroy(copy);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(Utf8(element.Get().bstrVal), "text");
}

TEST(Arrays, OfObjectsCountTheirReferences) {
    int alive = 0;
    SAFEARRAY* array = SafeArrayCreateVector(VT_UNKNOWN, 0, 2);
    // Only the second slot is filled, so copying and destroying must also cope with a null
    // element.
    Elements<IUnknown*>(array)[1] = static_cast<ILeft*>(MakeComObject<TwoSided>(alive).Detach());
    SAFEARRAY* copy = nullptr;
    ASSERT_EQ(SafeArrayCopy(array, &copy), S_OK);
    SafeArrayDestroy(array);
    EXPECT_EQ(alive, 1);
    SafeArrayDestroy(copy);
    EXPECT_EQ(alive, 0);
}

TEST(Arrays, RefuseWhatCannotExist) {
    // The first bound would end one past the largest 32-bit index. The three counts of the other
    // multiply to 2^31 * 2^31 * 4 = 2^64, which would wrap to 0 in 64 bits and pass for a small
    // array.
    const SAFEARRAYBOUND pastTheEnd{2, INT32_MAX}, huge[] = {{1u << 31, 0}, {1u << 31, 0}, {4, 0}};
    EXPECT_EQ(SafeArrayCreate(VT_I4, 1, &pastTheEnd), nullptr);
    EXPECT_EQ(SafeArrayCreate(VT_I4, 3, huge), nullptr);
    EXPECT_EQ(SafeArrayCreateVector(VT_EMPTY, 0, 1), nullptr);

    SAFEARRAY* empty = SafeArrayCreateVector(VT_R8, 0, 0);
    EXPECT_TRUE(Elements<double>(empty).empty());
    SafeArrayDestroy(empty);
}
