// The sweeps find a place where another task must not come in.

#include "steps.h"

#include "bench/controller.h"

#include <gtest/gtest.h>

namespace sweep
{
namespace
{

TEST(Steps, FindAMissingLock)
{
    bench::Controller plc;
    plc.load({"sample_module"});
    plc.start();
    auto* enters = plc.function<bool(volatile uint8_t*)>("sample_module", "sample_enters");
    Steps steps("Test", {reinterpret_cast<void*>(enters)});
    volatile uint8_t inside = 0;
    int entered = 0;
    std::vector<int> entered_in_trials;
    const auto enter = [&] { entered += enters(&inside); };
    steps.interrupt([&] { inside = 0, entered = 0; }, enter, enter,
                    [&] { entered_in_trials.push_back(entered); });
    // After the call, before it looks, and between the look and the mark.
    EXPECT_EQ(entered_in_trials, (std::vector{1, 1, 2}));
}

} // namespace
} // namespace sweep
