// MC_Phasing: one list gives its generator the target, and the first also has the generator's status read cyclically.

#include "frame/cyclic_data/slots.h"
#include "frame/cyclic_data/values.h"
#include "frame/unit_conversion.h"
#include "gear/shifts/generator.h"
#include "single_axis/motor.h"

#include "cyclic_data.h"
#include "parameter_ids.h"

namespace motion_library::shift
{

namespace
{

using PhasingCall = BlockCall<MC_Phasing_typ>;

// `sending_target` is repeated until the list is accepted, and the later states only wait for the
// drive.
enum PhasingState : uint8_t
{
    sending_target = 1,
    target_sent,
    awaiting_fresh_status,
    awaiting_rest
};

constexpr DriveBlockRow own_generator[] = {{DriveBlockKind::mpgen}};

// Converts the inputs once and keeps the results in the block, so retries in `send_target` use the
// same values even if the inputs change meanwhile. The units are the master's, as the phase shifts
// the master position. While the lock or the channel is not to be had, the block stays idle and
// tries again in the next call.
Step take_phase(PhasingCall& call, MC_Phasing_typ& block)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    const AxisLock lock(&call.axis());
    if (!lock || !take_channel(call, lock, ShiftOf::phase))
        return Step::wait;
    const ModuloRecord& units = object_of(&call.master()).modulo;
    block.DriveSpeed = to_drive_speed(units, block.Velocity);
    block.DriveAcceleration = to_drive_speed(units, block.Acceleration);
    if (!to_drive_position(units, block.PhaseShift, block.Target) ||
        !all_finite(block.DriveSpeed, block.DriveAcceleration))
        return call.fail(error::input_parameter_invalid);
    return call.go(sending_target);
}

/// Books the slot of the status and enters it, unless the drive has it. Returns whether there was room.
bool add_status_slot(MC_Phasing_typ& block, ParameterList& list)
{
    ReadPlace place = {};
    // The offset is kept because `phasing_step` needs it later to find the status in the cyclic
    // data.
    if (CyclicReadAlloc(block.SlaveLatch, block.StatusParID, sizeof(GeneratorStatus), nullptr, place,
                        cyclic_read_mode::in_turn) != 0)
        return false;
    block.StatusOffset = place.valueOffset;
    // The two indices choose the place and the ParID then fills it, so their order matters.
    if (place.valid == 0) {
        list.set(parid::cyclic_from_drive_record_index, place.record);
        list.set(parid::cyclic_from_drive_index, place.entry);
        list.set(parid::cyclic_from_drive_parid, block.StatusParID);
    }
    return true;
}

/// A slot that the drive has confirmed stays.
void give_back_status_slot(MC_Phasing_typ& block)
{
    // The slot is freed while the lock is still held, so that no other booking comes between the
    // two steps.
    CyclicReadDealloc(block.SlaveLatch, block.StatusParID, cyclic_read_mode::in_turn);
    unlockCyclData(block.SlaveLatch, block.CyclicLockKey);
}

Step send_target(PhasingCall& call, MC_Phasing_typ& block)
{
    // Checked at each attempt, because the coupling may end while the block waits for a list or a
    // booking.
    const uint16_t state = call.object().axisState;
    if (state != state_gear_coupling && state != state_cam_coupling)
        return call.fail(error::movement_not_allowed);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    DriveBlocks blocks(&call.axis(), call.fb_id(), own_generator);
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    if (!begin_booking(&call.axis(), block.CyclicLockKey))
        return Step::wait;

    // The generator keeps its mode for good, and would refuse it while it moves.
    if (blocks.create(list, dfx::mpgen::mode))
        blocks.set(list, dfx::mpgen::mode, shift_mode::in_time);
    block.StatusParID = blocks(dfx::mpgen::status);
    if (!add_status_slot(block, list))
        return call.fail(error::cyclic_read_full);
    add_to_automat(list, call.axis(), ShiftOf::phase, blocks(dfx::mpgen::output_value_i4));
    blocks.set(list, dfx::mpgen::max_speed, block.DriveSpeed);
    blocks.set(list, dfx::mpgen::max_acceleration, block.DriveAcceleration);
    // The target has to remain the last entry. The 1 passed to `send` makes the last entry wait
    // for the others, so the movement does not begin with old limits.
    blocks.set(list, dfx::mpgen::target_position, block.Target);

    const Step step = call.send(list, ListKind::setup, target_sent, with_drive_blocks, 1);
    // A list that was not accepted is built anew in the next call, which books the slot again.
    // Once it is accepted, slot and lock are kept until the answer.
    if (block.State != target_sent)
        give_back_status_slot(block);
    return step;
}

Step take_target_answer(PhasingCall& call, MC_Phasing_typ& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    // The drive has not confirmed the slot, so it must not stay booked.
    if (answer != ListAnswer::done) {
        give_back_status_slot(block);
        return call.fail(error::input_parameter_invalid);
    }
    const uint16_t error = CyclicReadValid(&call.axis(), block.StatusParID, cyclic_read_mode::in_turn);
    // The lock is released before the error is looked at, so that both outcomes free it.
    unlockCyclData(&call.axis(), block.CyclicLockKey);
    // The status may still date from before the target and say that the generator is at rest.
    // Without this mark and the wait for every record, the block could report done before the
    // movement has begun.
    block.CyclicMark = cyclic_mark(&call.axis());
    return error != 0 ? call.fail(error) : call.go(awaiting_fresh_status);
}

Step phasing_step(PhasingCall& call, MC_Phasing_typ& block)
{
    switch (block.State) {
    case idle_state: return take_phase(call, block);
    case sending_target: return send_target(call, block);
    case target_sent: return take_target_answer(call, block);
    case awaiting_fresh_status:
        return every_record_served(&call.axis(), block.CyclicMark) ? call.go(awaiting_rest) : Step::wait;
    default: {
        // `awaiting_rest` is handled here. The value is optional: while there is none, the
        // comparison is false and the block goes on waiting, as it does for any status other than
        // `at_rest`.
        const auto status =
            cyclic_value<GeneratorStatus>(&call.axis(), block.StatusParID, block.StatusOffset);
        return status == GeneratorStatus::at_rest ? call.go(done_state) : Step::wait;
    }
    }
}

} // namespace
} // namespace motion_library::shift

void MC_Phasing(MC_Phasing_typ* block)
{
    motion_library::run_block(*block, {.fb_id = fb_id::MC_Phasing}, motion_library::shift::phasing_step);
}
