/*
 * Writes one call into the trace document as a Method element with its times and parameters. The
 * start record hangs the element below the thread's current one, makes it current so that inner
 * calls nest in it, and writes what goes in. The end record puts the parent back, writes what came
 * out and commits. Both halves share the members that the first one fills, above all tracer_,
 * which decides whether there is a second half. Values travel as VARIANTs, copied or by reference,
 * and become text only when they are written.
 */
#include "framework/trace/method_trace.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "mervon/error.h"

namespace mervon {

namespace {

using Element = ComPtr<IXMLDOMElement>;

// A record ends where the document refuses something.
void Require(HRESULT hr) {
    if (FAILED(hr)) throw std::runtime_error("The trace document cannot be written");
}

// The parent's own document creates the element. It is attached before it has attributes, so if
// one of them fails later, the element stays in the tree with what it has got.
Element AppendElement(const Element& parent, std::string_view name) {
    ComPtr<IXMLDOMDocument2> document;
    Element element;
    Require(parent->get_ownerDocument(document.Out()));
    Require(document->createElement(Bstr(name).Get(), element.Out()));
    Require(parent->appendChild(element.Get()));
    return element;
}

void SetAttribute(const Element& element, std::string_view name, std::string_view text) {
    Require(element->setAttribute(Bstr(name).Get(), Bstr(text).Get()));
}

// The caller vouches for the type: the address must not be null and must point to a T.
template <class T>
T At(const void* variable) {
    return *static_cast<const T*>(variable);
}

// The type alone decides how many bytes are read at the address. Interfaces and nested VARIANTs
// are not followed but get a fixed text, as does every type without a case.
std::string FormatScalarValue(VARTYPE type, const void* variable) {
    switch (type) {
        case VT_I1:
        case VT_UI1: return std::to_string(At<uint8_t>(variable));
        case VT_I2: return std::to_string(At<int16_t>(variable));
        case VT_UI2: return std::to_string(At<uint16_t>(variable));
        case VT_I4:
        case VT_INT:
        case VT_UI4: return std::to_string(At<int32_t>(variable));
        case VT_I8: return std::to_string(At<int64_t>(variable));
        case VT_UI8: return std::to_string(At<uint64_t>(variable));
        case VT_R4: return NumberText(At<float>(variable));
        case VT_R8: return NumberText(At<double>(variable));
        case VT_BOOL: return At<VARIANT_BOOL>(variable) ? "true" : "false";
        case VT_BSTR: return Utf8(At<BSTR>(variable));
        case VT_DISPATCH:
        case VT_UNKNOWN: return "(interface)";
        case VT_VARIANT: return "(variant)";
        default: return "(unknown)";
    }
}

// A VARIANT by value keeps all the types handled here at the same address, so that of llVal serves
// for each. By reference, VT_BYREF | VT_I4 loses its flag and is read as VT_I4 where byref points.
std::string FormatScalarValue(const VARIANT& value) {
    if (value.vt == VT_EMPTY) return "(empty)";
    if (value.vt == VT_NULL) return "(null)";
    const bool byReference = value.vt & VT_BYREF;
    return FormatScalarValue(value.vt & ~VT_BYREF, byReference ? value.byref : &value.llVal);
}

void WriteDimensions(const Element& parameter, uint32_t count, std::string_view sizes) {
    SetAttribute(parameter, "NumDims", std::to_string(count));
    SetAttribute(parameter, "DimSizes", sizes);
}

void WriteElement(const Element& parameter, std::string_view value) {
    SetAttribute(AppendElement(parameter, "Element"), "Value", value);
}

void WriteSafeArrayValue(const Element& parameter, SAFEARRAY* array, int32_t mostElements) {
    const uint32_t dimensions = SafeArrayGetDim(array);
    std::string sizes;
    for (uint32_t i = 1; i <= dimensions; ++i) {
        // These bounds give a size of 0 (-1 - 0 + 1) if the array does not fill them in.
        int32_t lower = 0, upper = -1;
        SafeArrayGetLBound(array, i, &lower);
        SafeArrayGetUBound(array, i, &upper);
        if (i > 1) sizes += ',';
        // Bounds 1 and 3 give 3. The sum is done in 64 bits because the full range of 32-bit
        // bounds has more elements than an int32_t can count.
        sizes += std::to_string(int64_t{upper} - lower + 1);
    }
    WriteDimensions(parameter, dimensions, sizes);
    // An array of 2 by 3 is recorded as NumDims 2 and DimSizes "2,3", without its elements.
    if (dimensions != 1) return;
    for (int32_t i = 0; i < mostElements; ++i) {
        // The first index without an element ends the list, so mostElements may be larger than the
        // array.
        const std::optional<Variant> element = ElementAt(array, i);
        if (!element) return;
        WriteElement(parameter, FormatScalarValue(element->Get()));
    }
}

void WritePointerArrayValue(const Element& parameter, VARTYPE type, const void* elements, int32_t count,
                            int32_t mostElements) {
    // The size is the real one even if the list is cut: 1000 elements with a limit of 10 give
    // DimSizes "1000" and ten Element entries.
    WriteDimensions(parameter, 1, std::to_string(count));
    for (int32_t i = 0; i < std::min(count, mostElements); ++i)
        WriteElement(parameter,
                     FormatScalarValue(type, static_cast<const char*>(elements) + i * ElementSize(type)));
}

void WriteParameterValue(const Element& parameter, const VARIANT& value, int32_t count,
                         int32_t mostElements) {
    const VARTYPE type = value.vt & ~VT_BYREF;
    const bool byReference = value.vt & VT_BYREF;
    // This test comes first because the branches below read through the reference. An output
    // pointer that the client left null ends here.
    if (byReference && !value.byref) return SetAttribute(parameter, "Value", "(unknown)");
    // By reference the VARIANT holds the address of the array pointer, hence the extra
    // dereference.
    if (type & VT_ARRAY)
        return WriteSafeArrayValue(parameter, byReference ? *value.pparray : value.parray, mostElements);
    // A count of 0 is still a plain array, an empty one; only a negative count means a single
    // value.
    if (count >= 0) return WritePointerArrayValue(parameter, type, value.byref, count, mostElements);
    SetAttribute(parameter, "Value", FormatScalarValue(value));
}

void WriteParameter(const Element& method, const TraceParamRecord& record, const CTracer& tracer) {
    constexpr std::string_view directions[] = {"In", "Out", "InOut"};
    const Element parameter = AppendElement(method, "Parameter");
    SetAttribute(parameter, "Name", std::string(record.starred ? "*" : "").append(record.name));
    // The enumerator's number picks the text, so the table must keep the order of Direction.
    SetAttribute(parameter, "Direction", directions[static_cast<size_t>(record.direction)]);

    // With TraceArray off the limit is 0: arrays still show their dimensions, but no elements.
    const int32_t mostElements = tracer.TraceArray ? tracer.TraceArraySizeMax.load() : 0;
    // The value may point into this variant, so it has to live until the parameter is written.
    const Variant made = record.read ? record.read() : Variant();
    const VARIANT* value = record.read ? &made.Get() : &record.value.Get();
    // A client's VARIANT is followed one level, so that its own type decides the format. A null
    // reference stays as it is and is written as "(unknown)".
    const bool refersToVariant = value->vt == (VT_BYREF | VT_VARIANT) && value->byref;
    if (refersToVariant) value = static_cast<const VARIANT*>(value->byref);
    WriteParameterValue(parameter, *value, record.count, mostElements);
}

// Bool becomes a 16-bit number and Enum its number, not its name. Whatever has no case here counts
// as an array.
VARTYPE TraceTypeOf(Type type) {
    switch (type) {
        case Type::Bool:
        case Type::Short: return VT_I2;
        case Type::Long:
        case Type::Enum: return VT_I4;
        case Type::Double: return VT_R8;
        case Type::String: return VT_BSTR;
        case Type::Interface: return VT_UNKNOWN;
        default: return VT_ARRAY;
    }
}

}  // namespace

// The local VARIANT only borrows the variable's bytes and is never cleared, since that would free
// what belongs to the client. VariantCopy makes the record independent of it. A VARIANT brings its
// own type and is taken whole; a failed copy becomes VT_ERROR, which is written as "(unknown)".
Variant TraceCopy(VARTYPE type, const void* variable) {
    VARIANT lent;
    lent.vt = type;
    if (type == VT_VARIANT)
        lent = At<VARIANT>(variable);
    else
        std::memcpy(&lent.llVal, variable, type & VT_ARRAY ? sizeof(SAFEARRAY*) : ElementSize(type));
    Variant copy;
    if (FAILED(VariantCopy(&copy, &lent))) (&copy)->vt = VT_ERROR;
    return copy;
}

// Only the address is kept, so the text shows what the variable holds at the time of writing. The
// const is cast away because byref has none; the trace only reads through it.
Variant TraceReference(VARTYPE type, const void* variable) {
    VARIANT reference;
    reference.vt = VT_BYREF | type;
    reference.byref = const_cast<void*>(variable);
    return Variant::Attach(reference);
}

TraceParamRecord ParameterRecord(const Parameter& parameter, const Argument& argument) {
    const VARTYPE type = TraceTypeOf(parameter.type);
    // InOut goes by reference too: the start record reads the variable before the call changes it,
    // the end record afterwards.
    if (parameter.direction != Direction::In)
        return {parameter.name, parameter.direction, TraceReference(type, argument.out)};
    // A single value lies at the start of the Argument itself, so the argument's address serves as
    // the variable's.
    if (type != VT_ARRAY) return {parameter.name, parameter.direction, TraceCopy(type, &argument)};
    // Nobody has checked the pointer to an array that goes in.
    SAFEARRAY* const none = nullptr;
    const void* variable = argument.out ? argument.out : &none;
    // A byte array counts as one block of data and goes in without the star.
    const bool isList = parameter.type != Type::ByteArray;
    return {parameter.name, parameter.direction, TraceCopy(type, variable), -1, nullptr, isList};
}

void CMethodTrace::WriteStartRecord(CTracer& tracer, std::string_view interface, std::string_view method,
                                    const std::function<TraceParamRecords()>& makeRecords) noexcept {
    const PendingErrorScope pendingError;
    try {
        parent_ = tracer.GetCurrentTraceElement();
        // Tracing may have stopped since the constructor asked. As tracer_ is still null, there is
        // no end record either.
        if (!parent_) return;
        // The records are made before the element, so that a failure here leaves no empty Method
        // behind.
        records_ = makeRecords();
        element_ = AppendElement(parent_, "Method");
        // From here on the destructor writes the end record, even if an attribute below fails, and
        // so the thread gets its parent element back.
        tracer_ = &tracer;
        tracer.SetCurrentTraceElement(element_.Get());

        startTime_ = tracer.Now();
        SetAttribute(element_, "Name", method);
        SetAttribute(element_, "Interface", interface);
        SetAttribute(element_, "StartTime", LocalTimeText(startTime_, "%H:%M:%S"));
        SetAttribute(element_, "Thread", std::to_string(gettid()));
        for (const TraceParamRecord& record : records_)
            if (record.direction != Direction::Out) WriteParameter(element_, record, tracer);
    } catch (const std::exception&) {
        // The call goes on without the rest of its record.
    }
}

void CMethodTrace::WriteEndRecord() noexcept {
    const PendingErrorScope pendingError;
    try {
        // The parent comes back before anything that may fail; otherwise later calls of this
        // thread would nest in a finished one.
        tracer_->SetCurrentTraceElement(parent_.Get());
        const int64_t endTime = tracer_->Now();
        const std::string seconds = std::to_string(endTime - startTime_);
        SetAttribute(element_, "EndTime", LocalTimeText(endTime, "%H:%M:%S"));
        // Whole seconds with at least two digits: 5 becomes "05", 12 stays "12".
        SetAttribute(element_, "ExecutionTime", seconds.size() < 2 ? '0' + seconds : seconds);
        for (const TraceParamRecord& record : records_)
            if (record.direction != Direction::In) WriteParameter(element_, record, *tracer_);
        // The commit comes last, so that a save that is due contains the complete record.
        tracer_->CommitTraceData();
    } catch (const std::exception&) {
        // What could be written stays, and goes into the file with the next record.
    }
}

}  // namespace mervon
