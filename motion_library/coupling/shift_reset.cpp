#include "coupling/shift_reset.h"

#include "frame/axis_rest.h"
#include "frame/drive_blocks.h"
#include "frame/followers.h"
#include "state/library_records.h"

namespace motion_library
{

namespace
{

GeneratorReset ResetShift(const DRX40AXIS_typ* slave, ShiftOf shift, ParameterList& list)
{
    static constexpr DriveBlockRow generator[] = {{DriveBlockKind::mpgen}};
    const uint16_t owner = generator_owner(shift);
    const DriveBlocks blocks(slave, owner, generator);
    if (!blocks.created(DriveBlockKind::mpgen)) // the drive would refuse the whole list
        return GeneratorReset::none;
    McObj& object = object_of(slave);
    const bool kept = shift_channel(slave, owner).activeKind >= shift_kind::absolute_kept &&
                      reset_marks(object, shift).wanted == 0;
    if (kept) {
        if (is_coupled(object)) // the coupling goes on, and its block with the shift
            return GeneratorReset::none;
        // The shift may still be under way, and move along with a slave that has followed its master all the time.
        blocks.set(list, dfx::mpgen::mode, 0);
        return GeneratorReset::switched_off;
    }
    if (object.automat.*additive_axis(shift).shadow == blocks(dfx::mpgen::output_value_i4))
        detach_shift(list, *slave, shift);
    blocks.set(list, dfx::mpgen::mode, 0);
    blocks.set(list, dfx::mpgen::target_position, 0);
    return GeneratorReset::set_back;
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
    const auto note = [&](ShiftOf shift, GeneratorReset done) {
        const ResetMarks marks = reset_marks(object_of(slave), shift);
        if (done != GeneratorReset::none)
            marks.done = done;
        if (done == GeneratorReset::set_back)
            marks.wanted = 0;
    };
    note(ShiftOf::phase, reset.phase);
    note(ShiftOf::offset, reset.offset);
}

} // namespace motion_library
