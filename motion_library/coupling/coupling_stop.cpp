/*
 * Supplies the halt that ends a coupling: the slave's positive deceleration limit and the entry
 * carrying a deceleration.
 */
#include "coupling/coupling_stop.h"

#include "single_axis/moves/limits.h"

namespace motion_library
{

float halt_deceleration(const DRX40AXIS_typ& slave) { return limits_by_type(slave).decelPos; }

void add_halt(ParameterList& list, const DRX40AXIS_typ& slave, float deceleration)
{
    list.set(par_id(object_of(&slave), Slot::halt), deceleration);
}

} // namespace motion_library
