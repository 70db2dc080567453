#pragma once
#include <algorithm>
#include <cmath>
#include <cstdint>
namespace ovx {

// The formulas of the Bayesian filter. Nothing is ever certain: every ratio stays a little above 0 and below 1.
struct BayesianMaths {
    static constexpr double least = 1e-6, most = 0.999999;

    static double clampedRatio(double part, double whole) {
        return part < least ? least : std::clamp(part / std::max(whole, least), least, most);
    }
    // Of a token that was seen so often in so many messages of each kind.
    static double tokenSpamLikelihood(std::uint32_t spamCount, std::uint32_t goodCount, std::uint32_t spamMessages,
                                      std::uint32_t goodMessages, double goodWeight) {
        const double spamRate = clampedRatio(spamCount, std::max(spamMessages, 1u));
        const double goodRate = clampedRatio(goodCount * goodWeight, std::max(goodMessages, 1u));
        return clampedRatio(spamRate, goodRate + spamRate);
    }
    // How far a token is from telling nothing. Without the last digits 0.3 and 0.7 tell the same amount.
    static double interest(double likelihood) { return std::round(std::abs(likelihood - 0.5) * 1e12) / 1e12; }
};

}  // namespace ovx
