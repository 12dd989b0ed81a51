/*
 * Settles which axis a slave follows and converts the master's values for the drive.
 * `choose_master` finds the axis. A `MasterLink` then converts with the modulo record of that
 * axis, or with `drive_units` if the source is no axis. `publish` leaves the link in the slave's
 * coupling state, and `published_master` rebuilds it from there, so a later edge can be compared
 * with the running coupling.
 */
#include "coupling/master_link.h"

#include "frame/axis_checks.h"
#include "frame/network_channels/master_send.h"
#include "frame/unit_conversion.h"

#include "error_numbers.h"

#include <algorithm>
#include <cmath>

namespace motion_library
{

uint16_t choose_master(DRX40AXIS_typ* master, uint16_t master_par_id, DRX40AXIS_typ* slave,
                       DRX40AXIS_typ*& chosen)
{
    // A parameter without a master is one of the slave's own.
    if (master == nullptr && master_par_id != 0)
        master = slave;
    uint16_t error = 0;
    if (!axisValid(master, nullptr, error))
        return error;
    if (!axesLinkable(master, slave))
        return error::axis_invalid;
    chosen = master;
    return 0;
}

float commanded_speed(const DRX40AXIS_typ& axis)
{
    const McObj& object = object_of(&axis);
    const float commanded =
        to_drive_speed(object.modulo, object.plcopen.CommandedVelocity) * object.velocityOverride;
    return std::max(std::abs(axis_of(object).status.speed), std::abs(commanded));
}

uint16_t MasterLink::source() const { return master_source(master, slave, parId, receiveChannel); }

const ModuloRecord& MasterLink::units() const { return is_axis() ? object_of(master).modulo : drive_units; }

bool MasterLink::to_position(float user, int32_t& drive) const
{
    return to_drive_position(units(), user, drive);
}

bool MasterLink::to_distance(float user, int32_t& drive) const
{
    return to_drive_distance(units(), user, drive);
}

float MasterLink::to_speed(float user) const { return to_drive_speed(units(), user); }

float MasterLink::max_speed(float converted) const
{
    if (converted > standstill_speed)
        return converted;
    // No usable speed was given, so the present one serves, but never less than the standstill
    // speed.
    return is_axis() ? std::max(standstill_speed, master->status.speed) : standstill_speed;
}

bool MasterLink::runs_backwards() const
{
    const bool switched_on = master->controller.on != 0 || is_virtual(*master);
    return is_axis() && switched_on && master->status.speed < -standstill_speed;
}

int32_t MasterLink::start_interval() const
{
    // Without a period the interval is 1, never 0.
    return units().period != 0 ? static_cast<int32_t>(units().period) : 1;
}

int32_t MasterLink::start_position(int32_t in_period) const
{
    return start_position(in_period, units().period);
}

int32_t MasterLink::start_position(int32_t in_period, uint32_t step) const
{
    if (units().period == 0)
        return in_period;
    const PeriodicPosition now = position_of(units());
    const int64_t passed_by = int64_t{now.inside} - in_period;
    // Rounds up to whole steps, so the start is never behind the master. With period and step
    // 1000, base 5000 and 700 inside, a start at 200 was passed by 500: one step, giving 6200. A
    // start at 900 needs none and gives 5900.
    const int64_t steps = passed_by > 0 && step != 0 ? (passed_by + step - 1) / step : 0;
    return static_cast<int32_t>(now.base + (in_period + steps * step));
}

void MasterLink::publish(float converted_max_speed) const
{
    CouplingState& state = object_of(slave).coupling;
    state.autMasterAxis = master;
    state.autMasterParIdIn = parId;
    state.autMasterParId = source();
    state.autMaxMasterSpeed =
        is_axis() ? converted_max_speed : std::max(standstill_speed, converted_max_speed);
}

MasterLink published_master(DRX40AXIS_typ* slave)
{
    const CouplingState& state = object_of(slave).coupling;
    // Before anything is published, the slave stands in as its own master.
    return {.master = state.autMasterAxis != nullptr ? state.autMasterAxis : slave,
            .slave = slave,
            .parId = state.autMasterParIdIn};
}

} // namespace motion_library
