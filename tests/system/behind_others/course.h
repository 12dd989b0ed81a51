/// What can be seen of a block at work, and how that differs from what the same block has done before.
#pragma once

#include "../badly_treated/operated_block.h"

#include <map>
#include <string>
#include <vector>

namespace behind_others
{

/// The parameters of drive blocks begin here.
inline constexpr uint32_t first_drive_block = 0x8000;

/// How far both axes have come, in drive units.
struct Ways
{
    int32_t master, slave;
};

/// What the axis structure shows.
struct AxisShown
{
    int state, error;

    bool operator==(const AxisShown&) const = default;
};

struct Course
{
    std::vector<badly_treated::Outputs> outputs; ///< each that differs from the one before, without the state
    std::vector<AxisShown> slave, master;        ///< likewise
    std::vector<Ways> alone;                     ///< in each cycle, from the axis's first movement on
    std::vector<Ways> led;                       ///< likewise, from that of the master on
    std::vector<Ways> end;                       ///< likewise, behind the fall of the trigger
    bool has_commands = false;                   ///< the block may have got some while the axes moved
    /// What the block has written into a drive on the bus, by parameter.
    std::map<uint16_t, uint32_t> settings;

    /// Returns whether the drive had no room left for what the block needs there.
    bool lacks_room() const;
    /// Returns whether it had none for the block beside it, whose error only the slave shows.
    bool helper_lacks_room() const;
};

/// Returns what is different in the second course, or "".
std::string difference(const Course& first, const Course& second);

} // namespace behind_others
