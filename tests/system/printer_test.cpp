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

    void press_start_and_hold()
    {
        pressed.start = false;
        plc.run(50ms);
        pressed.start = true;
    }

    bench::Controller plc;
    Printer printer{plc};
    Printer::Buttons pressed{};
    MC_KQ_NetworkInit_typ restart{.Axis = &printer.head(), .Command = network_command::start};
};

/// Neither the end of a stop nor an acknowledgement starts it while the button is held.
TEST_P(PrinterExample, RunsAgainWhenStartIsPressedAnew)
{
    for (int stops = 0; stops < 5; ++stops) {
        press_start_and_hold();
        ASSERT_TRUE(comes_to_print()) << "after " << stops << " stops";
        press(pressed.emergency_stop);
        press(pressed.acknowledge);
        plc.run(1s);
        EXPECT_EQ(printer.head().plcopen_state, plcopen_state::disabled);
    }
}

/// A drive may be lost at any moment, also while the errors are being acknowledged.
TEST_P(PrinterExample, RunsAgainAfterADriveHasRestarted)
{
    press_start_and_hold();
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
        press_start_and_hold();
        ASSERT_TRUE(comes_to_print()) << "acknowledged " << moment << " ms after the restart";
    }
}

INSTANTIATE_TEST_SUITE_P(InTaskClass, PrinterExample, testing::Values(1, 2, 3));

} // namespace
