/// A phase shift or an offset shift that is left over from an earlier coupling must not move the slave in the next one.
/// So every list that starts the automat begins with the entries that set the shift generators back to 0, or switch off those that
/// keep their shift.
#pragma once

#include "coupling/automat_list.h"

#include "function_block_ids.h"
#include "shifts.h"

#include <optional>

namespace motion_library
{

/// Returns the block under whose id the generator is booked that the start of a coupling sets back.
constexpr uint8_t generator_owner(ShiftOf shift)
{
    return shift == ShiftOf::offset ? fb_id::MC_KQ_Offset : fb_id::MC_KQ_Phasing;
}

constexpr aut::Common<uint16_t> additive_axis(ShiftOf shift)
{
    return shift == ShiftOf::offset ? aut::additive_slave : aut::additive_master;
}

/// What the shift blocks and `ResetPhaseAndOffsetShift` tell each other.
struct ResetMarks
{
    uint8_t& wanted; ///< the next coupling sets the generator back, whatever the kind of the shift
    GeneratorReset& done;
};

inline ResetMarks reset_marks(McObj& slave, ShiftOf shift)
{
    CouplingState& state = slave.coupling;
    return shift == ShiftOf::offset ? ResetMarks{state.offsetShiftResetMark, state.offsetShiftResetDone}
                                    : ResetMarks{state.phaseShiftResetMark, state.phaseShiftResetDone};
}

/// Has the automat forget a shift's generator, which leaves the slave's place as it is. Do this before the generator is set
/// back: a halted automat goes on watching its master and can be restarted.
void detach_shift(ParameterList&, const DRX40AXIS_typ& slave, ShiftOf);

/// What a list does to both generators, as far as the axis has them.
struct ShiftReset
{
    GeneratorReset phase;
    GeneratorReset offset;
};

/// Enters the resets into a list that is sent `with_drive_blocks`. Returns nothing, and enters nothing, while the
/// channel's drive blocks are locked.
std::optional<ShiftReset> ResetPhaseAndOffsetShift(const DRX40AXIS_typ* slave, ParameterList&);

/// Tells the shift blocks where their generators start. Call it when the manager has accepted the list: one that has to
/// be built again then gets the same entries.
void note_shift_reset(const DRX40AXIS_typ* slave, ShiftReset);

} // namespace motion_library
