// The example that shows how a machine stops and starts again, with a program that decides in each task class.

#include "../../machines/printer.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace
{

class PrinterExample : public testing::TestWithParam<int>
{
protected:
    PrinterExample()
    {
        plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});
        plc.program(1, [&] {
            printer.call_blocks(plc);
            plc.call(restart);
        });
        plc.program(GetParam(), [&] { printer.decide(pressed); });
        plc.start();
    }
    ~PrinterExample() override { plc.stop(); }

    bool comes_to_print()
    {
        return plc.run_until([&] { return printer.head().status.speed > 690; }, 20s);
    }
    void press(bool& button)
    {
        button = true;
        plc.run(50ms);
        button = false;
        plc.run(50ms);
    }

    bench::Controller plc;
    Printer printer{plc};
    Printer::Buttons pressed{};
    MC_KQ_NetworkInit_typ restart{.Axis = &printer.head(), .Command = network_command::start};
};

TEST_P(PrinterExample, RunsAgainWhileStartIsHeld)
{
    pressed.start = true;
    for (int stops = 0; stops < 5; ++stops) {
        ASSERT_TRUE(comes_to_print()) << "after " << stops << " stops";
        press(pressed.emergency_stop);
    }
}

/// A drive may be lost at any moment, also while the errors are being acknowledged.
TEST_P(PrinterExample, RunsAgainAfterADriveHasRestarted)
{
    pressed.start = true;
    ASSERT_TRUE(comes_to_print());
    for (int moment = 0; moment < 20; moment += 4) {
        pressed.start = false;
        press(pressed.emergency_stop);
        plc.run(1s);
        restart.Execute = true;
        plc.run(std::chrono::milliseconds(moment));
        press(pressed.acknowledge);
        plc.run(1s);
        restart.Execute = false;
        press(pressed.acknowledge);
        pressed.start = true;
        ASSERT_TRUE(comes_to_print()) << "acknowledged " << moment << " ms after the restart";
    }
}

INSTANTIATE_TEST_SUITE_P(InTaskClass, PrinterExample, testing::Values(1, 2, 3));

} // namespace
