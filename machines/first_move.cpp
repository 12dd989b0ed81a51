// Switches an emulated axis on, homes it and moves it to 5000.
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "motion_blocks.h"

#include <cstdio>

int main()
{
    using namespace bench;
    Controller plc;                            // a whole controller
    auto& axis = emulated_axis(plc, "gAxis1"); // its drive is emulated: no hardware is needed
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    MC_Power_typ power{.Axis = &axis, .Enable = true};
    MC_Home_typ home{.Axis = &axis};
    MC_MoveAbsolute_typ move{
        .Axis = &axis, .Position = 5000, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    plc.program(2, [&] { // called in every cycle of task class 2
        plc.call(power);
        home.Execute = power.Status;
        plc.call(home);
        move.Execute = home.Done;
        plc.call(move);
    });
    plc.start();

    const bool arrived = plc.run_until([&] { return move.Done; }, 20s);
    std::printf("The axis stands at %d.\n", int(axis.status.position));
    return arrived ? 0 : 1;
}
