#include "coupling/shift_reset.h"

#include "frame/axis_rest.h"
#include "frame/drive_blocks.h"
#include "state/library_records.h"

namespace motion_library
{

namespace
{

/// Returns whether the shift's generator is set back.
bool ResetShift(const DRX40AXIS_typ* slave, ShiftOf shift, ParameterList& list)
{
    static constexpr DriveBlockRow generator[] = {{DriveBlockKind::mpgen}};
    const uint16_t owner = generator_owner(shift);
    const DriveBlocks blocks(slave, owner, generator);
    if (!blocks.created(DriveBlockKind::mpgen)) // the drive would refuse the whole list
        return false;
    const ShiftChannel& channel = shift_channel(slave, owner);
    const bool kept =
        channel.activeKind >= shift_kind::absolute_kept && reset_marks(object_of(slave), shift).wanted == 0;
    if (kept && !is_left(channel.lock, longest_pause))
        return false;
    // Nobody has ended a kept shift whose block is no longer called: it may still run, and must not move the slave.
    if (object_of(slave).automat.*additive_axis(shift).shadow == blocks(dfx::mpgen::output_value_i4))
        detach_shift(list, *slave, shift);
    if (kept)
        return false;
    blocks.set(list, dfx::mpgen::mode, 0);
    blocks.set(list, dfx::mpgen::target_position, 0);
    return true;
}

/// An automat of the user program can be started while it runs, and a slave that waits for the event of an event move goes
/// on with its coupling.
bool may_follow_master(const DRX40AXIS_typ& slave)
{
    const McObj& object = object_of(&slave);
    const bool coupled = object.axisState >> 8 == plcopen_state::synchronized_motion;
    return (coupled && slave.movement.subject != movement::none) || event_move_commands(object);
}

} // namespace

void detach_shift(ParameterList& list, const DRX40AXIS_typ& slave, ShiftOf shift)
{
    const auto additive = additive_axis(shift);
    AutomatList(list, slave).set(additive, 0);
    list.overwrites(object_of(&slave).automat.*additive.shadow);
}

std::optional<ShiftReset> ResetPhaseAndOffsetShift(const DRX40AXIS_typ* slave, ParameterList& list)
{
    if (may_follow_master(*slave)) // it would jump
        return ShiftReset{};
    if (!lockMcModDfx(slave))
        return std::nullopt;
    const ShiftReset reset = {ResetShift(slave, ShiftOf::phase, list),
                              ResetShift(slave, ShiftOf::offset, list)};
    unlockMcModDfx(slave);
    return reset;
}

void note_shift_reset(const DRX40AXIS_typ* slave, ShiftReset reset)
{
    const auto note = [&](ShiftOf shift, bool done) {
        const ResetMarks marks = reset_marks(object_of(slave), shift);
        marks.done = done;
        if (done)
            marks.wanted = 0;
    };
    note(ShiftOf::phase, reset.phase);
    note(ShiftOf::offset, reset.offset);
}

} // namespace motion_library
