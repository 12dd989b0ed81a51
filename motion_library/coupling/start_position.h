/// The position of a master at which the automat of a slave starts. It counts from the master's periods. These may come to lie
/// elsewhere while the automat waits: the master is given another position, or another period.
#pragma once

#include "coupling/automat_list.h"
#include "coupling/master_link.h"

namespace motion_library
{

/// Enters the next position of the master that lies there in its period, as `MasterLink::start_position` finds it.
void add_start_position(AutomatList&, const MasterLink&, int32_t in_period, uint32_t step);
inline void add_start_position(AutomatList& automat, const MasterLink& link, int32_t in_period)
{
    add_start_position(automat, link, in_period, link.units().period);
}

/// Returns whether the periods lie elsewhere than when the start position was entered.
bool start_position_is_lost(const MasterLink&);

} // namespace motion_library
