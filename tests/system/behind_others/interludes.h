/// What may come in between two runs that are compared, and leave something behind. Each returns what it has done.
#pragma once

#include "workshop.h"

namespace behind_others
{

/// Has the block work at other speeds and ramps than a compared run does, with other inputs, for any time, and sometimes with another
/// override or in other units. Its program may be gone in the middle of that.
std::string disturb_by(Workshop&, const std::string& block, int seed);
/// Writes speeds and ramps by their numbers.
std::string write_parameters(Workshop&, int seed);
/// Whatever is created in a drive once for each start takes some cycles in the next run.
std::string lose_drive(Workshop&, int seed);

} // namespace behind_others
