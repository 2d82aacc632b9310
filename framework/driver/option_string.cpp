#include "framework/driver/option_string.h"

#include <algorithm>
#include <limits>

#include "framework/driver/driver.h"
#include "framework/trace/tracer.h"

namespace mervon {
namespace {

// Options are applied bucket by bucket, the latest name of a bucket first. Programs can tell: the order
// decides between two names that differ only in case, and what a failing option leaves behind.
uint32_t Bucket(std::string_view name) {
    uint32_t hash = 0;
    for (const char c : name) hash = hash * 33 + static_cast<uint32_t>(static_cast<int8_t>(c));
    return hash % 17;
}

/// A repeated name keeps its place and takes the later value.
void Add(std::vector<Option>& options, Option option) {
    const auto same = std::ranges::find(options, option.name, &Option::name);
    if (same != options.end()) {
        same->value = std::move(option.value);
        return;
    }
    const auto bucketOf = [](const Option& other) { return Bucket(other.name); };
    options.insert(std::ranges::lower_bound(options, Bucket(option.name), {}, bucketOf), std::move(option));
}

}  // namespace

std::vector<Option> ParseOptionString(std::string_view text) {
    constexpr std::string_view separators = ",=";
    const auto endOfWord = [&](size_t start) {
        return std::min(text.find_first_of(separators, start), text.size());
    };
    std::vector<Option> options;
    size_t start = 0;
    while ((start = text.find_first_not_of(separators, start)) != std::string_view::npos) {
        const size_t nameEnd = endOfWord(start);
        const size_t valueStart = nameEnd + 1;
        const size_t valueEnd = endOfWord(valueStart);
        const bool isPair = valueStart < valueEnd && text[nameEnd] == '=';
        if (isPair)
            Add(options, {std::string(Trim(text.substr(start, nameEnd - start))),
                          std::string(Trim(text.substr(valueStart, valueEnd - valueStart)))});
        start = isPair ? valueEnd : nameEnd;
    }
    return options;
}

std::optional<bool> ParseTruth(std::string_view word) {
    const auto is = [word](std::string_view other) { return EqualIgnoringCase(word, other); };
    if (is("true") || is("VI_TRUE") || is("1")) return true;
    if (is("false") || is("VI_FALSE") || is("0")) return false;
    return std::nullopt;
}

HRESULT CDriver::BadValue(const Option& option) {
    return Errors().ReportError(Message::BadOptionValue, {option.value});
}

/// "Simulate=true, DriverSetup=Trace=true, TraceName=run1": all that follows "DriverSetup=" belongs to it.
HRESULT CDriver::ProcessOptionString(std::string_view text) {
    options.Clear();
    if (text.empty()) return S_OK;
    if (const HRESULT hr = ValidateOptionString(text); FAILED(hr)) return hr;

    constexpr std::string_view marker = "DRIVERSETUP=";
    if (const size_t setup = UpperCase(text).find(marker); setup != std::string::npos) {
        const HRESULT hr = ParseDriverSetup(text.substr(setup + marker.size()));
        if (FAILED(hr)) return hr;
        text = text.substr(0, setup);
    }
    for (const Option& option : ParseOptionString(text))
        if (const HRESULT hr = ProcessInitOption(option); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT CDriver::ProcessInitOption(const Option& option) {
    struct Flag {
        std::string_view name;
        std::atomic<bool> InherentFlags::*flag;
    };
    static constexpr Flag flagOptions[] = {
        {"cache", &InherentFlags::Cache},
        {"interchangecheck", &InherentFlags::InterchangeCheck},
        {"queryinstrstatus", &InherentFlags::QueryInstrumentStatus},
        {"rangecheck", &InherentFlags::RangeCheck},
        {"recordcoercions", &InherentFlags::RecordCoercions},
        {"simulate", &InherentFlags::Simulate},
    };
    if (option.name.empty()) return Errors().ReportInvalidValueError("ProcessInitOption", "strNameIn", 0);
    if (option.value.empty()) return Errors().ReportInvalidValueError("ProcessInitOption", "strValueIn", 0);
    for (const Flag& known : flagOptions) {
        if (!EqualIgnoringCase(option.name, known.name)) continue;
        const std::optional<bool> on = ParseTruth(option.value);
        if (!on) return BadValue(option);
        flags.*known.flag = *on;
    }
    options.Set(option.name, option.value);
    return S_OK;
}

HRESULT CDriver::ParseDriverSetup(std::string_view text) {
    driverSetupOptions.Clear();
    driverSetup = text;
    for (const Option& option : ParseOptionString(text))
        if (const HRESULT hr = ApplyDriverSetupOption(option); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT CDriver::ApplyDriverSetupOption(const Option& option) {
    const auto is = [&](std::string_view key) { return EqualIgnoringCase(option.name, key); };
    const auto number = [&] {
        constexpr int64_t lowest = std::numeric_limits<int32_t>::min(),
                          highest = std::numeric_limits<int32_t>::max();
        return static_cast<int32_t>(std::clamp(ParseInteger(option.value).value_or(0), lowest, highest));
    };
    driverSetupOptions.Set(option.name, option.value);
    if (is("Model")) SetModel(option.value);
    if (is("TraceName")) tracer_->TraceName = option.value;
    if (is("TraceTransform")) tracer_->TraceTransform = option.value;
    if (is("TraceSizeMax")) tracer_->TraceSizeMax = number();
    if (is("TraceArraySizeMax")) tracer_->TraceArraySizeMax = number();
    if (is("TraceSaveInterval")) tracer_->TraceSaveInterval = number();
    if (is("Trace") || is("TraceArray")) {
        const std::optional<bool> on = ParseTruth(option.value);
        if (!on) return BadValue(option);
        if (is("Trace")) return tracer_->SetTraceState(*on);
        tracer_->TraceArray = *on;
    }
    return S_OK;
}

}  // namespace mervon
