/*
 * Measures the EVM of an EDGE signal with ten averages and prints a plot and three figures beside
 * the driver's limits. RMS and 95th percentile are computed here from the fetched trace, while the
 * peak and its symbol come from the marker. The measurement is configured and started before the
 * trace is fetched, and the marker is put on its trace before it searches.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>

#include "examples/client.h"
#include "examples/measurements.h"
#include "mervon/edgegsm.h"

namespace {

constexpr size_t kPlotWidth = 71;

/// One column for every few symbols, as high as the worst of them.
std::string Plot(const std::vector<double>& values) {
    static const char* const levels[] = {"▁", "▂", "▃", "▄", "▅", "▆", "▇", "█"};
    const double highest = *std::max_element(values.begin(), values.end());
    // Rounds up so that the plot never exceeds 71 columns: 142 values give a step of 2 and 71
    // columns, 143 give a step of 3 and 48 columns.
    const size_t step = (values.size() + kPlotWidth - 1) / kPlotWidth;
    std::string plot;
    for (size_t i = 0; i < values.size(); i += step) {
        const auto end = values.begin() + static_cast<ptrdiff_t>(std::min(i + step, values.size()));
        const double column = *std::max_element(values.begin() + static_cast<ptrdiff_t>(i), end);
        // The highest column gives 8, which the clamp brings down to the last index, 7. When the
        // highest value is 0 the lowest bar is used instead of dividing by it.
        plot += levels[highest > 0 ? std::clamp(static_cast<int>(column / highest * 8), 0, 7) : 0];
    }
    return plot;
}

double Rms(const std::vector<double>& values) {
    // The start value 0.0 makes the sum a double; a plain 0 would cut it to an integer at each
    // step.
    return std::sqrt(std::inner_product(values.begin(), values.end(), values.begin(), 0.0) /
                     static_cast<double>(values.size()));
}

double Percentile95(std::vector<double> values) {
    // The values are a copy because nth_element reorders them. Of 142 values the place is index
    // 134, so seven values are equal to the result or above it.
    const auto place = values.begin() + static_cast<ptrdiff_t>(values.size() * 95 / 100);
    std::nth_element(values.begin(), place, values.end());
    return *place;
}

}  // namespace

void MeasureEdgeEvm(const ComPtr<IMervon>& host) {
    const auto evm = Get(Select<IMervonEdgeGSM>(host, "EdgeGSM"), &IMervonEdgeGSM::get_EdgeEVM);
    const auto average = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Average);
    const auto limits = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Limits);
    const auto traces = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Traces);
    const auto marker = Get(evm, &IMervonEdgeGSMEdgeEVM::get_Marker);

    Check(evm->Configure());
    Check(average->put_Count(10));
    Check(average->put_Enabled(VARIANT_TRUE));
    Check(evm->put_LimitTestEnabled(VARIANT_TRUE));
    Check(traces->Initiate());

    const auto trace = Get(traces, &IMervonEdgeGSMEdgeEVMTraces::get_Item, Bstr("EVMError").Get());
    const std::vector<double> errors = Get(trace, &IMervonEdgeGSMEdgeEVMTrace::Fetch);
    // Plot, Rms and Percentile95 need at least one value, as they dereference an element or divide
    // by the count.
    if (errors.empty()) throw std::runtime_error("The analyzer has measured no symbols.");
    Check(marker->ConfigureEnabled(VARIANT_TRUE, MervonEdgeGSMEdgeEVMTraceEVM));
    Check(marker->Search(MervonEdgeGSMMarkerSearchTypeMax));
    double symbol = 0, peak = 0;
    Check(marker->Query(&symbol, &peak));

    std::printf("EDGE error vector magnitude, %d averages\n\n",
                Get(average, &IMervonEdgeGSMEdgeEVMAverage::get_Count));
    std::printf("  %s\n  over the %zu symbols of a burst\n\n", Plot(errors).c_str(), errors.size());
    std::printf("                     result    limit\n");
    std::printf("  RMS               %5.2f %%   %5.2f %%\n", Rms(errors),
                Get(limits, &IMervonEdgeGSMEdgeEVMLimits::get_RMSEVMNormalBTS));
    std::printf("  95 %% stay below   %5.2f %%   %5.2f %%\n", Percentile95(errors),
                Get(limits, &IMervonEdgeGSMEdgeEVMLimits::get_EVMP95NormalBTS));
    std::printf("  Peak              %5.2f %%   %5.2f %%   marker 1, symbol %.0f\n\n", peak,
                Get(limits, &IMervonEdgeGSMEdgeEVMLimits::get_PeakEVMNormalBTS), symbol);
    std::printf("  Limit test: %s\n", Get(evm, &IMervonEdgeGSMEdgeEVM::get_LimitFail) ? "FAILED" : "passed");
}
