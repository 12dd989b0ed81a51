// A slave follows its master at 3 : 2, on a drive of its own. While both run, the phase is shifted by 400 master units and
// back again, which puts the slave 600 units ahead.
#include "machine_run.h"
#include "motion_blocks.h"
#include "powered_axis.h"

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    bench::Controller plc;
    PoweredAxis master(plc, "gMaster"), slave(plc, "gSlave");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    MC_GearIn_typ gear{
        .Master = &master.axis, .Slave = &slave.axis, .RatioNumerator = 3, .RatioDenominator = 2};
    MC_MoveVelocity_typ drive{
        .Axis = &master.axis, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    MC_Phasing_typ shift{.Master = &master.axis,
                         .Slave = &slave.axis,
                         .PhaseShift = 400,
                         .Velocity = 200,
                         .Acceleration = 400};
    int shifts = 0;

    plc.program(2, [&] {
        const bool master_ready = master.process();
        gear.Execute = slave.process() && master_ready;
        plc.call(gear);
        drive.Execute = gear.InGear;
        plc.call(drive);

        // `Execute` falls for one cycle after each shift: the next one needs a rising edge.
        if (shift.Done) {
            ++shifts;
            shift.PhaseShift = shift.PhaseShift == 0 ? 400 : 0;
        }
        shift.Execute = drive.InVelocity && !shift.Done;
        plc.call(shift);
    });

    plc.start();
    run.show(plc, [&] {
        std::printf("master %7d   slave %7d   ahead by %4d   shifts %d", master.position(), slave.position(),
                    slave.position() - master.position() * 3 / 2, shifts);
    });
}
