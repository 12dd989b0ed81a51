// The blocks that need a servo drive: torque, load limits, velocity control, brake, power meter and digital outputs.

#include "catalogue.h"

#include "brake.h"
#include "cam_switches.h"
#include "digital_io.h"
#include "load_limits.h"
#include "power_meter.h"
#include "torque_control.h"
#include "velocity_control.h"

#include <bit>

namespace badly_treated
{
namespace
{

// Registers the blocks for servo drives with a catalogue, each with its fixed inputs and, where
// needed, callbacks that draw new ones and buttons to operate. add_servo_blocks is the entry and
// leaves the load limits to add_load_limits. The random choices come from the catalogue's dice,
// held by reference, so the catalogue must outlive the callbacks. No block here brings a check of
// its own.
void add_load_limits(Catalogue& all)
{
    Dice& dice = all.dice;
    // Two instances draw their directions independently, so they can limit the same direction at
    // once.
    for (int instance = 0; instance < 2; ++instance)
        all.add<MC_LimitLoad_typ>({.Load = 1}, {.choose_inputs = [&dice](auto& block) {
                                      using namespace load_direction;
                                      block.Direction = dice.of({positive, negative, both});
                                  }});
    using Limit = MC_KQ_LimitLoad_typ;
    all.add<Limit>(
        {}, {.choose_inputs =
                 [&dice](auto& block) {
                     block.PosAccelTorque = dice.between(1, 3);
                     // A new mode is drawn only while the block is not busy, whereas the torque
                     // above changes with every choice of inputs.
                     if (!block.Busy)
                         block.Mode = dice.of({load_limit_mode::standard, load_limit_mode::add_feed_forward});
                 },
             .buttons = {&Limit::Update}});
    using CamLimit = MC_KQ_LimitLoadCam_typ;
    all.add<CamLimit>(
        {.PosCamIndex = cam_number::line},
        {.choose_inputs = [&dice](auto& block) { block.NegCamIndex = static_cast<uint16_t>(dice.below(3)); },
         .buttons = {&CamLimit::Update}});
}

} // namespace

void add_servo_blocks(Catalogue& all)
{
    Dice& dice = all.dice;
    const auto choose_torque = [&dice](auto& block) { block.Torque = dice.between(-3, 3); };
    all.add<MC_TorqueControl_typ>({.Velocity = all.pace.top_speed / 4},
                                  {.traits = {Role::moves}, .choose_inputs = choose_torque});
    using Torque = MC_KQ_TorqueControl_typ;
    all.add<Torque>({.PosVelocityLimit = all.pace.top_speed / 4, .NegVelocityLimit = -all.pace.top_speed / 4},
                    {.traits = {Role::moves},
                     .choose_inputs =
                         [=, &dice](auto& block) {
                             // The default capture has copied choose_torque, since the local one
                             // is gone when this callback runs.
                             choose_torque(block);
                             block.EventParID = dice.one_in(3) ? event_variable : 0;
                         },
                     .buttons = {&Torque::Start, &Torque::Update}});
    using Velocity = MC_KQ_VelocityControl_typ;
    // ProportionalGain is an integer that carries the bits of a float: bit_cast turns 4.F into
    // 0x40800000, whereas a plain conversion would give 4.
    all.add<Velocity>({.Velocity = all.pace.top_speed / 4,
                       .Mode = velocity_control_mode::coefficient_c0,
                       .ProportionalGain = std::bit_cast<uint32_t>(4.F)},
                      {.traits = {Role::moves}, .buttons = {&Velocity::SetGains}});
    add_load_limits(all);

    all.add<MC_KQ_BrakeControl_typ>(
        {}, {.choose_inputs = [&dice](auto& block) {
            using namespace brake_command;
            block.Command = dice.of({engage, release, set_up_and_test, read_status});
        }});
    using Meter = MC_KQ_PowerMeter_typ;
    all.add<Meter>({.Mode = power_meter_mode::drive_mode_1, .IntervalTime = 100},
                   {.buttons = {&Meter::Trigger}});
    all.add<MC_ReadActualTorque_typ>({});

    all.add<MC_ReadDigitalInput_typ>({.Slot = io_slot, .InputNumber = 1});
    all.add<MC_WriteDigitalOutput_typ>({.Slot = io_slot, .OutputNumber = 3}, {.traits = {.ends = true}});
    using Switch = MC_DigitalCamSwitch_typ;
    // Only the lowest bit of the mask is set, and only the first switch gets a last position, here
    // 20.
    all.add<Switch>({.Axis = all.master,
                     .Switches = {.LastOnPosition = {20}},
                     .Outputs = {all.slave, io_slot, 5},
                     .EnableMask = 1},
                    {.buttons = {&Switch::UpdateSwitches, &Switch::UpdateTrackOptions}});
}

} // namespace badly_treated
