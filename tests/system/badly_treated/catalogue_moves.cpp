// The blocks that move or stop a single axis.

#include "catalogue.h"

#include "cyclic_moves.h"
#include "event_moves.h"
#include "jog.h"
#include "moves.h"
#include "power_and_status.h"

namespace badly_treated
{
namespace
{

// Registers with a catalogue the blocks that move, jog, halt, stop or reset an axis, each with
// fixed inputs, traits and callbacks that draw new inputs or judge outputs. add_moves gives master
// and slave the same basic set, then adds absolute moves, jogs and, for a real slave, moves with a
// trigger. add_event_and_cyclic_moves adds moves started by an event, the source of that event,
// and moves with cyclic set values. The callbacks hold the catalogue's dice, pace and axes by
// reference, so the catalogue must outlive them.
void add_moves_of(Catalogue& all, WatchedAxis& axis)
{
    Dice& dice = all.dice;
    all.add<MC_MoveVelocity_typ>(
        {.Axis = axis}, {.traits = {Role::moves}, .choose_inputs = [&dice, &pace = axis.pace](auto& block) {
                             block.Velocity = pace.any_speed(dice);
                             block.Direction =
                                 dice.one_in(5) ? move_direction::negative : move_direction::positive;
                         }});
    all.add<MC_MoveAdditive_typ>({.Axis = axis, .Velocity = all.pace.top_speed},
                                 {.traits = {Role::moves}, .choose_inputs = [&dice](auto& block) {
                                      block.Distance = dice.between(-200, 500);
                                  }});
    all.add<MC_Halt_typ>({.Axis = axis}, {.traits = {Role::halts_or_jogs, true}});
    all.add<MC_Stop_typ>({.Axis = axis}, {.traits = {Role::stops, true}});
    all.add<MC_Reset_typ>({.Axis = axis});
    // The position is judged only once the axis has rested for more than two cycles, because a
    // value read during motion may lag behind. An empty text means that all is well.
    all.add<MC_ReadActualPosition_typ>({.Axis = axis}, {.check = [&axis](const auto& block) {
                                           const bool wrong = block.Valid && axis.cycles_at_rest() > 2 &&
                                                              !axis.is_at(block.Position);
                                           return wrong ? "shows " + std::to_string(block.Position) : "";
                                       }});
}

/// The set values come from the NC task class.
template <class Block>
void add_cyclic_position(Catalogue& all, const Block& inputs)
{
    all.add<Block>(inputs, {.traits = {.role = Role::moves, .task_class = 1},
                            .choose_inputs =
                                [&slave = all.slave, &dice = all.dice](auto& block) {
                                    block.CyclicPosition = {static_cast<int32_t>(position_near(slave, dice))};
                                },
                            .each_call =
                                [&slave = all.slave](auto& block) {
                                    auto& [whole, fraction] = block.CyclicPosition;
                                    ++whole;
                                    // On a periodic axis the set value must stay below the period.
                                    // With a period of 1000, 999.25 becomes 1000.25, beyond is
                                    // 0.25, and the motion goes on from whole 0 and fraction 0.25.
                                    // Without a period it simply counts on.
                                    if (const double beyond = whole + fraction - slave.period();
                                        slave.setup.period != 0 && beyond >= 0) {
                                        whole = static_cast<int32_t>(beyond);
                                        // This needs the new whole, so it must come after the line
                                        // above.
                                        fraction = static_cast<float>(beyond - whole);
                                    }
                                }});
}

template <class Block>
void add_cyclic_velocity(Catalogue& all, const Block& inputs)
{
    all.add<Block>(inputs, {.traits = {.role = Role::moves, .task_class = 1},
                            .choose_inputs = [&dice = all.dice, &pace = all.pace](auto& block) {
                                // The factor lies between -0.5 and 0.5, so at a top speed of 2000
                                // the velocity stays within -1000 and 1000.
                                block.Velocity = dice.between(-50, 50) / 100 * pace.top_speed;
                            }});
}

// Callers must name Block, since it cannot be deduced from a lambda passed as a std::function. The
// lambda sets only what is special to one kind of jog.
template <class Block>
void add_jog(Catalogue& all, std::function<void(Block&)> choose_inputs)
{
    all.add<Block>({.Velocity = all.pace.top_speed / 2},
                   {.traits = {Role::halts_or_jogs},
                    .choose_inputs = std::move(choose_inputs),
                    .buttons = {&Block::JogPositive, &Block::JogNegative}});
}

/// Only a real axis has these.
void add_moves_with_trigger(Catalogue& all)
{
    Dice& dice = all.dice;
    constexpr TriggerInput_typ trigger = {.EventSource = trigger_source::trigger1};
    // The last lambda below copies this value; a reference to the local would dangle once the
    // function has returned.
    const float speed = all.pace.top_speed;
    all.add<MC_KQ_MoveAbsoluteTriggStop_typ>(
        {.TriggerInput = trigger, .Velocity = speed, .Direction = move_direction::shortest_way},
        {.traits = {Role::moves, true}, .choose_inputs = [&dice, &slave = all.slave](auto& block) {
             block.Position = position_near(slave, dice);
             block.TriggerDistance = dice.between(0, 100);
         }});
    all.add<MC_KQ_MoveAdditiveTriggStop_typ>(
        {.TriggerInput = trigger, .Velocity = speed},
        {.traits = {Role::moves, true}, .choose_inputs = [&dice](auto& block) {
             block.Distance = dice.between(-200, 500);
             block.TriggerDistance = dice.between(0, 100);
         }});
    all.add<MC_KQ_MoveVelocityTriggStop_typ>(
        {.TriggerInput = trigger}, {.traits = {Role::moves}, .choose_inputs = [&dice, speed](auto& block) {
                                        // The range starts at 8 percent, so the axis is never told
                                        // to stand still or go backwards.
                                        block.Velocity = dice.between(8, 100) / 100 * speed;
                                        block.TriggerDistance = dice.between(0, 100);
                                    }});
}

} // namespace

void add_moves(Catalogue& all)
{
    add_moves_of(all, all.master);
    add_moves_of(all, all.slave);

    WatchedAxis& slave = all.slave;
    // Starts as false. It is held by pointer because the lambda below has a const call operator
    // and its copies must share one memory.
    const auto was_done = std::make_shared<bool>();
    all.add<MC_MoveAbsolute_typ>(
        {.Velocity = all.pace.top_speed, .Direction = move_direction::shortest_way},
        {.traits = {Role::moves, true},
         .choose_inputs = [&slave,
                           &dice = all.dice](auto& block) { block.Position = position_near(slave, dice); },
         .check =
             [&slave, was_done](const auto& block) {
                 // True only in the call where Done rises: for Done of 0, 1, 1, 0, 1 that is the
                 // second and the fifth. The exchange must stand first, or the short circuit would
                 // skip it while Done is off and no later arrival would be noticed.
                 const bool arrives = !std::exchange(*was_done, block.Done) && block.Done;
                 const bool astray = slave.position_counts() && !slave.is_at(block.Position);
                 return arrives && astray ? "is done, but not at " + std::to_string(block.Position) : "";
             }});
    if (slave.is_real())
        add_moves_with_trigger(all);
    add_jog<MC_KQ_JogVelocity_typ>(all, [](auto&) {});
    add_jog<MC_KQ_JogLimitPosition_typ>(all, [&slave, &dice = all.dice](auto& block) {
        block.FirstPosition = position_near(slave, dice);
        block.LastPosition = position_near(slave, dice);
    });
    if (slave.setup.period != 0)
        add_jog<MC_KQ_JogTargetPosition_typ>(all, [&slave, &dice = all.dice](auto& block) {
            block.TargetPosition = position_near(slave, dice);
            block.GoToTarget = dice.one_in(2);
        });
}

void add_event_and_cyclic_moves(Catalogue& all)
{
    Dice& dice = all.dice;
    // All the event moves below wait for the same edge, which add_event_source brings about with
    // every second value it writes.
    constexpr EventInput_typ event = {event_variable, trigger_edge::rising};
    constexpr Traits repeats = {.role = Role::moves, .done_beside_busy = true};
    const auto choose_mode = [&dice](auto& block) {
        using namespace event_move_mode;
        block.Mode = dice.of({once, after_each_movement, always});
    };
    // The default capture copies choose_mode into the callback, since the local lambda is gone
    // when the callback runs.
    all.add<MC_KQ_EventMoveAbsolute_typ>(
        {.EventInput = event, .Velocity = all.pace.top_speed, .Direction = move_direction::shortest_way},
        {.traits = repeats, .choose_inputs = [=, &dice, &slave = all.slave](auto& block) {
             block.Position = position_near(slave, dice);
             choose_mode(block);
         }});
    all.add<MC_KQ_EventMoveAdditive_typ>(
        {.EventInput = event, .Distance = 150, .Velocity = all.pace.top_speed},
        {.traits = repeats, .choose_inputs = choose_mode});
    all.add<MC_KQ_EventMoveVelocity_typ>(
        {.EventInput = event, .Velocity = all.pace.top_speed / 4},
        {.traits = {Role::moves}, .choose_inputs = [&dice](auto& block) {
             block.Mode = dice.of({event_move_mode::once, event_move_mode::always});
         }});
    // Without this block nothing added here would change event_variable, and the event moves would
    // have no edge to start on.
    add_event_source(all);

    add_cyclic_position(all, MC_KQ_MoveCyclicPosition_typ{.Velocity = all.pace.top_speed});
    add_cyclic_position(
        all, MC_KQ_MoveCyclicPositionExt_typ{.Velocity = all.pace.top_speed, .DisableOverride = 1});
    add_cyclic_velocity(all, MC_KQ_MoveCyclicVelocity_typ{});
    add_cyclic_velocity(all, MC_KQ_MoveCyclicVelocityExt_typ{.UseStopCommand = 1});
}

} // namespace badly_treated
