/*
 * Runs the W-CDMA adjacent channel power measurement, fetches its spectrum and works out the power
 * of each offset channel relative to the carrier. The limit test is switched on after Configure
 * and before Initiate, and the trace is fetched once the measurement has been started. The channel
 * powers are computed here, while the limits and the verdict come from the driver.
 */
#include <cmath>
#include <cstdio>

#include "examples/client.h"
#include "examples/measurements.h"
#include "mervon/wcdma.h"

namespace {

constexpr double kChannelBandwidth = 3.84e6;

/// A spectrum in dBm per point, with the carrier in its middle.
struct Spectrum {
    std::vector<double> levels;
    double span;

    /// The power in a channel whose middle lies this far from the carrier, in milliwatts.
    double ChannelPower(double offset) const {
        double power = 0;
        for (size_t i = 0; i < levels.size(); ++i) {
            // The points spread evenly from -span/2 to +span/2, both ends included: 1001 points
            // over 25 MHz lie 25 kHz apart, and point 700 is at +5 MHz.
            const double place =
                span * (static_cast<double>(i) / static_cast<double>(levels.size() - 1) - 0.5);
            // Levels in dBm must become milliwatts before they can be added: -20 dBm counts as
            // 0.01.
            if (std::abs(place - offset) <= kChannelBandwidth / 2) power += std::pow(10, levels[i] / 10);
        }
        return power;
    }
};

}  // namespace

void MeasureAdjacentChannelPower(const ComPtr<IMervon>& host) {
    const auto acp = Get(Select<IMervonWCDMA>(host, "WCDMA"), &IMervonWCDMA::get_ACP);
    const auto offsets = Get(acp, &IMervonWCDMAACP::get_OffsetList);
    const auto traces = Get(acp, &IMervonWCDMAACP::get_Traces);

    Check(acp->Configure());
    Check(acp->put_LimitTestEnabled(VARIANT_TRUE));
    Check(traces->Initiate());

    const auto trace = Get(traces, &IMervonWCDMAACPTraces::get_Item, Bstr("Spectrum").Get());
    const Spectrum spectrum{
        Get(trace, &IMervonWCDMAACPTrace::Fetch),
        Get(Get(acp, &IMervonWCDMAACP::get_Frequency), &IMervonWCDMAACPFrequency::get_Span)};
    const std::vector<double> places = Get(offsets, &IMervonWCDMAACPOffsetList::QueryFrequency);
    const std::vector<double> limits = Get(offsets, &IMervonWCDMAACPOffsetList::QueryRelativeLimitCarrier);
    const double carrier = spectrum.ChannelPower(0);

    std::printf("W-CDMA adjacent channel power\n\n");
    std::printf("  Channel       lower        upper        limit\n");
    for (size_t i = 0; i < places.size() && i < limits.size(); ++i) {
        const auto relative = [&](double offset) {
            // The sums are not scaled by the point spacing, which cancels in this ratio; a
            // thousandth of the carrier's power gives -30 dBc.
            return 10 * std::log10(spectrum.ChannelPower(offset) / carrier);
        };
        std::printf("  %4.0f MHz   %6.1f dBc   %6.1f dBc   %6.1f dBc\n", places[i] / 1e6,
                    relative(-places[i]), relative(places[i]), limits[i]);
    }
    std::printf("\n  Limit test: %s\n", Get(acp, &IMervonWCDMAACP::get_LimitFail) ? "FAILED" : "passed");
}
