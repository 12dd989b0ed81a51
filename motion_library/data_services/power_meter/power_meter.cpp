// MC_KQ_PowerMeter. The drive's meter is triggered through a drive block: a VAR that holds the block's input, or a CMP that
// watches a parameter.

#include "power_meter.h"

#include "data_services/power_meter/meter_slots.h"
#include "frame/block_frame.h"
#include "frame/cyclic_data/slots.h"
#include "frame/cyclic_data/values.h"
#include "frame/drive_block_modes.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>

namespace motion_library::power_meter
{

namespace
{

using Meter = MC_KQ_PowerMeter_typ;
using Call = BlockCall<Meter>;

// The order counts: step() sends a block that is no longer enabled away from every state below
// switching_off, so the two states of the end have to stay the last ones.
enum State : uint8_t
{
    configuring = 1,
    waiting_for_configuration,
    waiting_for_new_values,
    measuring,
    waiting_for_trigger,
    switching_off,
    waiting_for_off
};

constexpr uint8_t drive_types_with_meter[] = {5, 6, 8, 9};
constexpr uint8_t modes[] = {1, 2, 4, 5, 9, 10, 12, 13};
constexpr uint16_t shortest_interval = 20; ///< ms
// In µs this is 60,000,000, which the 32 bits of the observation period hold.
constexpr uint16_t longest_interval = 60'000;
constexpr uint32_t us_per_ms = 1000;
// Stands in as the observation period for the modes without an interval.
constexpr uint32_t longest_period = 600'000'000; ///< µs
constexpr uint32_t meter_off = 0;
// Neither 0 nor 1. Since it is not 0, measure() takes it for a level that still has to fall, and
// send_trigger() sends a 0 before any 1.
constexpr uint8_t trigger_unknown = 0xFF;
constexpr uint8_t unknown_product = 0;

constexpr auto trigger_value = dfx::var::variable0_i2;
constexpr DriveBlockRow input_trigger[] = {{DriveBlockKind::var}};
constexpr DriveBlockRow parameter_trigger[] = {{DriveBlockKind::cmp}};

bool is_one_of(std::span<const uint8_t> values, uint8_t value)
{
    return std::ranges::count(values, value) != 0;
}

bool has_interval(uint8_t mode) { return (mode & power_meter_mode::without_interval) == 0; }
uint8_t basic_mode(uint8_t mode) { return mode & ~power_meter_mode::without_interval; }
bool reads_figures(uint8_t mode) { return basic_mode(mode) <= power_meter_mode::drive_mode_2; }
// The modes whose figures are not read here lie higher by drive_only. Without that part, both
// groups give the drive the same numbers.
uint32_t drive_mode(uint8_t mode)
{
    return basic_mode(mode) - (reads_figures(mode) ? 0 : power_meter_mode::drive_only);
}

/// A channel has one meter at a time. These two return false when the lock is another block's.
bool lockPowerMeter(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return LockSemaphore(object_of(axis).mcMod->powerMeterLock, key);
}

bool unlockPowerMeter(const DRX40AXIS_typ* axis, uint8_t& key)
{
    return UnlockSemaphore(object_of(axis).mcMod->powerMeterLock, key);
}

// Built anew at each use from the latched inputs, so that configure() and send_trigger() speak of
// the same drive block. TriggerParIDLatch must therefore keep its value as long as the meter is in
// use.
DriveBlocks trigger_block(const Call& call, const Meter& block)
{
    return {block.AxisLatch, call.fb_id(), block.TriggerParIDLatch != 0 ? parameter_trigger : input_trigger};
}

// Sets LastCounter together with the output, because take_figures() tells a new period by
// comparing with it. The cycle time is cut to whole ms: 20,900 µs shows as 20.
void show(Meter& block, uint16_t counter, const Figures& figures)
{
    block.CycleCounter = block.LastCounter = counter;
    block.CycleTime = figures.cycle_time / us_per_ms;
    block.MeanActivePower = figures.mean_active;
    block.MeanReactivePower = figures.mean_reactive;
    block.MaxActivePower = figures.greatest_active;
    block.MinActivePower = figures.least_active;
    block.ConsumedEnergy = figures.consumed;
    block.ProducedEnergy = figures.produced;
    block.NetEnergy = figures.consumed - figures.produced;
}

// This also sets LastCounter to 0, so a reading whose counter is 0 does not count as a new period.
void clear_figures(Meter& block)
{
    show(block, 0, {});
    block.LostIntervals = 0;
}

/// Returns whether the manager has accepted the list. Its last entry waits for all others.
bool send(Call& call, ParameterList& list, uint8_t waiting_state)
{
    // Acceptance shows in the state: it is waiting_state only when the list has gone out. The
    // callers change what they remember of the drive only in that case, and can otherwise try
    // again in a later call.
    call.send(list, ListKind::setup_no_shadows, waiting_state, with_drive_blocks, 1);
    return call.kept.State == waiting_state;
}

// ---- The start

Step begin(Call& call, Meter& block)
{
    // The old figures go before the first wait, so that none are shown while the axis is not
    // initialised.
    clear_figures(block);
    block.Measuring = false;
    if (!call.axis_initialised())
        return Step::wait;
    if (!is_one_of(drive_types_with_meter, call.axis().hw_info.drive_type))
        return call.fail(error::axis_type_not_supported);
    // From here on the latches count; a change of these inputs has no effect on a running meter.
    block.ModeLatch = block.Mode;
    block.IntervalTimeLatch = block.IntervalTime;
    block.TriggerParIDLatch = block.TriggerParID;
    block.TriggerEdgeLatch = block.TriggerEdge;
    // Both ends are allowed: 20 and 60,000 pass, 19 does not. The result matters only for a mode
    // with an interval, so the others may leave IntervalTime at 0.
    const bool interval_valid =
        block.IntervalTimeLatch >= shortest_interval && block.IntervalTimeLatch <= longest_interval;
    if (!is_one_of(modes, block.ModeLatch) || (has_interval(block.ModeLatch) && !interval_valid))
        return call.fail(error::input_parameter_invalid);
    return call.go(configuring);
}

/// Adds the drive block of the trigger, and returns the parameter that has its signal.
uint16_t add_trigger(Meter& block, const DriveBlocks& blocks, ParameterList& list)
{
    if (block.TriggerParIDLatch == 0) {
        // An earlier meter may have left the value set, and the first rising edge would be none.
        block.TriggerSent = blocks.created(DriveBlockKind::var) ? trigger_unknown : 0;
        list.set(parid::function_block_create, blocks(dfx::var::variable0_i4));
        return blocks(trigger_value);
    }
    // The entry that creates the comparison comes before those that set it, as they are meant for
    // a block that exists.
    list.set(parid::function_block_create, blocks(dfx::cmp::mode));
    blocks.set(list, dfx::cmp::mode,
               block.TriggerEdgeLatch != trigger_edge::rising ? wiring::equal_to : wiring::above);
    blocks.set(list, dfx::cmp::parid_input, block.TriggerParIDLatch);
    return blocks(dfx::cmp::result_value);
}

// The slots come first, because they can be refused while the list still holds nothing for the
// trigger or the meter. The mode comes last: send() makes the last entry wait for the others, so
// the meter starts with its trigger and period in place.
void send_configuration(Call& call, Meter& block, const DriveBlocks& blocks, ParameterList& list)
{
    if (reads_figures(block.ModeLatch) && !provide_slots(block, list)) {
        call.fail(error::cyclic_read_full);
        return;
    }
    const uint16_t trigger = add_trigger(block, blocks, list);
    list.set(parid::powermeter_trigger_parid, trigger);
    // An interval of 20 ms goes out as 20,000 µs.
    list.set(parid::powermeter_observation_period,
             has_interval(block.ModeLatch) ? block.IntervalTimeLatch * us_per_ms : longest_period);
    list.set(parid::powermeter_mode, drive_mode(block.ModeLatch));
    send(call, list, waiting_for_configuration);
}

// Every wait here returns to the same state, so the next call runs through all the steps again
// from the top. The meter's lock and the booking come before the lock of the cyclic data, which is
// held until the drive has answered.
Step configure(Call& call, Meter& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (!lockPowerMeter(block.AxisLatch, block.PowerMeterLockKey))
        return call.fail(error::block_already_active);
    DriveBlocks blocks = trigger_block(call, block);
    // A booking without an error number is merely not finished, and the next call asks again.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    if (!begin_booking(block.AxisLatch, block.CyclicLockKey))
        return Step::wait;
    send_configuration(call, block, blocks, list);
    // No list is on its way, either because the slots were refused or because the list was not
    // accepted. What was placed is taken back while the lock is still held; keeping the lock would
    // block the cyclic data for others.
    if (block.State != waiting_for_configuration) {
        take_back_slots(block);
        unlockCyclData(block.AxisLatch, block.CyclicLockKey);
    }
    return Step::wait;
}

Step wait_for_configuration(Call& call, Meter& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    // The drive has not taken the entries, so the slots go before the block fails, while it still
    // has the lock that taking them back needs.
    if (answer != ListAnswer::done) {
        take_back_slots(block);
        return call.fail(error::input_parameter_invalid);
    }
    // Confirming needs the lock as well, and so comes before the unlocking.
    if (reads_figures(block.ModeLatch))
        confirm_slots(block);
    unlockCyclData(block.AxisLatch, block.CyclicLockKey);
    // From now on the drive measures, and the block can end only by way of switching_off.
    block.Measuring = true;
    // The mark is taken after the drive's answer. Until every record has come once since then, the
    // slots may still hold what was there before this meter.
    block.CyclicMark = cyclic_mark(block.AxisLatch);
    return call.go(reads_figures(block.ModeLatch) ? waiting_for_new_values : measuring);
}

// ---- While it measures

Step send_trigger(Call& call, Meter& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The drive sees a rising edge only after a 0.
    const bool level = edge::waits(block.TriggerLatch) && block.TriggerSent == 0;
    // A waiting edge goes out as a 1 only after a 0 has been sent. If TriggerSent is 1 when the
    // edge comes, this call sends 0 and the next one that gets a list sends 1. With
    // trigger_unknown the course is the same.
    trigger_block(call, block).set(list, trigger_value, level);
    if (!send(call, list, waiting_for_trigger))
        return Step::wait;
    // Noted only now that the list is accepted. The edge is used up only by a 1, so it outlasts a
    // full list and the 0 sent ahead of it.
    block.TriggerSent = level;
    if (level)
        edge::take(block.TriggerLatch);
    return Step::wait;
}

/// Returns the µs in which the controller sees every record once.
uint64_t time_of_all_records(const McObj& object)
{
    const CyclicDataArea& data = object.mcMod->cyclic;
    const uint8_t task_class =
        object.mcNode->ncModule->cyclic[object.ncObject->channel].from_drive.task_class;
    // With a cycle of 2000 µs, 5 records and a divider of 2 this gives 20,000 µs. The first factor
    // has 64 bits, so that the product is not cut off at 32.
    return uint64_t{cycle_time_of(task_class)} * data.recordsInUse * data.cycleDivider;
}

Step take_figures(Call& call, Meter& block)
{
    // Checked on every pass, because the number of records in use can change while the meter runs.
    // The interval must be longer than the round of all records: 20 ms against 20,000 µs already
    // fails. Without an interval there is no such limit.
    if (has_interval(block.ModeLatch) &&
        time_of_all_records(call.object()) >= block.IntervalTimeLatch * us_per_ms) {
        block.Valid = false;
        return call.fail(error::interval_time_too_small);
    }
    const std::optional<Reading> reading = read_slots(block);
    if (!reading)
        return call.fail(error::connection_lost);
    if (reading->counter == block.LastCounter)
        return Step::wait;
    // When the figures are not yet all of one period, LastCounter stays as it is, and the next
    // call looks at the same period again.
    if (reading->is_new) {
        // A counter of 0 or 1 means that the count has begun anew, and the lost intervals begin at
        // 0 with it. Otherwise the gap is added: from 7 to 10, the periods 8 and 9 are lost, which
        // makes 2 more.
        const bool counts_anew = reading->counter <= 1;
        block.LostIntervals =
            counts_anew ? 0 : block.LostIntervals + reading->counter - block.LastCounter - 1;
        show(block, reading->counter, reading->figures);
        block.Valid = true;
    }
    // This comes after the new figures, so it overrides the Valid set just above. The figures
    // themselves stay visible.
    if (call.object().axisState <= state_disabled && call.axis().hw_info.product_type == unknown_product)
        block.Valid = false;
    return Step::wait;
}

Step measure(Call& call, Meter& block)
{
    // trigger_unknown counts as sent here too, so a low input brings the drive's value to 0 before
    // the first edge comes.
    const bool fallen = (block.TriggerLatch & edge::level) == 0 && block.TriggerSent != 0;
    // A trigger goes before the figures. While its list is under way none are read; the counter
    // shows afterwards which periods went by. With a watched parameter the drive triggers by
    // itself, and nothing is sent.
    if (block.TriggerParIDLatch == 0 && (fallen || edge::waits(block.TriggerLatch)))
        return send_trigger(call, block);
    return reads_figures(block.ModeLatch) ? take_figures(call, block) : Step::wait;
}

// ---- The end

/// The next meter may start only behind this list, or it would be the one that is switched off.
Step switch_off(Call& call, Meter& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    list.set(parid::powermeter_mode, meter_off);
    if (send(call, list, waiting_for_off)) {
        // Cleared as soon as the list is accepted, so that must_switch_off() does not ask for a
        // second one. The lock is given back at the same moment, without waiting for the answer.
        block.Measuring = false;
        unlockPowerMeter(block.AxisLatch, block.PowerMeterLockKey);
    }
    return Step::wait;
}

// Measuring is already false and the meter's lock given back, so neither answer leaves the meter
// itself to be released.
Step wait_for_off(Call& call)
{
    switch (call.take_answer()) {
    case ListAnswer::pending: return Step::wait;
    case ListAnswer::done: return call.halted();
    default: return call.fail_at_once(error::input_parameter_invalid);
    }
}

/// Without the lock, another instance measures.
bool must_switch_off(const Meter& block) { return block.Measuring && block.PowerMeterLockKey != 0; }

Step step(Call& call, Meter& block)
{
    // The frame leaves disabling to this function, as OnDisable::own_way tells it. A measuring
    // block has to send the list that switches off, another one goes straight to idle. From
    // switching_off on, the steps run to their end although the block is disabled.
    if (!call.enabled() && block.State < switching_off)
        return call.go(block.Measuring ? uint8_t{switching_off} : idle_state);
    switch (block.State) {
    case idle_state: return begin(call, block);
    case configuring: return configure(call, block);
    case waiting_for_configuration: return wait_for_configuration(call, block);
    case waiting_for_new_values:
        return every_record_served(block.AxisLatch, block.CyclicMark) ? call.go(measuring) : Step::wait;
    case measuring: return measure(call, block);
    case waiting_for_trigger: return call.after_list(measuring, error::input_parameter_invalid);
    case switching_off: return switch_off(call, block);
    default: return wait_for_off(call);
    }
}

/// Only a lost drive ends the block while its slots wait for an answer; the frame has given back the lock by then.
void clean_up(Meter& block)
{
    clear_figures(block);
    // An edge that was noted but not sent must not trigger the next meter.
    block.TriggerLatch = 0;
    // A fresh key, since taking back needs the lock once more and the block no longer holds it
    // under its own.
    uint8_t key = 0;
    if (block.SlotsPlaced && block.AxisLatch != nullptr && lockCyclData(block.AxisLatch, key)) {
        take_back_slots(block);
        unlockCyclData(block.AxisLatch, key);
    }
    block.SlotsPlaced = false;
}

void run(Meter& block)
{
    unless_idle(block, [&] {
        // Noted in every call that is not idle, before the state is looked at. An edge that comes
        // while a list is under way waits in TriggerLatch until measure() runs again.
        edge::note(block.TriggerLatch, block.Trigger);
        run_block(block,
                  {.fb_id = fb_id::MC_KQ_PowerMeter,
                   .on_disable = OnDisable::own_way,
                   .halt_state = switching_off,
                   .must_halt = must_switch_off},
                  step);
        if (has_ended(block))
            clean_up(block);
    });
}

} // namespace
} // namespace motion_library::power_meter

void MC_KQ_PowerMeter(MC_KQ_PowerMeter_typ* block) { motion_library::power_meter::run(*block); }
