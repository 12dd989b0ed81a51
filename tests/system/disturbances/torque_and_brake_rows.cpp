// Torque control, load limits, brake and velocity control under disturbances.

#include "disturbances.h"

#include "brake.h"
#include "load_limits.h"
#include "torque_control.h"
#include "velocity_control.h"

namespace disturbances::torque_and_brake_rows
{

// Runs the blocks for torque, load limits, brake and velocity control through disturb. Nearly all
// of them use the simulated drive alone, under the short name declared here; only the brake
// operation leaves the choice of drives at its default. The rows differ mainly in the state they
// start from, such as moving or switched off, and in whether the effect of a block outlives its
// program.
constexpr Drives servo = Drives::simulated;

TEST(Disturbed, MC_TorqueControl)
{
    disturb<MC_TorqueControl_typ>(
        {.inputs = {.Torque = 1, .Velocity = 100}, .drives = servo, .fresh_drive = true});
}

TEST(Disturbed, MC_KQ_TorqueControl)
{
    // This block is started on a moving axis and by its own Start input, so the row has to drive
    // its inputs call by call.
    disturb<MC_KQ_TorqueControl_typ>({.inputs = {.Torque = 1, .PosVelocityLimit = 100, .EventParID = 463},
                                      .drives = servo,
                                      .moving = true,
                                      .each_call = [](MC_KQ_TorqueControl_typ& block, int call) {
                                          // Start and Update are each on for a single call, 12 and
                                          // 18. The six calls between them give the start time to
                                          // take effect before the update comes.
                                          block.Start = call == 12;
                                          block.Update = call == 18;
                                      }});
}

TEST(Disturbed, MC_LimitLoad)
{
    // The limit stays in the drive when the program that set it has gone, and the row says so. The
    // two other load limit blocks below have the same mark.
    disturb<MC_LimitLoad_typ>({.inputs = {.Load = 1, .Direction = load_direction::both},
                               .drives = servo,
                               .fresh_drive = true,
                               .outlives_program = true});
}

TEST(Disturbed, MC_KQ_LimitLoad)
{
    disturb<MC_KQ_LimitLoad_typ>(
        {.inputs = {.Mode = load_limit_mode::add_feed_forward}, .drives = servo, .outlives_program = true});
}

TEST(Disturbed, MC_KQ_LimitLoadCam)
{
    disturb<MC_KQ_LimitLoadCam_typ>(
        {.inputs = {.PosCamIndex = 1, .NegCamIndex = 2}, .drives = servo, .outlives_program = true});
}

TEST(Disturbed, MC_KQ_BrakeOperation)
{
    // The brake is engaged by command while the controller is off, so this row starts switched
    // off.
    disturb<MC_KQ_BrakeOperation_typ>({.inputs = {.Command = brake_command::engage}, .switched_off = true});
}

TEST(Disturbed, MC_KQ_BrakeControl)
{
    disturb<MC_KQ_BrakeControl_typ>({.inputs = {.Command = brake_command::set_up_and_test}, .drives = servo});
}

TEST(Disturbed, MC_KQ_VelocityControl)
{
    disturb<MC_KQ_VelocityControl_typ>({.inputs = {.Mode = velocity_control_mode::coefficient_c0,
                                                   .Acceleration = 1000,
                                                   .Deceleration = 1000},
                                        .drives = servo,
                                        .change_input =
                                            [](MC_KQ_VelocityControl_typ& block, bool changed) {
                                                // Sets the mode both ways, so the same function can
                                                // make the change and take it back to the mode of
                                                // the inputs.
                                                block.Mode = changed ? velocity_control_mode::coefficient_c1
                                                                     : velocity_control_mode::coefficient_c0;
                                            },
                                        .resumes = true});
}

} // namespace disturbances::torque_and_brake_rows
