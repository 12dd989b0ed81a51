// What a maintainer reads when a machine does not do what it should.

#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "network_trace_printer.h"
#include "power_and_status.h"

#include <cstdlib>
#include <gmock/gmock.h>

using namespace std::chrono_literals;

TEST(NetworkTracePrinter, NamesTheBlockAndWhatItHasHadWrittenToTheDrive)
{
    bench::Controller plc;
    auto& axis = bench::emulated_axis(plc, "gAxis1");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
    MC_Power_typ power{.Axis = &axis, .Enable = true};
    plc.program(2, [&] { plc.call(power); });
    plc.start();
    ASSERT_TRUE(plc.run_until([&] { return power.Status; }, 10s));

    char* text = nullptr;
    size_t size = 0;
    std::FILE* file = open_memstream(&text, &size);
    test_support::print_network_trace(50, file);
    std::fclose(file);
    EXPECT_THAT(text, testing::HasSubstr("node  1  FB_MC_Power: ncCONTROLLER, ncSWITCH_ON"));
    EXPECT_THAT(text, testing::HasSubstr("node  1  write 93 \"CTRL Controller: Command\" 02 01"));
    std::free(text);
    plc.stop();
}
