/// The way of cyclic set values from a block to the drive: a place in the controller's frame, and a receive channel of the
/// drive that listens to it. All cyclic moves of an axis share both.
#pragma once

#include "cyclic_moves.h"

#include "frame/block_frame.h"

#include <optional>

namespace motion_library
{

/// One set value in drive units. A speed stands in the fraction.
struct SetValue
{
    int32_t units;
    float fraction;
};

/// Returns the position of the drive that a block's input means now, or nothing when that is no number. A position outside
/// the period sets `absolute`, and from then on none is taken as one inside the period. One inside the period
/// is taken where it is nearest to `last`, a position of the drive, or else to the axis.
std::optional<SetValue> to_set_position(const ModuloRecord&, CyclicSetPosition_typ input, bool& absolute,
                                        std::optional<int32_t> last);

/// Returns the index of the axis's own receive channel, else that of a free one, else nothing.
std::optional<uint8_t> find_set_value_channel(const DRX40AXIS_typ& axis);
/// Books a receive channel for the axis. It needs the receive lock and the axis's place. A channel that the axis has
/// already keeps its `ownerFbId`.
void book_set_value_channel(DRX40AXIS_typ& axis, uint8_t channel, uint16_t fb_id);

/// Asks the manager for the axis's place. Returns whether the request is on its way, under the list lock.
bool request_place(DRX40AXIS_typ& axis, uint8_t& list_key, uint16_t fb_id);
/// Returns the answer, and keeps the place when it is `done`.
ListAnswer take_place(McObj&);

/// Adds the entries that make a channel listen to the axis's place.
void add_set_value_channel(ParameterList&, const McObj&, uint8_t channel, uint8_t interpolation);

/// Puts a value into the axis's place, with a new time stamp: the drive gives up after three cycles without one.
void write_set_value(const McObj&, SetValue);
/// Returns the value that was written last.
SetValue last_set_value(const McObj&);

} // namespace motion_library
