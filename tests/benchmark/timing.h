/// How the benchmarks take times. Figures of different machines compare by the reference loop, which is timed in the same run.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <functional>

inline constexpr int rounds = 7; ///< the best one counts: others had to share the host

inline double best_seconds(const std::function<void()>& work)
{
    double best = 1e9;
    for (int i = 0; i < rounds; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

/// Ten million steps of integer and floating-point work, which no compiler can shorten.
inline void reference_loop()
{
    [[maybe_unused]] volatile double kept = 0;
    uint32_t number = 1;
    double sum = 0;
    for (int i = 0; i < 10'000'000; ++i) {
        number = number * 1664525u + 1013904223u;
        sum = sum * 0.5 + double(number >> 16);
    }
    kept = sum;
}

inline void print_reference_loop()
{
    std::printf("%-36s %8.1f ms\n", "reference loop", best_seconds(reference_loop) * 1000);
}
