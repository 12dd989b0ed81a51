/*
 * Enters an automat's start position together with a mark of the master at that moment, and later
 * compares that mark to find the position outdated.
 */
#include "coupling/start_position.h"

namespace motion_library
{

void add_start_position(AutomatList& automat, const MasterLink& link, int32_t in_period, uint32_t step)
{
    object_of(link.slave).coupling.startMark = present_mark(object_of(link.master));
    automat.set(aut::start_position, link.start_position(in_period, step));
}

bool start_position_is_lost(const MasterLink& link)
{
    return link.is_axis() && !is_current(object_of(link.slave).coupling.startMark, object_of(link.master));
}

} // namespace motion_library
