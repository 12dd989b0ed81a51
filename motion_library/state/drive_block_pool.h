/// A drive offers eight instances of each kind of function block for the library. The pool of a channel says who has
/// which, so that two blocks never configure the same instance. It has no way to free one: a block keeps its owner id
/// and finds its instances again with it. The pool is emptied when the drive restarts. No channel gives out an owner id
/// twice, and since a block takes its id along to another axis, no two channels give out the same while there are others.
///
/// Booking needs `lockMcModDfx`. Instances are numbered 0 to 7 and given out from 7 downwards.
#pragma once

#include <bitset>
#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

inline constexpr int drive_block_kinds = 20;
inline constexpr int pool_instances = 8;

/// Kinds of drive blocks in the pool, 1 to 20; the drive has other numbers for them. No block uses the missing ones.
enum class DriveBlockKind : uint16_t
{
    arith = 2,  ///< sum, difference or product of two inputs
    camcon = 3, ///< cam switch
    cmp = 4,    ///< comparator
    curve = 5,  ///< follows a cam profile
    delay = 6,
    evwr = 9,   ///< writes a parameter at an event
    latch = 12, ///< keeps a value at a trigger
    logic = 13,
    mpgen = 14, ///< position generator
    mux = 15,   ///< selects one of its inputs
    pid = 16,
    var = 17, ///< variables
    bit = 19, ///< masks, shifts and packs bits
    count = 20
};

/// One bit for each owner id. Ids run from 1 to 254.
using OwnerIds = std::bitset<UINT8_MAX + 1>;

/// Who has the instances of one kind of drive block in one drive channel.
struct DfxResource
{
    uint16_t used; ///< instances 8 - used .. 7 are given out
    uint8_t owner[pool_instances];
    uint8_t fbId[pool_instances];
    const DRX40AXIS_typ* axis[pool_instances];
    uint8_t created[pool_instances]; ///< the block has had the instance made in the drive
};

/// `DfxFind` returns this when no instance is booked for the block yet.
inline constexpr uint16_t not_booked = 0xFFFF;

/// Points `record` to the instances of a kind in the axis's channel. Returns 0, or an error for a kind that does not
/// exist.
uint16_t SelectDfxResource(const DRX40AXIS_typ* axis, uint16_t kind, DfxResource*& record);

/// Books `count` instances; `index` is the lowest. An owner id of 0 is replaced by a new one; without `owner`, block
/// and axis alone tell whose the instances are. Returns 0 or an error.
uint16_t DfxAlloc(uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                  uint16_t& index);
/// Finds the instances that `DfxAlloc` has booked for the same arguments. Returns 0, `not_booked` or an error.
uint16_t DfxFind(const uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                 uint16_t& index);
/// Finds the instances, and books them if there are none yet. Returns 0 or an error.
uint16_t DfxFindAlloc(uint8_t* owner, const DRX40AXIS_typ* axis, uint8_t fb_id, uint16_t kind, uint8_t count,
                      uint16_t& index);

} // namespace motion_library
