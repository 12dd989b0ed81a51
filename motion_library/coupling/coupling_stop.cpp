#include "coupling/coupling_stop.h"

#include "single_axis/moves/limits.h"

namespace motion_library
{

float halt_deceleration(const DRX40AXIS_typ& slave) { return limits_by_type(slave).decelPos; }

void add_halt(ParameterList& list, const DRX40AXIS_typ& slave, float deceleration)
{
    list.set(par_id(object_of(&slave), Slot::halt), deceleration);
}

Step coupling::stop_slave(DRX40AXIS_typ& slave, float deceleration, uint16_t fb_id)
{
    if (!LockStopConfig(&slave))
        return Step::wait;
    nc_axis_record& record = *slave.head.nc_object->axis_record;
    record.stop_decel = deceleration;
    record.stop_mode = stop_mode::deceleration;
    if (McNcaction(&slave, ncMOVE, ncSTOP, fb_id) == action_status::accepted)
        return Step::next; // the manager opens the lock when it has served the stop
    UnlockStopConfig(&slave);
    return Step::wait;
}

} // namespace motion_library
