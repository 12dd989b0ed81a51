// A machine as most are (`printer.h`): a slow task class decides, a fast one calls the blocks of the axes. It prints until the
// operator hits the emergency stop and, some seconds later, the head's drive has an error. Each time he acknowledges and
// starts again.
#include "machine_run.h"
#include "printer.h"

namespace
{

/// What the operator presses, and when, in seconds.
Printer::Buttons pressed_at(double now)
{
    const auto presses = [now](double from, double to) { return now >= from && now < to; };
    return {.start = presses(0.5, 1) || presses(7, 7.5) || presses(14, 14.5),
            .emergency_stop = presses(4, 5),
            .acknowledge = presses(6, 6.5) || presses(13, 13.5)};
}

} // namespace

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    bench::Controller plc;
    Printer printer(plc);
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    // In place of a real fault, the head's drive is told to have one.
    MC_KQ_CommandError_typ fault{.Axis = &printer.head(), .Command = error_command::stop_and_switch_off};
    const auto seconds = [&] { return std::chrono::duration<double>(plc.clock().now()).count(); };
    plc.program(1, [&] {
        printer.call_blocks(plc);
        fault.Execute = seconds() >= 11;
        plc.call(fault);
    });
    plc.program(3, [&] { printer.decide(pressed_at(seconds())); });

    plc.start();
    run.show(plc, [&] { printer.print_status(); });
}
