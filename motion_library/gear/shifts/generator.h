/// The position generator in a slave's drive that makes a shift, and the channel through which one block at a time gets
/// it. The generator's output is the additive master or the additive slave of the cam automat.
#pragma once

#include "coupling/automat_list.h"
#include "coupling/master_link.h"
#include "coupling/shift_reset.h"
#include "frame/axis_rest.h"
#include "frame/block_frame.h"
#include "frame/followers.h"

#include "function_block_ids.h"
#include "shifts.h"

namespace motion_library::shift
{

/// Modes of the generator beside those of `shift_mode`.
inline constexpr uint16_t generator_off = 0;
inline constexpr uint16_t in_master_zone = 5;

/// Above `at_rest`, the generator moves, runs at its speed or waits for its zone.
enum class GeneratorStatus : uint8_t
{
    off = 0,
    at_rest = 1,
    at_speed = 3
};

/// Makes a generator's output the additive axis, unless it is that already. The slave does not jump by this.
inline void add_to_automat(ParameterList& list, const DRX40AXIS_typ& slave, ShiftOf shift, uint16_t output)
{
    AutomatList(list, slave).set(additive_axis(shift), output);
}

/// A slave that is coupled again without a reset would jump with the generator. So would one that an event move has taken: it
/// follows its master until the event comes.
inline bool may_return_to_zero(const DRX40AXIS_typ& axis, ShiftOf shift)
{
    McObj& slave = object_of(&axis);
    return !event_move_commands(slave) &&
           (!is_coupled(slave) || reset_marks(slave, shift).done == GeneratorReset::set_back);
}

/// Takes the channel under the object lock. Returns false when the block has ended because another one has it.
template <class Block>
bool take_channel(BlockCall<Block>& call, const AxisLock&, ShiftOf shift)
{
    if (lockShiftFB(&call.axis(), call.kept.ShiftLockKey, call.fb_id()))
        return true;
    call.fail_at_once(shift == ShiftOf::offset ? error::offset_shift_active : error::phase_shift_active);
    return false;
}

} // namespace motion_library::shift
