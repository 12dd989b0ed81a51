#include "gear/shifts/generator_master.h"

#include "frame/unit_conversion.h"
#include "single_axis/moves/limits.h"

#include <algorithm>
#include <cmath>

namespace motion_library::shift
{

namespace
{

bool has_master(const DRX40AXIS_typ* slave)
{
    const CouplingState& coupling = object_of(slave).coupling;
    return coupling.autMasterAxis != nullptr || coupling.autMasterParIdIn != 0;
}

/// Returns the highest speed that can be foreseen for a master, so that a shift which begins along with it keeps its limits.
/// One that is itself coupled gets as much faster as its own master. What an axis that stands will do, nobody knows: it may
/// go up to `limit`.
float present_speed(DRX40AXIS_typ* axis, float limit)
{
    float speed = commanded_speed(*axis);
    if (is_coupled(object_of(axis))) {
        const MasterLink link = published_master(axis);
        speed = std::abs(axis->status.speed);
        if (link.is_axis() && !stands(*link.master))
            speed *= commanded_speed(*link.master) / std::abs(link.master->status.speed);
    }
    return speed > standstill_speed ? speed : limit;
}

} // namespace

const ModuloRecord* shift_units(DRX40AXIS_typ* slave, ShiftOf shift, bool by_parameter)
{
    if (by_parameter)
        return &drive_units;
    if (shift == ShiftOf::offset)
        return &object_of(slave).modulo;
    return has_master(slave) ? &published_master(slave).units() : nullptr;
}

uint16_t find_generator_master(DRX40AXIS_typ* slave, uint16_t mode, const ModuloRecord& shift_units,
                               float max_velocity, GeneratorMaster& master)
{
    const McObj& object = object_of(slave);
    if (!std::isfinite(max_velocity))
        return error::input_parameter_invalid;
    if ((mode & shift_mode::by_coupling_master) == 0) {
        master = {par_id(object, Slot::automat_slave_position), &shift_units,
                  present_speed(slave, limits_by_type(*slave).speedPos)};
    } else if (has_master(slave)) {
        const MasterLink link = published_master(slave);
        float speed = object.coupling.autMaxMasterSpeed;
        if (link.is_axis()) // a virtual one may be moved faster than its limit says
            speed = present_speed(link.master, std::max(speed, limits_by_type(*link.master).speedPos));
        master = {object.coupling.autMasterParId, &link.units(), speed};
    } else {
        return max_velocity > standstill_speed ? error::input_parameter_invalid : error::master_axis_missing;
    }
    if (const float given = to_drive_speed(*master.units, max_velocity); given > standstill_speed)
        master.max_speed = given;
    return 0;
}

} // namespace motion_library::shift
