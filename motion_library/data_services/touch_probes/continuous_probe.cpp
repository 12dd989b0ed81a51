// MC_KQ_TouchProbe. The two counters of the drive's latch come cyclically, packed into one word; a result is fetched only
// when they tell of a new one.

#include "touch_probes.h"

#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/drive_block_modes.h"
#include "frame/read_list.h"
#include "frame/service_request.h"
#include "frame/unit_conversion.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <cmath>
#include <cstdlib>

namespace motion_library
{

namespace
{

using Marks = MC_KQ_TouchProbe_typ;
using MarksCall = BlockCall<Marks>;

/// Around the states of `cyclic_setup`.
enum State : uint8_t
{
    configuring = 2,
    waiting_for_configuration,
    // The numbers 4 to 9 are left free for `cyclic_setup`; marks_step() hands states it does not
    // name to set_up_counters(). All states above waiting_for_configuration rely on a latch that
    // exists in the drive, so the order must stay.
    asking_position = 10,
    waiting_for_position,
    starting,
    waiting_for_start,
    waiting_for_new_values,
    counting,
    waiting_for_result,
    waiting_for_period
};

/// Event types of the drive's latch that test the signal's width; without that test they are the two edges.
namespace event_type
{
constexpr uint32_t rising_edge_within_widths = 2;
constexpr uint32_t falling_edge_within_widths = 3;
constexpr uint32_t rising_edge_after_least_width = 4;
constexpr uint32_t middle_within_widths = 5;
// Added to one of the types above: 2 becomes 18 when only whole signals are to count.
constexpr uint32_t only_whole_signals = 16;
} // namespace event_type

constexpr uint16_t latch_off = 0;
// The lower 14 bits of the flags go to the latch as its mode; the upper two stay with this block.
constexpr uint16_t latch_mode_bits = 0x3FFF;
// The farthest that a result may lie from the base, about a quarter of the 32-bit range. Beyond
// it, a difference that has wrapped could no longer be told from a true one.
constexpr int32_t farthest_from_base = 0x3FFFFFFF;

// Puts both counters into 16 bits, so that they arrive together: the error counter in the low
// byte, the status counter moved up by 8 bits. With 3 and 5 the word is 0x0503, and count_marks()
// takes it apart in the same way.
constexpr Wire counter_word[] = {{dfx::bit::operand_a1, 0xFF},
                                 {dfx::bit::operand_a2, 0xFF},
                                 {dfx::bit::operand_b1, 0},
                                 {dfx::bit::operand_b2, 8},
                                 {dfx::bit::parid_input1, dfx::latch::error_counter},
                                 {dfx::bit::parid_input2, dfx::latch::status_counter},
                                 {dfx::bit::mode, wiring::pack_inputs}};
constexpr DriveBlockRow counted_latch[] = {{DriveBlockKind::latch}, {DriveBlockKind::bit, 1, counter_word}};

bool has_flag(const Marks& block, uint16_t flag) { return (block.FlagsLatch & flag) != 0; }

// ---- Inputs

/// Adds a half and cuts off. Returns false when the value has no whole number of 32 bits.
bool rounded(float value, int32_t& whole)
{
    // 2.5 gives 3 and 2.4 gives 2, while -2.5 and -2.7 both give -2. The sum is made in double,
    // because in float the largest value below 0.5 plus 0.5 would already be 1.
    return to_dint(static_cast<float>(std::trunc(static_cast<double>(value) + 0.5)), whole);
}

// For the rising edge a greatest width of 0 means no upper limit, so 5 and 0 are valid there but
// not for the falling edge. The middle of a signal needs at least one width. Any other mode is
// refused here, which lets event_type_of() do without an error.
bool widths_suit_mode(uint8_t mode, float least, float greatest)
{
    switch (mode) {
    case probe_mode::rising_edge: return !(least > greatest && greatest > 0);
    case probe_mode::falling_edge: return !(least > greatest);
    case probe_mode::middle: return !(least > greatest) && (least != 0 || greatest != 0);
    default: return false;
    }
}

// Works on the rounded widths, so latch_mark_inputs() has to come first. Two widths of 0 mean a
// plain edge without a test of the width. Of Option, only the low byte counts.
uint32_t event_type_of(const Marks& block, uint8_t mode)
{
    if (block.LeastWidth == 0 && block.GreatestWidth == 0)
        return mode != probe_mode::rising_edge ? trigger_edge::falling : trigger_edge::rising;
    const uint32_t option = static_cast<uint8_t>(block.Option) != 0 ? event_type::only_whole_signals : 0;
    // Without an upper limit only the least width is tested.
    if (block.GreatestWidth == 0)
        return event_type::rising_edge_after_least_width + option;
    switch (mode) {
    case probe_mode::rising_edge: return event_type::rising_edge_within_widths + option;
    case probe_mode::falling_edge: return event_type::falling_edge_within_widths + option;
    default: return event_type::middle_within_widths + option;
    }
}

// Only these parameters follow the axis through its period and its homing. Another source has its
// own scale, so the axis period is refused for it and a homing does not matter.
bool is_position_of(const DRX40AXIS_typ& axis, uint16_t par_id)
{
    if (is_virtual(axis))
        return par_id == parid::vax_position;
    return par_id == parid::position_controller_actual_position ||
           par_id == parid::position_controller_set_position ||
           par_id == parid::position_controller_input_set_position;
}

/// After a homing, neither the drive's window nor the base of the period is where the marks are.
bool was_homed(const MarksCall& call, const Marks& block)
{
    // The mark was taken with the expected period. Without a period no base is kept, and a homing
    // then has nothing to upset here.
    return block.PeriodLatch != 0 && is_position_of(call.axis(), block.PositionParIDLatch) &&
           !is_current(block.ExpectedPeriod.mark, call.object());
}

/// Returns the period that the block is to work with now, or nothing when the input is none.
std::optional<int32_t> wanted_period(const Marks& block)
{
    // The axis period is the start value, and the input replaces it unless the flag asks for the
    // axis. An axis period above the range of 32 signed bits turns negative in the cast, and the
    // last line refuses it.
    int32_t period = static_cast<int32_t>(object_of(block.AxisLatch).modulo.period);
    if (!has_flag(block, probe_flag::axis_period) && !rounded(block.Period, period))
        return std::nullopt;
    return period >= 0 ? std::optional(period) : std::nullopt;
}

/// Returns whether the inputs are valid.
bool latch_mark_inputs(Marks& block)
{
    block.TriggerParIDLatch = block.TriggerParID;
    block.PositionParIDLatch = block.PositionParID;
    block.FlagsLatch = block.Flags;
    block.Delay = static_cast<int32_t>(block.Setting);
    // The flags must be latched before this, since wanted_period() reads them from the latch.
    const std::optional<int32_t> period = wanted_period(block);
    block.PeriodLatch = period.value_or(0);
    // WindowStart and WindowEnd hold the limits of the signal's width; the window of positions
    // comes from Limit1 and Limit2. The chain stops at the first value that does not fit and
    // leaves the later latches as they were, so they may be used only after true.
    return period && rounded(block.WindowStart, block.LeastWidth) &&
           rounded(block.WindowEnd, block.GreatestWidth) &&
           to_dint(std::round(block.Offset), block.OffsetLatch) &&
           rounded(block.ReferencePosition, block.ReferenceLatch) &&
           rounded(block.Limit1, block.Limit1Latch) && rounded(block.Limit2, block.Limit2Latch) &&
           (!has_flag(block, probe_flag::axis_period) ||
            is_position_of(*block.AxisLatch, block.PositionParIDLatch));
}

Step begin_marks(MarksCall& call, Marks& block)
{
    block.RecordedPosition = block.SecondValue = 0;
    block.RecordedValue = 0;
    // Both counts start at 0, just as configure_blocks() sets the drive's counters to 0. The two
    // sides are later compared, so one must not be reset without the other.
    block.RecordedCount = block.TriggerCount = 0;
    const auto mode = static_cast<uint8_t>(block.Mode);
    if (!widths_suit_mode(mode, block.WindowStart, block.WindowEnd))
        return call.fail(error::trigger_input_invalid);
    if (!call.axis_initialised())
        return Step::wait;
    if (!latch_mark_inputs(block))
        return call.fail(error::input_parameter_invalid);
    // A window is repeated from period to period, so it needs one unless the flag does without the
    // window.
    if (block.PeriodLatch == 0 && !has_flag(block, probe_flag::without_window))
        return call.fail(error::no_period);
    block.EventType = event_type_of(block, mode);
    return call.go(configuring);
}

// ---- The drive's blocks

int32_t window_step(int32_t period, int32_t offset) { return period != 0 ? period + offset : INT32_MAX; }

// The tail is the number of entries at the end of the list that wait for all the others; 0 leaves
// them without such an order.
Step send_to_latch(MarksCall& call, ParameterList& list, uint8_t waiting_state, uint16_t tail = 0)
{
    return call.send(list, ListKind::setup_no_shadows, waiting_state, with_drive_blocks, tail);
}

Step configure_blocks(MarksCall& call, Marks& block, DriveBlocks& blocks)
{
    namespace latch = dfx::latch;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    blocks.create(list, latch::mode);
    // The latch stays off while it is set up; start_latch() turns it on once the base of the
    // period is known.
    blocks.set(list, latch::mode, latch_off);
    blocks.set(list, latch::error_counter, 0);
    blocks.set(list, latch::status_counter, 0);
    blocks.set(list, latch::parid_input, block.PositionParIDLatch);
    blocks.set(list, latch::parid_trigger_event_input, block.TriggerParIDLatch);
    blocks.set(list, latch::delay_time, block.Delay);
    blocks.set(list, latch::trigger_event_type, block.EventType);
    // The least width is written even when it is 0, as long as there is a greatest one. With both
    // at 0 the event type has no test, and neither is written.
    if (block.LeastWidth != 0 || block.GreatestWidth != 0)
        blocks.set(list, latch::min_signal_width_trigger_event, block.LeastWidth);
    if (block.GreatestWidth != 0)
        blocks.set(list, latch::max_signal_width_trigger_event, block.GreatestWidth);
    if (!has_flag(block, probe_flag::without_window)) {
        blocks.set(list, latch::window1, block.Limit1Latch);
        blocks.set(list, latch::window2, block.Limit2Latch);
        blocks.set(list, latch::interval_window_position, window_step(block.PeriodLatch, block.OffsetLatch));
        blocks.set(list, latch::interval_elongation_window_position, -block.OffsetLatch);
    }
    blocks.set(list, latch::result_value, 0);
    blocks.create(list, dfx::bit::mode);
    return send_to_latch(call, list, waiting_for_configuration);
}

// Called again in each state of `cyclic_setup`, with the same request each time. The set-up leaves
// the place of the word in ValueOffset, where count_marks() looks for it.
Step set_up_counters(MarksCall& call, Marks& block, const DriveBlocks& blocks)
{
    CyclicReadRequest request = read_request(call);
    request.entry[0] = {.parId = blocks(dfx::bit::result_value1_ui2),
                        .size = sizeof(uint16_t),
                        .valueOffset = &block.ValueOffset};
    return set_up_reading(call, request, asking_position);
}

// The present position is needed before the latch starts, because it tells in which period the
// first window has to lie.
Step ask_position(MarksCall& call, Marks& block)
{
    switch (request_number(block.AxisLatch, block.ListLockKey, block.PositionParIDLatch, call.fb_id())) {
    case ServiceStart::accepted: return call.go(waiting_for_position, Step::wait);
    case ServiceStart::later: return Step::wait;
    default: return call.fail(error::input_parameter_invalid);
    }
}

Step wait_for_position(MarksCall& call, Marks& block)
{
    const NumberAnswer source = take_number(block.AxisLatch, block.ListLockKey, block.PositionParIDLatch);
    if (source.answer != ServiceAnswer::done)
        return source.answer == ServiceAnswer::pending ? Step::wait
                                                       : call.fail(error::input_parameter_invalid);
    // The mark in this record is what was_homed() compares later, so it is taken even when the
    // base is replaced. A source that does not use the axis period gets its base from its own
    // position and period.
    block.ExpectedPeriod = present_period(call.object());
    if (!has_flag(block, probe_flag::axis_period))
        block.ExpectedPeriod.base = split_position(source.position, block.PeriodLatch).base;
    return call.go(starting);
}

Step start_latch(MarksCall& call, Marks& block, const DriveBlocks& blocks)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The reference lies within one period, and the base moves it to where the source is now: 250
    // with a base of 2000 gives 2250. With the flag, the first mark decides instead.
    if (!has_flag(block, probe_flag::first_mark_sets_window))
        blocks.set(list, dfx::latch::window_position, block.ReferenceLatch + block.ExpectedPeriod.base);
    // The tail of 1 makes the mode wait for the position of the window, so that the latch does not
    // start with an old one.
    blocks.set(list, dfx::latch::mode, block.FlagsLatch & latch_mode_bits);
    return send_to_latch(call, list, waiting_for_start, 1);
}

// ---- Results

Step follow_period(MarksCall& call, Marks& block, const DriveBlocks& blocks)
{
    // Looks at the input itself and not at the latch, since the period may change while the block
    // runs. The flags stay latched.
    const std::optional<int32_t> period = wanted_period(block);
    if (!period)
        return call.fail(error::input_parameter_invalid);
    if (*period == block.PeriodLatch)
        return Step::wait;
    // A period of 0 is an error only when the axis should supply it; as an input it puts the next
    // window out of reach.
    if (*period == 0 && has_flag(block, probe_flag::axis_period))
        return call.fail(error::no_period);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    blocks.set(list, dfx::latch::interval_window_position, window_step(*period, block.OffsetLatch));
    const Step step = send_to_latch(call, list, waiting_for_period);
    // Taken over only when the list has gone out. Otherwise the difference remains, and a later
    // call sends it again.
    if (block.State == waiting_for_period)
        block.PeriodLatch = *period;
    return step;
}

Step count_marks(MarksCall& call, Marks& block, const DriveBlocks& blocks)
{
    // The block has to find the base again and set up the latch anew, which also puts the counts
    // back to 0.
    if (was_homed(call, block))
        return call.go(idle_state); // the block begins anew
    const auto counters =
        cyclic_value<uint16_t>(block.AxisLatch, blocks(dfx::bit::result_value1_ui2), block.ValueOffset);
    if (!counters)
        return call.fail(error::connection_lost);
    block.Valid = true;
    // Compares the low bytes only, so a count of 256 matches a drive counter of 0. It rises by one
    // a call: when the drive is at 5 and the block at 3, two calls catch up.
    if (static_cast<uint8_t>(*counters) != static_cast<uint8_t>(block.TriggerCount))
        ++block.TriggerCount;
    // The high byte tells of results. The period is followed only when none is outstanding, so
    // that a result is still worked out with the period in which it was taken.
    if (*counters >> 8 == static_cast<uint8_t>(block.RecordedCount))
        return has_flag(block, probe_flag::follow_period) ? follow_period(call, block, blocks) : Step::wait;

    // Both values come with one list and are written into the block later, so nothing may be taken
    // from them before take_result() has seen the answer.
    const bool asked = send_read_list(
        block.AxisLatch, block.ListLockKey,
        {{blocks(dfx::latch::result_value), 0, &block.Result},
         {blocks(dfx::latch::difference_window_position_minus_result_value), 0, &block.Difference}},
        call.fb_id());
    return asked ? call.go(waiting_for_result, Step::wait) : Step::wait;
}

/// The base moves on with the results, so that the period stays in place when the position wraps.
Step take_result(MarksCall& call, Marks& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::input_parameter_invalid);
    int32_t position = block.Result;
    if (const int32_t period = block.PeriodLatch; period != 0) {
        const int32_t from_base = block.Result - block.ExpectedPeriod.base; // wraps
        // A result this far away cannot be placed in a period with certainty.
        if (from_base > farthest_from_base || from_base < -farthest_from_base)
            return call.fail(error::output_not_calculable);
        // Sets the base one period beyond the start of the result's own. With base 2000, period
        // 1000 and result 3350 the distance is 1350 and the remainder 350, so the new base is 4000
        // and the position 350. A next mark at 4350 then lies 350 from it.
        block.ExpectedPeriod.base = block.Result - from_base % period + period;
        position = split_position(from_base, period).inside;
    }
    block.RecordedPosition = static_cast<float>(position);
    block.RecordedValue = block.Result;
    block.SecondValue = static_cast<float>(block.Difference);
    // One up for one result taken. If the drive's counter is still ahead, count_marks() asks for
    // the next one right away.
    ++block.RecordedCount;
    return call.go(counting);
}

Step marks_step(MarksCall& call, Marks& block)
{
    if (block.State == idle_state)
        return begin_marks(call, block);
    DriveBlocks blocks(block.AxisLatch, call.fb_id(), counted_latch, &block.OwnerId);
    // The first states are left out, because the latch is only being created there.
    if (block.State > waiting_for_configuration && !blocks.created(DriveBlockKind::latch))
        return call.fail(error::connection_lost); // the drive has restarted between two calls

    switch (block.State) {
    case configuring: return configure_blocks(call, block, blocks);
    case waiting_for_configuration:
        return call.after_list(cyclic_setup::read, error::input_parameter_invalid);
    case asking_position: return ask_position(call, block);
    case waiting_for_position: return wait_for_position(call, block);
    case starting: return start_latch(call, block, blocks);
    case waiting_for_start:
        // Set anew in each call until the answer is there, so the wait for fresh records counts
        // from the last of them. Older records could still hold counters from before the start.
        block.CyclicMark = cyclic_mark(block.AxisLatch);
        return call.after_list(waiting_for_new_values, error::input_parameter_invalid);
    case waiting_for_new_values:
        return every_record_served(block.AxisLatch, block.CyclicMark) ? call.go(counting) : Step::wait;
    case counting: return count_marks(call, block, blocks);
    case waiting_for_result: return take_result(call, block);
    case waiting_for_period: return call.after_list(counting, error::input_parameter_invalid);
    // The states of `cyclic_setup`, which begin after the list of configure_blocks().
    default: return set_up_counters(call, block, blocks);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_TouchProbe(MC_KQ_TouchProbe_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_KQ_TouchProbe}, marks_step);
}
