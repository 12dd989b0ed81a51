/*
 * Switches, tests and configures a motor's holding brake through parameter lists sent to the
 * drive, and reads its status back. Both function blocks are state machines: `operate` and
 * `control` pick the step for `block.State`, and a step that can't go on returns `Step::wait` and
 * keeps its state. `begin` latches the inputs, and later steps work from the latches. `send`
 * checks the axis state again, as it may have changed since. A test also claims the axis and polls
 * the status until `judge_test` gives the axis back.
 */
#include "brake.h"

#include "frame/block_frame.h"
#include "frame/read_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/motor.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

// Values of `block.State` besides `idle_state` and `done_state`. Both blocks use the first two,
// the others belong to `MC_KQ_BrakeControl`.
enum State : uint8_t
{
    sending = 1,
    waiting_for_list = 2,
    reading_status = 3,
    waiting_for_status = 4,
    pausing = 5,
    initialising = 7,
    reading_mode = 8,
    waiting_for_mode = 9,
};

/// Returns what the drive takes for `brake_command::engage` or `release`.
uint16_t switching_command(uint8_t command)
{
    return command == brake_command::engage ? ncSWITCH_ON : ncSWITCH_OFF;
}

/// A drive that has been lost, or comes up with errors, takes no command until these are acknowledged. A hanging load must not fall
/// then.
bool would_open_at_reset(const DRX40AXIS_typ& axis, uint8_t command)
{
    const bool needs_reset = object_of(&axis).axisState == state_error_stop || axis.message.errors != 0;
    // Engaging passes in the same situation, and so does a release once `initDone` no longer
    // returns `init_not_yet`.
    return command == brake_command::release && needs_reset && initDone(&axis) == init_not_yet;
}

// ---- MC_KQ_BrakeOperation

using Operation = BlockCall<MC_KQ_BrakeOperation_typ>;

/// Returns 0, or the error that tells why the brake can't be switched now.
uint16_t switching_error(const Operation& call)
{
    const uint16_t state = call.object().axisState;
    // `begin` and `send` both ask this, so a state that changes during the wait still stops the
    // command.
    if (state != state_none && state != state_disabled && state != state_error_stop)
        return error::axis_state_not_allowed;
    if (would_open_at_reset(call.axis(), call.block.CommandLatch))
        return error::axis_state_not_allowed;
    return call.axis().controller.on == 0 ? 0 : error::brake_controller_is_on;
}

Step begin(Operation& call, MC_KQ_BrakeOperation_typ& block)
{
    // From here on only the latch counts; a new value at the input during the wait has no effect.
    block.CommandLatch = block.Command;
    if (!is_real(call.axis()))
        return call.fail(error::axis_type_not_supported);
    if (block.CommandLatch > brake_command::release)
        return call.fail(error::input_parameter_invalid);
    const uint16_t error = switching_error(call);
    return error == 0 ? call.go(sending) : call.fail(error);
}

Step send(Operation& call, MC_KQ_BrakeOperation_typ& block)
{
    if (const uint16_t error = switching_error(call)) // the block may have waited long
        return call.fail(error);
    if (!call.ready(check::ready))
        return Step::wait;
    // An empty list is no error: the state stays `sending`, and the next pass repeats the checks
    // above before it asks again.
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    list.set(parid::motor_holding_brake_command, switching_command(block.CommandLatch));
    return call.send(list, ListKind::setup_no_shadows, waiting_for_list, ncINIT, list.count());
}

Step operate(Operation& call, MC_KQ_BrakeOperation_typ& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case sending: return send(call, block);
    // `waiting_for_list` is the only other state that the steps of this block choose.
    default: return call.after_list(done_state, error::parameter_list_failed);
    }
}

// ---- MC_KQ_BrakeControl: inputs

using Block = MC_KQ_BrakeControl_typ;
using Control = BlockCall<Block>;

// The codes are made up of bits, so a range check would also accept mixtures that no step handles,
// such as configuring and testing in one command.
constexpr uint8_t commands[] = {brake_command::engage,
                                brake_command::release,
                                brake_command::set_up_test,
                                brake_command::test,
                                brake_command::set_up_and_test,
                                brake_command::configure,
                                brake_command::configure_and_set_up_test,
                                brake_command::read_status};

// Goes to the same drive parameter as the switching commands, so one list carries either a switch
// or a test start.
constexpr uint16_t start_test = 1;
// Bit 9 (0x200) is the test's part of the mode word; the configuration has the rest.
constexpr uint16_t test_mode_bit = 1 << 9;
constexpr float shortest_test = 0.0008F; ///< s
constexpr float standard_test = 0.1F;
constexpr uint32_t poll_interval = 50'000; ///< µs

/// Bits of the drive's brake status.
namespace brake_status
{
constexpr uint8_t released = 0x4;
constexpr uint8_t test_running = 0x8;
constexpr uint8_t test_failed = 0x10;
} // namespace brake_status

// One common bit is enough: with a combined code such as `set_up_and_test` this asks for either
// part, not for both.
bool asks_for(const Block& block, uint8_t command_bits) { return (block.CommandLatch & command_bits) != 0; }
bool switches(const Block& block) { return block.CommandLatch <= brake_command::release; }
bool is_emulated(const DRX40AXIS_typ& axis) { return axis.head.interface_type == interface_type::emulated; }

bool has_brake(const DRX40AXIS_typ& axis)
{
    // An unknown type counts as having no brake, so `begin` must not ask before a drive in
    // `state_none` has been initialised.
    const uint8_t type = axis.hw_info.product_type;
    return is_real(axis) && type != product_type::unknown && type != product_type::without_brake &&
           type != product_type::simulated;
}

/// Returns false when a value of the test is not valid.
bool take_test_values(Control& call, Block& block)
{
    const float duration = block.TestDuration;
    const float limit = block.PositionErrorLimit;
    block.DriveTorque = block.TestTorque;
    // Zero means "not given" and becomes 0.1 s. Any other value must reach 0.0008 s, so 0.0005 or
    // a negative duration is refused below.
    block.DriveDuration = duration != 0 ? duration : standard_test;
    block.DriveErrorLimit = to_revolutions(call.axis(), to_drive_speed(call.object().modulo, limit));
    block.TestModeLatch = block.TestModeFlag;
    // Checked after the conversion, because a finite input can still give a value that is not
    // finite. Zero is valid for torque and limit.
    return all_finite(block.DriveTorque, block.DriveDuration, block.DriveErrorLimit) &&
           block.DriveTorque >= 0 && limit >= 0 && block.DriveDuration >= shortest_test;
}

bool take_inputs(Control& call, Block& block)
{
    block.CommandLatch = block.Command;
    block.ConfigLatch = block.BrakeConfig;
    if (std::ranges::find(commands, block.CommandLatch) == std::end(commands))
        return false;
    // Applies to setting up as well as testing. Configuring alone stays possible on an emulated
    // drive and without scaling.
    if (asks_for(block, brake_command::set_up_and_test) &&
        (is_emulated(call.axis()) || !has_scaling(call.axis())))
        return false;
    // A plain `test` brings no values of its own, so the test inputs are neither taken nor checked
    // for it.
    return !asks_for(block, brake_command::set_up_test) || take_test_values(call, block);
}

bool state_allows(const Block& block, uint16_t state)
{
    // Relies on the numeric order of the axis states. The command is read from the latch, so
    // `take_inputs` must have run before.
    if (switches(block))
        return state <= state_standstill;
    if (asks_for(block, brake_command::test))
        return state == state_standstill;
    // Configuring needs a disabled axis; `set_up_test` and `read_status` pass in any state.
    return !asks_for(block, brake_command::configure) || state == state_disabled;
}

Step begin(Control& call, Block& block)
{
    // Reads the input itself, since `take_inputs` has not filled the latch yet.
    if (would_open_at_reset(call.axis(), block.Command))
        return call.fail(error::axis_state_not_allowed);
    // Before its first start nobody knows what a drive has. One that is lost must not get the command when it is back.
    if (call.object().axisState == state_none && !call.ready(check::initialised))
        return Step::wait;
    if (!has_brake(call.axis()))
        return call.fail(error::axis_type_not_supported);
    if (!take_inputs(call, block))
        return call.fail(error::input_parameter_invalid);
    if (!state_allows(block, call.object().axisState))
        return call.fail(error::axis_state_not_allowed);
    // Commands that write both parts skip `reading_mode`, and must not start from the word of an
    // earlier run.
    block.ModeWord = 0;
    return call.go(initialising);
}

Step choose_way(Control& call, Block& block)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    if (block.CommandLatch == brake_command::read_status)
        return call.go(reading_status);
    // Test and configuration each have a part of the mode word, and leave the other one as it is.
    const bool writes_part =
        asks_for(block, brake_command::set_up_test) != asks_for(block, brake_command::configure);
    // `set_up_test` alone or `configure` alone reads the word first. With both, nothing old is
    // kept; with neither, the word is not written.
    return call.go(writes_part ? reading_mode : sending);
}

// ---- MC_KQ_BrakeControl: the list

Step read_mode(Control& call, Block& block)
{
    // If the request can't be sent, the state stays `reading_mode` and the next pass tries again.
    if (send_read_list(block.AxisLatch, block.ListLockKey,
                       {{parid::motor_holding_brake_mode, 0, &block.ModeWord}}, call.fb_id()))
        call.go(waiting_for_mode);
    return Step::wait;
}

uint16_t configured_mode(const BrakeConfig_typ& config, bool emulated)
{
    constexpr int emulated_flags = 2;
    // The position in the table is the index in `config.Flag`: `Flag[4]` goes inverted to bit 6,
    // `Flag[6]` as it is to bit 4.
    constexpr struct
    {
        uint8_t bit;
        bool inverted;
    } place_of_flag[] = {{0, false}, {1, true},  {2, true},  {3, true},
                         {6, true},  {7, false}, {4, false}, {5, false}};

    int mode = config.HighModeBits << 8;
    for (int flag = 0; const auto& place : place_of_flag) {
        // For an emulated drive flags 2 to 7 count as not set, whatever the input says. Their
        // inverted bits 2, 3 and 6 therefore end up as 1.
        const bool set = config.Flag[flag] && (!emulated || flag < emulated_flags);
        // An inverted flag sets its bit when it is off. With all flags off and `HighModeBits` 0
        // the result is 0x4E (bits 1, 2, 3 and 6); setting `Flag[1]` makes it 0x4C.
        mode |= (set != place.inverted) << place.bit;
        ++flag;
    }
    return static_cast<uint16_t>(mode);
}

void add_settings(ParameterList& list, const DRX40AXIS_typ& axis, const Block& block)
{
    uint16_t mode = block.ModeWord;
    if (asks_for(block, brake_command::set_up_test)) {
        list.set(parid::motor_holding_brake_test_torque, block.DriveTorque);
        list.set(parid::motor_holding_brake_position_error_limit, block.DriveErrorLimit);
        list.set(parid::motor_holding_brake_test_test_duration, block.DriveDuration);
        // Only a low byte of exactly 1 sets the bit, any other value clears it. The other bits
        // stay as they were read.
        mode = static_cast<uint8_t>(block.TestModeLatch) == 1 ? mode | test_mode_bit : mode & ~test_mode_bit;
    }
    if (asks_for(block, brake_command::configure)) {
        if (!is_emulated(axis))
            list.set(parid::motor_holding_brake_control_monitoring_filter_time, block.ConfigLatch.FilterTime);
        // Must come after the test part, whose bit it carries over: a configured 0x4E with the
        // test bit set gives 0x24E.
        mode = configured_mode(block.ConfigLatch, is_emulated(axis)) | (mode & test_mode_bit);
    }
    if (asks_for(block, brake_command::configure_and_set_up_test))
        list.set(parid::motor_holding_brake_mode, mode);
}

Step send(Control& call, Block& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    if (!state_allows(block, call.object().axisState)) // another block was faster
        return call.fail(error::axis_state_not_allowed);
    // Only a test is given up here; switching and settings are sent all the same.
    if (asks_for(block, brake_command::test) && call.stopped())
        return call.aborted();
    // The settings enter the list ahead of the command, so that `set_up_and_test` tests with the
    // new values.
    add_settings(list, call.axis(), block);
    if (switches(block))
        list.set(parid::motor_holding_brake_command, switching_command(block.CommandLatch));
    if (asks_for(block, brake_command::test)) {
        list.set(parid::motor_holding_brake_command, start_test);
        // `interruption` later compares the axis state with this one to see whether the test still
        // has the axis.
        call.claim(list, state_brake_test);
    }
    return call.send(list, ListKind::setup_no_shadows, waiting_for_list, with_drive_blocks);
}

Step wait_for_settings(Control& call)
{
    const ListAnswer answer = call.take_answer();
    const uint16_t state = call.object().axisState;
    // Comes before the look at the state: even in an error stop the block stays until its list has
    // been answered.
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done || state == state_error_stop)
        return call.fail(error::drive_error);
    return state == state_stopping ? call.aborted() : call.go(done_state);
}

// ---- MC_KQ_BrakeControl: test and status

/// Returns 0, or the error that tells why the test no longer has the axis.
uint16_t interruption(const Control& call)
{
    // An error stop is reported as a drive error; any other loss of command or state counts as an
    // abort by another block.
    const uint16_t state = call.object().axisState;
    if (state == state_error_stop)
        return error::drive_error;
    return call.commands() && state == state_brake_test ? 0 : error::aborted_by_other_block;
}

Step wait_for_test(Control& call)
{
    switch (call.take_start_answer(state_brake_test)) {
    case StartAnswer::pending: return Step::wait;
    case StartAnswer::list_error: return call.fail(error::drive_error);
    case StartAnswer::confirmed: break;
    default: return call.fail(interruption(call));
    }
    // Changes only the request. `axisState` has to remain `state_brake_test` until `judge_test`
    // releases the axis, or `interruption` reports an abort.
    call.object().axisStateRequest = state_standstill;
    return call.go(reading_status);
}

Step read_status(Control& call, Block& block)
{
    const par_entry_address status = {parid::motor_holding_brake_status, 0, block.DriveStatus};
    const par_entry_address slip = {parid::motor_holding_brake_max_position_error, 0,
                                    &block.DrivePositionError};
    // The position error is read only for a test. Whether the test still has the axis is left to
    // `judge_test`.
    if (asks_for(block, brake_command::test)
            ? send_read_list(block.AxisLatch, block.ListLockKey, {status, slip}, call.fb_id())
            : send_read_list(block.AxisLatch, block.ListLockKey, {status}, call.fb_id()))
        call.go(waiting_for_status);
    return Step::wait;
}

Step wait_for_status(Control& call, Block& block)
{
    const Step step = call.after_list(done_state, error::parameter_list_failed);
    // Needs the state that `after_list` has just set: while the answer is pending or after a
    // failure the output is false, whatever an earlier read left in `DriveStatus`.
    block.BrakeStatus = block.State == done_state && (block.DriveStatus[0] & brake_status::released) != 0;
    return step;
}

/// Every end of a test that has begun comes through here, and leaves the axis to others.
Step judge_test(Control& call, Block& block)
{
    const AxisLock lock(block.AxisLatch);
    // Without the lock the answer is not taken, so it is still there for the next pass.
    const ListAnswer answer = lock ? call.take_answer() : ListAnswer::pending;
    if (answer == ListAnswer::pending)
        return Step::wait;
    const uint8_t status = block.DriveStatus[0];
    // The first error found wins: a lost axis, then a failed read, then the status bits, which
    // mean something only after a good read.
    uint16_t error = interruption(call);
    if (error == 0 && answer != ListAnswer::done)
        error = error::parameter_list_failed;
    // The axis stays claimed while the drive is still testing; this way out does not release it.
    if (error == 0 && (status & brake_status::test_running) != 0) {
        block.TimeStamp = p_nc_list->cycle_time_stamp;
        return call.go(pausing, Step::wait);
    }
    if (error == 0 && (status & brake_status::test_failed) != 0)
        error = error::brake_test_failed;
    // Stands before both ways out, so a failed test gives the axis back just as a passed one does.
    call.release(lock);
    if (error != 0)
        return call.fail(error);
    block.MaxPositionError = from_revolutions(call.axis(), static_cast<float>(block.DrivePositionError)) /
                             static_cast<float>(call.object().modulo.units);
    return call.go(done_state);
}

Step pause(Control& call, Block& block)
{
    // With ticks of 1000 µs the quotient is 50, so the pause ends once 51 ticks have passed.
    const bool over = p_nc_list->cycle_time_stamp - block.TimeStamp > poll_interval / p_nc_list->us_per_tick;
    // An interruption cuts the pause short but still goes on to the status read, because
    // `judge_test` is where the axis is released.
    return over || interruption(call) != 0 ? call.go(reading_status) : Step::wait;
}

Step control(Control& call, Block& block)
{
    // In `idle_state` the latch may be that of an earlier run, but `begin` doesn't use this value.
    const bool tests = asks_for(block, brake_command::test);
    switch (block.State) {
    case idle_state: return begin(call, block);
    case initialising: return choose_way(call, block);
    case reading_mode: return read_mode(call, block);
    case waiting_for_mode: return call.after_list(sending, error::parameter_list_failed);
    case sending: return send(call, block);
    case waiting_for_list: return tests ? wait_for_test(call) : wait_for_settings(call);
    case reading_status: return read_status(call, block);
    case waiting_for_status: return tests ? judge_test(call, block) : wait_for_status(call, block);
    default: return pause(call, block);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_BrakeOperation(MC_KQ_BrakeOperation_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_KQ_BrakeOperation}, operate);
}

void MC_KQ_BrakeControl(MC_KQ_BrakeControl_typ* block)
{
    using namespace motion_library;
    run_block(*block, {.fb_id = fb_id::MC_KQ_BrakeControl, .on_edge = OnEdge::wait, .always_checked = 0},
              control, block->BrakeStatus);
    // Runs in each call, so the result of a test is visible only as long as `Done` is set.
    if (!block->Done)
        block->MaxPositionError = 0;
}
