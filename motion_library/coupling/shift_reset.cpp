#include "coupling/shift_reset.h"

#include "frame/axis_rest.h"
#include "frame/drive_blocks.h"
#include "state/library_records.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

/// Shifts of a higher kind than this outlast the end of a coupling.
constexpr uint16_t last_passing_kind = 1;

/// Returns whether the generator that `owner` holds is set back.
bool ResetShift(const DRX40AXIS_typ* slave, uint16_t owner, aut::Common<uint16_t> additive, uint16_t kind,
                uint8_t reset_mark, ParameterList& list)
{
    static constexpr DriveBlockRow generator[] = {{DriveBlockKind::mpgen}};
    const DriveBlocks blocks(slave, owner, generator);
    if (!blocks.created(DriveBlockKind::mpgen)) // the drive would refuse the whole list
        return false;
    if (kind > last_passing_kind && reset_mark != 1)
        return false;
    if (object_of(slave).automat.*additive.shadow == blocks(dfx::mpgen::output_value_i4))
        detach_shift(list, *slave, additive);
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

void detach_shift(ParameterList& list, const DRX40AXIS_typ& slave, aut::Common<uint16_t> additive)
{
    AutomatList(list, slave).set(additive, 0);
    list.overwrites(object_of(&slave).automat.*additive.shadow);
}

std::optional<ShiftReset> ResetPhaseAndOffsetShift(const DRX40AXIS_typ* slave, ParameterList& list)
{
    if (may_follow_master(*slave)) // it would jump
        return ShiftReset{};
    if (!lockMcModDfx(slave))
        return std::nullopt;
    const McObj& object = object_of(slave);
    const CouplingState& state = object.coupling;
    const ShiftReset reset = {ResetShift(slave, fb_id::MC_KQ_Phasing, aut::additive_master,
                                         object.phaseShift.activeKind, state.phaseShiftResetMark, list),
                              ResetShift(slave, fb_id::MC_KQ_Offset, aut::additive_slave,
                                         object.offsetShift.activeKind, state.offsetShiftResetMark, list)};
    unlockMcModDfx(slave);
    return reset;
}

void note_shift_reset(const DRX40AXIS_typ* slave, ShiftReset reset)
{
    CouplingState& state = object_of(slave).coupling;
    state.phaseShiftResetDone = reset.phase;
    state.offsetShiftResetDone = reset.offset;
    if (reset.phase)
        state.phaseShiftResetMark = 0;
    if (reset.offset)
        state.offsetShiftResetMark = 0;
}

} // namespace motion_library
