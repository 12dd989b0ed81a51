// What a maintainer reads when a machine does not do what it should.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "network_trace_printer.h"
#include "power_and_status.h"
#include "touch_probes.h"

#include <cstdlib>
#include <gmock/gmock.h>

using namespace std::chrono_literals;

namespace
{

// Captures the printed network trace as a string and checks what it says once the drive has been
// spoken to. Each test loads the modules, runs a block in task class 2, waits for it to get going
// and only then prints; a trace taken before that would lack the expected writes.
std::string printed_trace()
{
    char* text = nullptr;
    size_t size = 0;
    std::FILE* file = open_memstream(&text, &size);
    test_support::print_network_trace(50, file);
    // The stream brings text and size up to date when it is flushed or closed, so it is closed
    // before text is read. The buffer belongs to the caller, who frees it after the copy.
    std::fclose(file);
    const std::string result = text;
    std::free(text);
    return result;
}

} // namespace

TEST(NetworkTracePrinter, NamesTheBlockAndWhatItHasHadWrittenToTheDrive)
{
    bench::Controller plc;
    auto& axis = bench::emulated_axis(plc, "gAxis1");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(power); });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s));

    const std::string text = printed_trace();
    EXPECT_THAT(text, testing::HasSubstr("node  1  FB_MC_Power: ncCONTROLLER, ncSWITCH_ON"));
    EXPECT_THAT(text, testing::HasSubstr("node  1  write 93 \"CTRL Controller: Command\" 02 01"));
    plc.stop();
}

/// The blocks in a drive have numbers of their own, and no names.
TEST(NetworkTracePrinter, ShowsParametersWithoutAName)
{
    bench::Controller plc;
    auto& axis = bench::emulated_axis(plc, "gAxis1");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    MC_TouchProbe_typ probe{
        .Axis = &axis,
        .TriggerInput = {trigger_source::trigger1, trigger_edge::rising, probe_position::actual, 1}};
    plc.program(2, [&] {
        // Execute rises only when the network is initialised, so the block gets its edge with a
        // drive that answers.
        probe.Execute = axis.network.initialised != 0;
        plc.call(probe);
    });
    plc.start();
    plc.run(5s);
    ASSERT_TRUE(probe.Busy) << probe.ErrorID;
    EXPECT_THAT(printed_trace(), testing::ContainsRegex("node  1  write [0-9]+ \"\""));
    plc.stop();
}
