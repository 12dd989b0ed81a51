// The blocks that write and run a cam automat of the user program. All write parts of the same one: it waits for the start
// position, runs a cam, changes to a gear and back at signals 1 and 2, and ends at signal 3.

#include "catalogue.h"

#include "../disturbances/held_locks.h"
#include "automat_control.h"

namespace badly_treated
{
namespace
{

/// No coupling block uses these states.
constexpr uint8_t cam_state = 12;
constexpr uint8_t gear_state = 13;

CamAutData_typ user_automat(const WatchedAxis& master, const WatchedAxis& slave)
{
    using namespace automat_event;
    using event_attribute::at_once, event_attribute::at_state_end;
    CamAutData_typ data = {
        .Common = {.Master = master, .StartInterval = 100, .MaxMasterSpeed = master.pace.top_speed}};
    data.State[0].Event[0] = {.Type = start_position, .NextState = cam_state};
    // The factors are the drive's own, since `SetLock` may hold back written ones for as long as it likes.
    data.State[cam_state] = {.CamDataIndex = cam_number::of_automat,
                             .MasterFactor = 1,
                             .SlaveFactor = 1,
                             .Event = {{signal_1, at_state_end, event_action::none, gear_state},
                                       {signal_3, at_state_end, event_action::none, automat_state::end},
                                       {state_end, at_state_end, event_action::none, cam_state},
                                       {before_state, at_once, event_action::none, cam_state}}};
    data.State[gear_state] = {.CamDataIndex = cam_index::line,
                              .MasterFactor = 200 * static_cast<int32_t>(master.setup.units),
                              .SlaveFactor = 100 * static_cast<int32_t>(slave.setup.units),
                              .Event = {{signal_2, at_state_end, event_action::none, cam_state},
                                        {state_end, at_state_end, event_action::none, gear_state},
                                        {before_state, at_once, event_action::none, gear_state}}};
    return data;
}

/// An automat runs on in the drive after another block has taken its slave, and the outputs go on telling where it is.
std::optional<Relation> automat_relation(const WatchedAxis& slave, bool valid, uint8_t state)
{
    // One whose common part has been reset has no master, and its slave stands.
    if (!valid || state != cam_state || !follows_user_automat(*slave.axis.axis) ||
        !has_whole_automat(*slave.axis.axis, {cam_state}))
        return std::nullopt;
    // A block in a slow task may miss that a new start has gone through the state in which the slave waits.
    return Relation{.slave_factor = 1,
                    .cam = &cam_in_drive(cam_number::of_automat),
                    .command = command_number(*slave.axis.axis)};
}

void add_writers(Catalogue& all, const std::shared_ptr<CamAutData_typ>& data)
{
    Dice& dice = all.dice;
    const WatchedAxis& master = all.master;
    constexpr Traits ends = {.ends = true};
    const auto any_gear_factor = [&dice, units = static_cast<int32_t>(all.slave.setup.units)] {
        return dice.of({-100, 100, 200}) * units;
    };
    all.add<MC_KQ_InitAutData_typ>(
        {.StateSelect = automat_select::all, .EventSelect = automat_select::all, .AutData = data.get()},
        {.traits = ends, .choose_inputs = [=, &dice, &master](auto& block) {
             data->Common.StartPosition = position_near(master, dice);
             data->State[gear_state].SlaveFactor = any_gear_factor();
             block.LockMode = dice.of({automat_lock::none, automat_lock::until_next_state});
             block.Force = dice.one_in(3);
         }});
    all.add<MC_KQ_InitAutPar_typ>({.MaxMasterSpeed = all.pace.top_speed},
                                  {.traits = ends, .choose_inputs = [&dice, &master](auto& block) {
                                       block.StartPosition = position_near(master, dice);
                                       block.StartInterval = dice.between(50, 200);
                                   }});
    all.add<MC_KQ_InitAutState_typ>(
        {.StateIndex = gear_state,
         .CamDataIndex = cam_index::line,
         .MasterFactor = 200 * static_cast<int32_t>(master.setup.units)},
        {.traits = ends, .choose_inputs = [=](auto& block) { block.SlaveFactor = any_gear_factor(); }});
    all.add<MC_KQ_InitAutEvent_typ>({.StateIndex = cam_state},
                                    {.traits = ends, .choose_inputs = [data, &dice](auto& block) {
                                         block.EventIndex = static_cast<uint8_t>(dice.below(4));
                                         const CamAutEvent_typ& event =
                                             data->State[cam_state].Event[block.EventIndex];
                                         block.Type = event.Type;
                                         block.Attribute = event.Attribute;
                                         block.NextState = event.NextState;
                                     }});
    // A gear that has been reset is one to one in drive units, which may be too fast for the slave.
    const bool may_reset_gear =
        master.pace.top_speed * static_cast<float>(master.setup.units) <= all.slave.setup.speed_limit;
    all.add<MC_KQ_ResetAutPar_typ>(
        {}, {.traits = ends, .choose_inputs = [&dice, may_reset_gear](auto& block) {
                 using namespace automat_select;
                 block.ResetSelect = may_reset_gear
                                         ? dice.of({reset_select(gear_state, none),
                                                    reset_select(automat_select::all, common_part)})
                                         : reset_select(none, common_part);
             }});
}

} // namespace

void add_automat(Catalogue& all)
{
    const auto data = std::make_shared<CamAutData_typ>(user_automat(all.master, all.slave));
    const WatchedAxis& slave = all.slave;
    const auto waits = [&slave, old_pass = std::make_shared<OldPass>(all.master)](const auto& block) {
        return old_pass->may_wait(slave.state() == plcopen_state::synchronized_motion, block.Start,
                                  block.Restart);
    };
    add_writers(all, data);

    using Control = MC_KQ_AutControl_typ;
    all.add<Control>({.AutData = data.get()},
                     {.traits = {Role::couples_on_command},
                      .choose_inputs =
                          [data, &dice = all.dice, &master = all.master](auto& block) {
                              data->Common.StartPosition = position_near(master, dice);
                              block.InitAutData |= !block.Busy; // it starts nothing without data
                          },
                      .buttons = {&Control::Start, &Control::InitAutData, &Control::Signal1,
                                  &Control::Signal2, &Control::Signal3, &Control::Stop, &Control::Restart},
                      .relation =
                          [&slave, waits](const auto& block) {
                              return automat_relation(slave, !waits(block) && block.Valid,
                                                      block.ActualStateIndex);
                          }});
    using Command = MC_KQ_AutCommand_typ;
    all.add<Command>(
        {.LockMode = automat_lock::until_next_state},
        {.traits = {Role::couples_on_command},
         .buttons = {&Command::Start, &Command::Start, &Command::SetSignal1, &Command::SetSignal2,
                     &Command::SetSignal3, &Command::ResetSignal3, &Command::Halt, &Command::Restart,
                     &Command::Stop, &Command::SetLock},
         // Behind a coupling one written part is enough for a start, but what the others hold is not the user's.
         .each_call =
             [&slave](auto& block) {
                 block.Start &= has_whole_automat(*slave.axis.axis, {cam_state, gear_state});
             },
         .relation =
             [&slave, waits](const auto& block) {
                 return automat_relation(slave, !waits(block) && block.Valid && block.InCam,
                                         block.ActualStateIndex);
             }});
    all.add<MC_KQ_ReadAutPosition_typ>({}, {.traits = {.ends = true}});
    all.add<MC_KQ_CheckAutCompensation_typ>({.Mode = compensation_check::least_master_distance,
                                             .MaxMasterSpeed = all.pace.top_speed,
                                             .CompSlaveDistance = 100},
                                            {.traits = {.ends = true}});
}

} // namespace badly_treated
