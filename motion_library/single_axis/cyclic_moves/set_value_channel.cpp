/*
 * Turns the set position of a block into drive units and carries set values to the drive through a
 * buffer that the blocks of an axis share. `request_place` asks for that buffer and `take_place`
 * keeps the answer in `setValuePlace`; a receive channel is then found and booked, and
 * `add_set_value_channel` makes the drive listen. From then on `write_set_value` fills the buffer
 * in each cycle. Booking, writing and reading back use the place unchecked, so `take_place` must
 * have succeeded before.
 */
#include "single_axis/cyclic_moves/set_value_channel.h"

#include "frame/axis_request.h"
#include "frame/network_channels/receive_channels.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/move_target.h"

#include "publish.h"

#include <cstring>

namespace motion_library
{

namespace
{

// The block's id is not compared, so a channel booked by one block is found again by the next
// block on the same axis.
bool carries_set_values(const NetReceiveChannel& channel, const DRX40AXIS_typ& axis)
{
    return channel.configured != 0 && channel.ownerFbId != 0 && channel.source == &axis;
}

/// Returns the start of the period in which `position` is nearest to `last`, or else to the axis.
int32_t nearest_period(const ModuloRecord& axis, int64_t position, std::optional<int32_t> last)
{
    // With `last`, the reference moves from the axis to that position, and the choice below is
    // made from there.
    PeriodicPosition now = position_of(axis);
    if (last)
        now = split_target(now, *last - (now.base + now.inside), axis.period); // wraps
    const int64_t period = axis.period;
    const int64_t twice_the_way = 2 * (position - now.inside);
    // With a period of 3600 and the reference at 100 inside it, a position of 3500 gives 6800, so
    // the period before is taken and the way is -200 instead of 3400. Exactly half a period goes
    // backwards in either case. Doubling the way avoids halving an odd period.
    if (twice_the_way >= period)
        return static_cast<int32_t>(now.base - period);
    return static_cast<int32_t>(twice_the_way < -period ? now.base + period : now.base);
}

} // namespace

std::optional<SetValue> to_set_position(const ModuloRecord& axis, CyclicSetPosition_typ input, bool& absolute,
                                        std::optional<int32_t> last)
{
    const float of_fraction = input.Fraction * static_cast<float>(axis.units);
    int32_t whole = 0;
    if (!to_dint(of_fraction, whole))
        return std::nullopt;
    // The whole units stay out of the float, which would lose digits on large positions, and the
    // product is formed in 64 bits.
    int64_t position = int64_t{input.Integer} * axis.units + whole;
    if (axis.period != 0) {
        // With a period of 3600, -1 to 3600 still count as inside. The flag belongs to the caller
        // and stays set over later calls.
        absolute |= position < -1 || position > axis.period;
        if (!absolute)
            position += nearest_period(axis, position, last);
    }
    return SetValue{static_cast<int32_t>(position), of_fraction - static_cast<float>(whole)};
}

std::optional<uint8_t> find_set_value_channel(const DRX40AXIS_typ& axis)
{
    const auto is_own = [&](const NetReceiveChannel& channel) { return carries_set_values(channel, axis); };
    uint8_t index = 0;
    // `index` has a meaning only when the answer is 0.
    if (choose_shared_channel(object_of(&axis).mcMod->receiveChannel, is_own, index) != 0)
        return std::nullopt;
    return index;
}

void book_set_value_channel(DRX40AXIS_typ& axis, uint8_t channel, uint16_t fb_id)
{
    const McObj& object = object_of(&axis);
    if (carries_set_values(object.mcMod->receiveChannel[channel], axis))
        return; // its owner stays the block whose values the drive has followed last
    const SetValuePlace& place = object.setValuePlace;
    // The id is cut to a byte, and that byte must not be 0, or `carries_set_values` would take the
    // channel for a free one.
    object.mcMod->receiveChannel[channel] = {.ownerFbId = static_cast<uint8_t>(fb_id),
                                             .source = &axis,
                                             .sendBuffer = place.buffer,
                                             .bitOffset = place.bitOffset,
                                             .station = place.station,
                                             .configured = 1,
                                             .dataType = place.dataType};
}

bool request_place(DRX40AXIS_typ& axis, uint8_t& list_key, uint16_t fb_id)
{
    AxisRequest request(&axis, list_key);
    if (!request)
        return false;
    nc_broadcast_req& record = object_of(&axis).networkRequest.broadcast;
    // `take_place` reads `done` and `error` from this record in later calls, so the answer to an
    // earlier request must be gone before sending.
    record = {};
    return request.send(ncNET_COUPLING, ncBROADCAST, &record, fb_id, record.done, record.error);
}

ListAnswer take_place(McObj& object)
{
    const nc_broadcast_req& answer = object.networkRequest.broadcast;
    if (answer.done == 0)
        return answer.error == 0 ? ListAnswer::pending : ListAnswer::error;
    SetValuePlace& place = object.setValuePlace;
    place.timeSource = answer.time_source;
    place.cycleUs = answer.cycle_us;
    place.bitOffset = answer.bit_offset;
    place.dataType = answer.data_type;
    place.station = answer.node;
    // The buffer comes last because `book_channel` takes a pointer that is not null as the sign of
    // a complete place.
    publish(place.buffer, static_cast<uint8_t*>(answer.data));
    return ListAnswer::done;
}

void add_set_value_channel(ParameterList& list, const McObj& object, uint8_t channel, uint8_t interpolation)
{
    const SetValuePlace& place = object.setValuePlace;
    if (place.timeSource != nullptr)
        list.set(parid::receive_data_cycle_time, place.cycleUs);
    // These ids name no channel, so they have to stand before the station entry of the channel
    // that is to take them.
    list.set(parid::receive_data_type, place.dataType);
    list.set(parid::receive_data_bit_offset, place.bitOffset);
    list.set(receive_parameters[channel].interpolation, interpolation);
    add_receive_station(list, channel, place.station);
    // The channel has taken the cycle time. Left standing, it makes the drive refuse the next data point without a stamp.
    if (place.timeSource != nullptr)
        list.set(parid::receive_data_cycle_time, uint32_t{0});
}

void write_set_value(const McObj& object, SetValue value)
{
    const SetValuePlace& place = object.setValuePlace;
    std::memcpy(place.buffer, &value, sizeof(value));
    if (place.timeSource != nullptr)
        std::memcpy(place.buffer + sizeof(value), place.timeSource, sizeof(*place.timeSource));
}

SetValue last_set_value(const McObj& object)
{
    SetValue value;
    // After a speed the units are 0, so a caller must know that a position was written last.
    std::memcpy(&value, object.setValuePlace.buffer, sizeof(value));
    return value;
}

} // namespace motion_library
