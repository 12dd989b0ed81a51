// MC_KQ_InitModPos: the drive gets the period first, and only then the library counts in it.

#include "parameter_lists.h"

#include "frame/block_frame.h"
#include "frame/hand_over.h"

#include "function_block_ids.h"
#include "publish.h"

#include <algorithm>
#include <limits>

namespace motion_library
{

namespace
{

using ModPosCall = BlockCall<MC_KQ_InitModPos_typ>;

constexpr uint8_t sending_period = 1;
constexpr uint8_t waiting_for_period = 2;

bool is_at_rest(const McObj& object) { return object.axisState <= state_standstill; }

Step take_period(ModPosCall& call, MC_KQ_InitModPos_typ& block)
{
    if (!is_at_rest(call.object()))
        return call.fail(error::axis_state_not_allowed);
    block.PeriodLatch = block.Period;
    block.FactorLatch = std::max<uint32_t>(block.Factor, 1);
    if (block.PeriodLatch > std::numeric_limits<int32_t>::max())
        return call.fail(error::input_parameter_invalid);
    return call.go(sending_period);
}

/// Needs the list lock and the object lock, so that no movement starts in the old units.
Step change_units(ModPosCall& call, const MC_KQ_InitModPos_typ& block)
{
    McObj& object = call.object();
    const DRX40AXIS_typ& axis = call.axis();
    ModuloRecord& modulo = object.modulo;
    const bool new_period = block.PeriodLatch != modulo.period;
    const bool changes = new_period || block.FactorLatch != modulo.units;
    set_period_and_units(modulo, block.PeriodLatch, block.FactorLatch);
    if (new_period) {
        ModuloInit(modulo, axis.status.position);
        const PeriodicPosition target =
            split_position(object.commandedOffset + object.commandedPos, modulo.period);
        object.commandedOffset = target.base;
        object.commandedPos = target.inside;
    }
    Modulo(modulo, axis.status.position); // whoever sees `Done` reads the new position

    if (changes) {
        // The axis is at rest, maybe short of its last target.
        object.plcopen.CommandedPosition = modulo.position;
        // Blocks that are at work begin anew then.
        publish(object.unitsResetCount, object.unitsResetCount + 1);
        announce_new_periods(object);
        note_new_units(object);
    }
    if (new_period)
        replace_new_position(object, position_taken, periods_moved);

    take_limits(object, axis);
    object.plcopen.swLimitsIgnored = modulo.period != 0 || !is_real(axis);
    object.periodInDoubt = 0;
    return call.go(done_state);
}

Step send_period(ModPosCall& call, MC_KQ_InitModPos_typ& block)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    McObj& object = call.object();
    if (!is_at_rest(object))
        return call.fail(error::axis_state_not_allowed);

    const bool periodic = block.PeriodLatch != 0;
    if (!periodic && !is_real(call.axis()))
        return change_units(call, block);
    if (periodic)
        list.set(par_id(object, Slot::period), block.PeriodLatch);
    // The drive lays its periods from 0 on then. Those that the axis has already stay where they are.
    if (periodic && block.PeriodLatch == object.modulo.period)
        list.set(par_id(object, Slot::period_offset), position_of(object.modulo).base);
    list.set(par_id(object, Slot::ignore_sw_limits), uint8_t{periodic});
    object.periodInDoubt = 1;
    return call.send(list, ListKind::setup_no_shadows, waiting_for_period);
}

Step wait_for_period(ModPosCall& call, MC_KQ_InitModPos_typ& block)
{
    const ListAnswer answer = list_answer(block.AxisLatch);
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::parameter_list_failed);
    const AxisLock lock(block.AxisLatch);
    return lock ? change_units(call, block) : Step::wait;
}

Step period_step(ModPosCall& call, MC_KQ_InitModPos_typ& block)
{
    switch (block.State) {
    case idle_state: return take_period(call, block);
    case sending_period: return send_period(call, block);
    default: return wait_for_period(call, block);
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitModPos(MC_KQ_InitModPos_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_InitModPos}, period_step);
}
