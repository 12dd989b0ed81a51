/*
 * Sets a receive channel of a drive to a network data point, as a state machine that the block
 * calls until the result is no longer busy. The first state locks the receive channels, chooses
 * one and sends the settings as a parameter list. Once the list is accepted, the second state
 * waits for the answer, records the channel and gives back both locks, whose keys live in the
 * block between the calls.
 */
#include "frame/network_channels/receive_channels.h"

#include "frame/axis_request.h"
#include "frame/parameter_list.h"
#include "state/library_records.h"

namespace motion_library
{

namespace
{

TransferResult fail(ReceiveNetworkDataRequest& request, uint16_t error)
{
    request.errorId = error;
    return TransferResult::error;
}

/// Sets `request.receiveChannel`. Returns 0 or an error.
uint16_t choose_channel(ReceiveNetworkDataRequest& request)
{
    const auto& channels = object_of(request.axis).mcMod->receiveChannel;
    if (request.requestedChannel != 0) {
        request.receiveChannel = request.requestedChannel - 1;
        // A configured channel that is not reserved is refused here, even if it has the same data
        // point already.
        return may_take_by_number(channels[request.receiveChannel]) ? 0 : error::slave_channel_in_use;
    }
    // All four settings must match, because the list writes them again even for a shared channel
    // and would change the value under those who follow it.
    const auto same_point = [&point = request.point](const NetReceiveChannel& channel) {
        return channel.parId == 0 && channel.ownerFbId == 0 && channel.station == point.station &&
               channel.bitOffset == point.bitOffset && channel.dataType == point.dataType &&
               channel.option == point.interpolationMode;
    };
    return choose_shared_channel(channels, same_point, request.receiveChannel);
}

TransferResult configure(ReceiveNetworkDataRequest& request, uint16_t fb_id)
{
    // Must come before the choice, which uses the number less one as an array index.
    if (request.requestedChannel > receive_channels)
        return fail(request, error::input_parameter_invalid);
    ScopedKey receive_lock(object_of(request.axis).mcMod->receiveLock, request.receiveKey);
    if (!receive_lock)
        return TransferResult::busy;
    if (const uint16_t error = choose_channel(request))
        return fail(request, error);

    ParameterList list(request.axis, request.listKey);
    if (!list)
        return TransferResult::busy;
    const NetworkDataPoint& point = request.point;
    list.set(receive_parameters[request.receiveChannel].interpolation, point.interpolationMode);
    // Bit offset and data type have no parameter of their own per channel; the station entry after
    // them names the channel.
    list.set(parid::receive_data_bit_offset, point.bitOffset);
    list.set(parid::receive_data_type, point.dataType);
    add_receive_station(list, request.receiveChannel, point.station);
    // If the list is not accepted, the state stays as it is and the next call chooses a channel
    // afresh.
    if (list.send(ListKind::setup_no_shadows, fb_id, ncINIT, 1) == Sent::accepted) {
        receive_lock.keep();
        request.state = channel_setup::receiver_answer;
    }
    return TransferResult::busy;
}

TransferResult wait_for_list(ReceiveNetworkDataRequest& request)
{
    const ListAnswer answer = list_answer(request.axis);
    if (answer == ListAnswer::pending)
        return TransferResult::busy;
    const NetworkDataPoint& point = request.point;
    // Written only on success, so after an error the channel keeps its former record.
    if (answer == ListAnswer::done)
        object_of(request.axis).mcMod->receiveChannel[request.receiveChannel] = {
            .source = request.axis,
            .bitOffset = point.bitOffset,
            .station = point.station,
            .configured = 1,
            .reserved = request.requestedChannel != 0,
            .option = point.interpolationMode,
            .dataType = point.dataType};
    // The locks go back after the record is written, so that the next choice already sees the
    // channel as configured.
    unlockPositionReceive(request.axis, request.receiveKey);
    unlockMcObjParArray(request.axis, request.listKey);
    return answer == ListAnswer::done ? TransferResult::done : fail(request, error::drive_error);
}

} // namespace

// The parameter number fills the upper 16 bits and the station the lower ones: station 5 gives the
// number times 65536, plus 5.
void add_receive_station(ParameterList& list, uint8_t channel, uint8_t station)
{
    // Where a drive's send parameter would stand, the parameter of the bit offset says that a data point is meant.
    list.set(receive_parameters[channel].configuration,
             uint32_t{parid::receive_data_bit_offset} << 16 | station);
}

TransferResult ReceiveNetworkDataInit(ReceiveNetworkDataRequest& request, uint16_t fb_id)
{
    switch (request.state) {
    case channel_setup::receiver: return configure(request, fb_id);
    case channel_setup::receiver_answer: return wait_for_list(request);
    default: return TransferResult::busy;
    }
}

} // namespace motion_library
