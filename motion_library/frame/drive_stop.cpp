/*
 * Decides how an axis is to stop and hands that stop to the manager. chosen_stop and quickstop
 * only fill in a DriveStop; stop_axis writes it into the axis record under the stop lock and
 * starts the action. The last two functions look at what the drive does afterwards, and
 * stop_for_refused_halt returns a stop that its caller still has to hand over.
 */
#include "frame/drive_stop.h"

#include "axis_parameters.h"

#include "frame/hand_over.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

#include "drive_status.h"

#include <algorithm>

namespace motion_library
{

DriveStop chosen_stop(const McObj& object, float deceleration)
{
    const uint8_t configuration = object.plcopen.stopMode;
    if (configuration == no_stop_configuration)
        return {.deceleration = deceleration};
    return {.mode = stop_mode::configuration, .configuration = configuration};
}

DriveStop quickstop(const DRX40AXIS_typ& axis)
{
    return {.mode = stop_mode::quickstop, .deceleration = is_virtual(axis) ? axis.basis_move.decel_pos : 0};
}

bool stop_axis(DRX40AXIS_typ& axis, const DriveStop& stop, uint16_t fb_id)
{
    if (!LockStopConfig(&axis))
        return false;
    // The record is filled under the lock and before the action, so that the manager never serves
    // a half-written stop.
    nc_axis_record& record = *axis.head.nc_object->axis_record;
    record.stop_mode = stop.mode;
    record.stop_decel = stop.deceleration;
    if (stop.mode == stop_mode::configuration)
        axis.stop.config_index = stop.configuration;
    if (McNcaction(&axis, ncMOVE, ncSTOP, fb_id) == action_status::accepted)
        return true; // the manager opens the lock when it has served the stop
    // The manager does not serve a stop that it has not accepted, so the lock must be opened here,
    // or the next try would fail at LockStopConfig.
    UnlockStopConfig(&axis);
    return false;
}

bool stop_is_refused(const DRX40AXIS_typ& axis)
{
    const nc_axis_record& record = *axis.head.nc_object->axis_record;
    // While a stop is busy or the lock is held, the drive may still obey, so the answer is false
    // until both are 0.
    return record.stop_busy == 0 && record.stop_lock == 0 && axis.movement.subject != movement::none &&
           axis.movement.subject != ncMOVE_STOP;
}

std::optional<DriveStop> stop_for_refused_halt(const DRX40AXIS_typ& axis)
{
    const McObj& object = object_of(&axis);
    const nc_object& nc = *object.ncObject;
    const uint32_t moving = is_real(axis) ? drive_status::MOVING : drive_status::VAX_MOVING;
    const bool moves = (nc.module->channel[nc.channel].status_block->status_word & moving) != 0;
    if (!moves || axis.movement.subject == ncMOVE_STOP || is_stopped(object))
        return std::nullopt;
    const bool halts = std::ranges::any_of(own_entries(object), [&](const par_entry_shadow& entry) {
        return entry.par_id == par_id(object, Slot::halt) || entry.par_id == par_id(object, Slot::stop);
    });
    if (!halts)
        return std::nullopt;
    // The drive may have refused the halt because it was too flat, so the axis stops as steeply as it may in both directions.
    return chosen_stop(object, is_virtual(axis) ? axis.basis_move.decel_pos
                                                : std::min(axis.limits.decel_pos, axis.limits.decel_neg));
}

} // namespace motion_library
