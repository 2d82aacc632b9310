/*
 * Gives the built-in analyzer fixed replies, so that the measurements can run without an
 * instrument. Symbol errors and a carrier spectrum are drawn from one shared noise generator, the
 * errors first, so their values depend on that order of calls. The marker's replies are taken from
 * the same errors that the trace query returns, which keeps the two in agreement.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "examples/measurements.h"

namespace {

constexpr size_t kSymbols = 142;
constexpr size_t kSpectrumPoints = 1001;
constexpr double kSpan = 25e6;

/// The same noise in every run.
std::mt19937 noise{1};

std::vector<double> SymbolErrors() {
    std::normal_distribution<double> error(0, 1.1);
    std::vector<double> errors(kSymbols);
    // The length of a vector whose two parts have a deviation of 1.1 is never negative and has an
    // RMS of about 1.56.
    std::ranges::generate(errors, [&] { return std::hypot(error(noise), error(noise)); });
    return errors;
}

/// A carrier of 3.84 MHz with shoulders that fall off to both sides.
std::vector<double> CarrierSpectrum() {
    std::normal_distribution<double> ripple(0, 0.6);
    std::vector<double> levels(kSpectrumPoints);
    for (size_t i = 0; i < levels.size(); ++i) {
        const double offset = std::abs(static_cast<double>(i) / (kSpectrumPoints - 1) - 0.5) * kSpan;
        // From 2 MHz outwards the level drops 1 dB every 400 kHz: -76.25 at 5 MHz, -88.75 at 10
        // MHz, and the floor of -90 from 10.5 MHz on.
        const double shape = offset < 2e6 ? -22 : std::max(-90.0, -70 - (offset - 2.5e6) / 4e5);
        levels[i] = shape + ripple(noise);
    }
    return levels;
}

}  // namespace

void ConnectSignals(Analyzer& analyzer) {
    analyzer.Answer("*IDN?", "Tarvik Technologies,R6140W,MY00000001,A.01.02");
    analyzer.Answer("*OPT?", "QZT");
    analyzer.Answer("INST:SEL?", "SA");
    analyzer.Answer("INST:CAT?", "\"SA 1,BASIC 8,WCDMA 9,EDGEGSM 13\"");
    analyzer.Answer("CALC:CLIM:FAIL?", "0");

    const std::vector<double> errors = SymbolErrors();
    const auto peak = std::ranges::max_element(errors);
    analyzer.Answer("SENS:EEVM:AVER:COUN?", "10");
    analyzer.Answer("FETC:EEVM2?", RealBlock(errors));
    analyzer.Answer("CALC:EEVM:MARK1:X?", std::to_string(peak - errors.begin()));
    analyzer.Answer("CALC:EEVM:MARK1:Y?", std::to_string(*peak));
    analyzer.Answer("CALC:EEVM:LIM:BTS:NORM:REVM?", "7");
    analyzer.Answer("CALC:EEVM:LIM:BTS:NORM:EVMP95?", "11");
    analyzer.Answer("CALC:EEVM:LIM:BTS:NORM:PEVM?", "22");

    analyzer.Answer("SENS:ACP:FREQ:SPAN?", std::to_string(kSpan));
    analyzer.Answer("FETC:ACP4?", RealBlock(CarrierSpectrum()));
    analyzer.Answer("ACP:OFFS1:LIST?", "5000000,10000000");
    analyzer.Answer("ACP:OFFS1:LIST:RCAR?", "-44.2,-49.2");
}
