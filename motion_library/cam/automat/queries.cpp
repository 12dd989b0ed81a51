// Two questions to the slave's drive: where its automat is, and what a compensation would come to.

#include "automat_control.h"

#include "coupling/automat_list.h"
#include "coupling/master_link.h"
#include "frame/block_frame.h"
#include "frame/read_list.h"
#include "frame/service_request.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/limits.h"

#include "function_block_ids.h"

#include <bit>

namespace motion_library::automat
{

namespace
{

// Both blocks share these states. The position needs only the first two, and its `default` branch
// stands for `waiting`.
enum : uint8_t
{
    sending = 1,
    waiting,
    reading,
    waiting_for_result
};

// ---- The position

float in_user_units(const ModuloRecord& units, int32_t drive_position)
{
    // On a periodic axis the position is counted from the base of the present period and reduced
    // to one turn: with base 1000 and period 3600, a drive position of 5000 gives 4000 and then
    // 400. Without a period it is converted as it is.
    if (units.period != 0)
        drive_position = split_position(drive_position - position_of(units).base, units.period).inside;
    // The cast to float comes after the multiplication, because a float cannot hold every 32-bit
    // position exactly.
    return static_cast<float>(drive_position * units.reciprocal64);
}

Step read_position(BlockCall<MC_KQ_ReadAutPosition_typ>& call, MC_KQ_ReadAutPosition_typ& block)
{
    // Looked up afresh in each call, so that the answer is matched against the same parameter that
    // the request named.
    const uint16_t parameter = par_id(call.object(), Slot::automat_set_position);
    switch (block.State) {
    case idle_state: return call.axis_initialised() ? call.go(sending) : Step::wait;
    case sending: {
        // The answer arrives in a later call, so it has to go into a member of the block and not
        // into a local variable.
        const ServiceRequest request = {
            .action = ncREAD, .par_id = parameter, .value = &block.DrivePosition, .during_setup = true};
        if (parameter == 0) // of a virtual axis
            return call.fail(error::drive_error);
        // A request that is not accepted leaves the state at `sending`, and the next call tries
        // again.
        const ServiceStart start =
            send_service_request(block.AxisLatch, block.ListLockKey, request, call.fb_id());
        return start == ServiceStart::accepted ? call.go(waiting, Step::wait) : Step::wait;
    }
    default:
        switch (service_answer_of(block.AxisLatch, parameter)) {
        case ServiceAnswer::pending: return Step::wait;
        case ServiceAnswer::error: return call.fail(error::drive_error);
        default:
            block.Position = in_user_units(call.object().modulo, block.DrivePosition);
            return call.done();
        }
    }
}

// ---- The compensation

using Check = MC_KQ_CheckAutCompensation_typ;

// `send_plan` and `ask_for_result` both build their `DriveBlocks` from this table with the same
// axis and function block number, so that the result is read from the drive block that got the
// command.
constexpr DriveBlockRow planner[] = {{DriveBlockKind::curve}};

/// What the drive says of its plan.
constexpr uint8_t plan_possible = 0;
// Sends `take_result` back to `reading`, so the status is polled with one read list per round.
constexpr uint8_t still_planning = 1;

Step take_inputs(BlockCall<Check>& call, Check& block)
{
    using namespace compensation_check;
    // The latch, not the input, steers the later states, so a change of `Mode` during the plan
    // cannot mix two questions.
    block.ModeLatch = block.Mode;
    if (block.ModeLatch < both_distances || block.ModeLatch > least_slave_distance)
        return call.fail(error::input_parameter_invalid);
    // Waiting here keeps the block idle, so the inputs are taken anew in the next call.
    if (!call.ready(check::initialised))
        return Step::wait;

    const ModuloRecord& slave = call.object().modulo;
    // Without a master its values count as drive units already.
    const ModuloRecord& master = block.Master != nullptr ? object_of(block.MasterLatch).modulo : drive_units;
    const MovementValues limits = limits_by_type(call.axis());
    // An input below the least useful value, such as 0 or a negative one, is replaced by the limit
    // of the axis. NaN fails the comparison and is passed on, to be caught by the sum below.
    const auto or_limit = [&](float input, double least, float limit) {
        const float value = to_drive_speed(slave, input);
        return value < least ? limit : value;
    };
    block.DriveMasterSpeed = to_drive_speed(master, block.MaxMasterSpeed);
    // The slopes come as bit patterns, not as numbers to convert: the bits 0x3F800000 arrive as
    // 1.0.
    block.EntranceSlope = std::bit_cast<float>(block.MasterFactor);
    block.ExitSlope = std::bit_cast<float>(block.SlaveFactor);
    block.DriveMaxSpeed = or_limit(block.CompMaxSlaveVelocity, least_speed, limits.speedPos);
    // The minimum speed has no replacement: 0 is kept as 0.
    block.DriveMinSpeed = to_drive_speed(slave, block.CompMinSlaveVelocity);
    block.DriveAcceleration1 = or_limit(block.CompMaxAccel1, least_acceleration, limits.accelPos);
    block.DriveAcceleration2 = or_limit(block.CompMaxAccel2, least_acceleration, limits.accelPos);
    // The result is a master distance in one mode only. The factor is kept for `take_result`,
    // which runs in a later call.
    block.ResultUnits = (block.ModeLatch == least_master_distance ? master : slave).reciprocal;

    // One test covers five values, since a single infinity or NaN makes the whole sum infinite or
    // NaN.
    const float sum = block.DriveMasterSpeed + block.DriveMaxSpeed + block.DriveMinSpeed +
                      block.DriveAcceleration1 + block.DriveAcceleration2;
    if (!std::isfinite(sum) ||
        !to_drive_distance(master, block.CompMasterDistance, block.DriveMasterDistance) ||
        !to_drive_position(slave, block.CompSlaveDistance, block.DriveSlaveDistance))
        return call.fail(error::input_parameter_invalid);
    return call.go(sending);
}

/// All instances share one drive block, so one at a time holds the data-object lock until it has its result.
Step send_plan(BlockCall<Check>& call, Check& block)
{
    namespace curve = dfx::curve;
    // The waits further down come back through here with the lock already held under this key.
    if (!LockSemaphore(call.object().dataObjectLock, block.DataObjectLockKey))
        return Step::wait;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    DriveBlocks blocks(block.SlaveLatch, call.fb_id(), planner);
    // A booking without an error number only means that it is not possible yet, so the state stays
    // and the call is repeated.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    blocks.create_all(list);
    // The distance that is sought is left out of the list, and the one that is given is sent. This
    // and the next condition rest on the numeric order of the modes: up to `least_master_distance`
    // the slave distance is given, above it only the master distance.
    if (block.ModeLatch != compensation_check::least_master_distance)
        blocks.set(list, curve::master_compensation_input_interval, block.DriveMasterDistance);
    if (block.ModeLatch <= compensation_check::least_master_distance)
        blocks.set(list, curve::slave_compensation_output_interval, block.DriveSlaveDistance);
    blocks.set(list, curve::entrance_gradient_compensation_gears, block.EntranceSlope);
    blocks.set(list, curve::exit_gradient_from_compensation_gears, block.ExitSlope);
    blocks.set(list, curve::master_max_speed, block.DriveMasterSpeed);
    blocks.set(list, curve::compensation_max_speed, block.DriveMaxSpeed);
    blocks.set(list, curve::compensation_min_speed, block.DriveMinSpeed);
    blocks.set(list, curve::compensation_max_acceleration1, block.DriveAcceleration1);
    blocks.set(list, curve::compensation_max_acceleration2, block.DriveAcceleration2);
    // The command comes last, because the drive takes a list entry by entry and must have all
    // inputs before it starts to plan.
    blocks.set(list, curve::compensation_gears_command, block.ModeLatch);
    return call.send(list, ListKind::setup_no_shadows, waiting, with_drive_blocks, 1);
}

Step ask_for_result(BlockCall<Check>& call, Check& block)
{
    const DriveBlocks blocks(block.SlaveLatch, call.fb_id(), planner);
    // Status and result are fetched by the same list, so `take_result` finds both in the block
    // when the answer is complete.
    const bool sent =
        send_read_list(block.SlaveLatch, block.ListLockKey,
                       {{blocks(dfx::curve::compensation_gears_command_status), 0, &block.DriveStatus},
                        {blocks(dfx::curve::compensation_gears_command_result), 0, &block.Result}},
                       call.fb_id());
    return sent ? call.go(waiting_for_result, Step::wait) : Step::wait;
}

Step take_result(BlockCall<Check>& call, Check& block)
{
    const ListAnswer answer = list_answer(block.SlaveLatch);
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::drive_error);
    // Released before any branch, since another round through `reading` has to send a list again.
    call.release_list();
    if (block.DriveStatus == still_planning)
        return call.go(reading);
    // The drive would have refused the next command until now.
    if (call.new_edge())
        return call.go(idle_state);
    // Judged only after the check for a new edge, so the verdict on outdated inputs is not
    // reported.
    if (block.DriveStatus != plan_possible)
        return call.fail(error::compensation_exceeds_limits);
    // With both distances given the answer is only yes or no, and `Distance` stays at the 0
    // written while the block was busy. Otherwise a result of 5000 with a factor of 0.001 becomes
    // 5.
    if (block.ModeLatch != compensation_check::both_distances)
        block.Distance = block.Result * block.ResultUnits;
    return call.done();
}

Step check_compensation(BlockCall<Check>& call, Check& block)
{
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case sending: return send_plan(call, block);
    case waiting: return call.after_list(reading, error::drive_error);
    case reading: return ask_for_result(call, block);
    default: return take_result(call, block);
    }
}

} // namespace
} // namespace motion_library::automat

using namespace motion_library;

void MC_KQ_ReadAutPosition(MC_KQ_ReadAutPosition_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ReadAutPosition}, automat::read_position);
    // Clears the output in every call that does not end with `Done`, so an old position is not
    // taken for a new one.
    if (!block->Done)
        block->Position = 0;
}

void MC_KQ_CheckAutCompensation(MC_KQ_CheckAutCompensation_typ* block)
{
    // With `OnEdge::wait` a new edge does not cut off a running plan. `take_result` looks for it
    // once the drive has finished planning, and then starts over.
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_CheckAutCompensation,
               .on_edge = OnEdge::wait,
               .axis_input = AxisInput::master_optional},
              automat::check_compensation);
    if (!block->Done)
        block->Distance = 0;
}
