// MC_KQ_InitReceiveNetworkEnc: looks its data points up, gives each a receive channel, then sets the virtual encoder.

#include "parid_transfer.h"

#include "data_services/transfers/transfer_result.h"
#include "frame/network_channels/receive_channels.h"

#include "function_block_ids.h"
#include "parameter_types.h"
#include "powerlink.h"

#include <cmath>
#include <optional>

namespace motion_library
{

namespace
{

using Encoder = MC_KQ_InitReceiveNetworkEnc_typ;
using EncoderCall = BlockCall<Encoder>;
namespace input = network_encoder_input;

// encoder_step sends every state without a case of its own to the channel set-up, so these two
// values must not coincide with a channel_setup state.
constexpr uint8_t sending_encoder = 6;
constexpr uint8_t waiting_for_encoder = 7;

constexpr uint32_t mode_words[] = {0x1001E, 0x2001E, 0x2101E, 0x3001E}; ///< by `Mode`, from 1
constexpr uint32_t option1_bit = 0x100;
constexpr uint32_t option2_bit = 0x800;

// Indexed by input place in send_encoder, so the order must match the places in `DataPoint`,
// `Point` and `ReceiveIndex`.
constexpr uint16_t input_parameters[input::count] = {
    parid::virtual_encoder_parid_input_value_position_1,
    parid::virtual_encoder_parid_input_value_position_1_1313, parid::virtual_encoder_parid_input_value_time,
    parid::virtual_encoder_parid_input_value, parid::virtual_encoder_parid_status};

bool is_name(const char* name) { return name != nullptr && name[0] != 0; }
// Bit n of `GivenInputs` stands for place n: the value 5 means that places 0 and 2 are given.
bool is_given(const Encoder& block, int place) { return (block.GivenInputs >> place & 1) != 0; }

// Converts to whole microseconds, or returns nothing if the value does not fit. take_encoder uses
// it as a check and send_encoder as the conversion.
std::optional<uint32_t> microseconds(float seconds)
{
    // Adding half a microsecond before the cast cuts off the rest rounds to nearest: 0.0004 s
    // becomes 400.5 and then 400.
    const double rounded = (static_cast<double>(seconds) + 0.0000005) * 1000000.0;
    // The negated form also rejects NaN, for which every comparison is false. The test must
    // precede the cast, because converting a double outside the range of uint32_t is undefined.
    if (!(seconds >= 0 && rounded <= UINT32_MAX))
        return std::nullopt;
    return static_cast<uint32_t>(rounded);
}

/// Returns the drive's code for a data type of the network's configuration.
uint16_t drive_data_type(uint16_t network_type)
{
    namespace type = parameter_type_code;
    // The two signed codes are replaced by unsigned ones, codes beyond `time` become `dint`, and
    // all others pass unchanged.
    switch (network_type) {
    case type::sint: return type::usint;
    case type::int16: return type::uint16;
    default: return network_type > type::time ? type::dint : network_type;
    }
}

// The action writes its answer into the question itself, so callers read the result from the
// object they passed, and only after this has returned true.
template <class Question>
bool ask_network(uint32_t code, Question& question)
{
    // decltype takes just the signature of plAction; the call goes through the pointer in
    // `p_mc_list`. begin_encoder has to rule out a null pointer first.
    const auto action = reinterpret_cast<decltype(&plAction)>(p_mc_list->plAction);
    return action(0, code, &question, sizeof(question)) == 0;
}

/// Returns whether the inputs name data points on the bus, and takes them.
bool take_data_points(Encoder& block, uint16_t bus)
{
    const char* const device = block.DeviceName;
    // The device must be on the same bus as the axis, so a valid name on another bus is refused
    // too.
    NameQuestion network = {.name = device};
    if (!is_name(device) || !ask_network(platform::pl_action::device_to_bus_number, network) ||
        network.answer != bus)
        return false;
    // Cleared first so that no bit survives from an earlier run. Places without a name are
    // skipped, but a name that cannot be looked up rejects the whole set.
    block.GivenInputs = 0;
    for (int place = 0; place < input::count; ++place) {
        ChannelQuestion point = {.device = device, .channel = block.DataPoint[place]};
        if (!is_name(point.channel))
            continue;
        if (!ask_network(platform::pl_action::get_channel_information, point))
            return false;
        block.Point[place] = {.station = point.frame_node,
                              .interpolationMode = receive_interpolation::off,
                              .bitOffset = point.bit_offset,
                              .dataType = drive_data_type(point.data_type)};
        block.GivenInputs |= 1 << place;
    }
    // Only the first position is mandatory; the other places may stay empty.
    return is_given(block, input::position1);
}

/// Returns whether mode and parameters are valid, and takes them.
bool take_encoder(Encoder& block)
{
    const uint8_t mode = block.Mode;
    if (mode < network_encoder_mode::first_type || mode > network_encoder_mode::third_type)
        return false;
    // Both halves of a two-part position must have the same drive data type. This is enforced in
    // that mode only.
    const bool two_parts = is_given(block, input::position2) &&
                           block.Point[input::position1].dataType == block.Point[input::position2].dataType;
    if (mode == network_encoder_mode::second_type_in_two_parts && !two_parts)
        return false;
    // The range check above keeps the index within the table. Mode 1 with only `Option2` set gives
    // 0x1001E | 0x800 = 0x1081E.
    block.ModeWord =
        mode_words[mode - 1] | (block.Option1 ? option1_bit : 0) | (block.Option2 ? option2_bit : 0);
    // The reference is bound to the latched copy, not to the input, so the values checked here are
    // those that send_encoder sends later.
    const NetworkEncoder& encoder = block.ParametersLatch = block.Parameters;
    return microseconds(encoder.MaxCycleTime) && std::isfinite(encoder.FilterTime) &&
           std::isfinite(encoder.ExtrapolationTime);
}

Step begin_encoder(EncoderCall& call, Encoder& block)
{
    // The bus number comes as the result of an action, and bus 1 would look like "busy".
    const DRX40AXIS_typ& axis = call.axis();
    // The short circuit matters: nc_object is read only once the axis is initialised.
    if (!call.axis_initialised() || axis.head.nc_object->busy != 0)
        return Step::wait;
    if (!has_encoder(axis))
        return call.fail(error::axis_type_not_supported);
    if (axis.head.interface_type != interface_type::powerlink)
        return call.fail(error::not_available_on_can);
    if (p_mc_list->plAction == nullptr)
        return call.fail(error::internal_error);
    // take_data_points has to run first, because take_encoder reads the `GivenInputs` and `Point`
    // that it fills.
    if (!take_data_points(block, McNcaction(&axis, ncNETWORK, ncBUS_NUMBER, 0)) || !take_encoder(block))
        return call.fail(error::input_parameter_invalid);
    block.NextInput = input::position1;
    return call.go(channel_setup::receiver);
}

// Moves on from the input just finished to the next given one. With places 0 and 3 given, the
// first call passes over 1 and 2 and starts place 3; the next finds nothing more and leads to
// sending.
Step next_input(EncoderCall& call, Encoder& block)
{
    while (++block.NextInput < input::count) {
        if (is_given(block, block.NextInput))
            return call.go(channel_setup::receiver, Step::wait);
    }
    return call.go(sending_encoder, Step::wait);
}

// Sets up one channel at a time. The lock keys are shared by all inputs, while each place keeps
// its own `ReceiveIndex` for send_encoder.
Step receive_input(EncoderCall& call, Encoder& block)
{
    ReceiveNetworkDataRequest request = {.axis = block.AxisLatch,
                                         .point = block.Point[block.NextInput],
                                         .requestedChannel = any_channel,
                                         .state = block.State,
                                         .listKey = block.ListLockKey,
                                         .receiveKey = block.ReceiveLockKey,
                                         .receiveChannel = block.ReceiveIndex[block.NextInput]};
    const TransferResult result = ReceiveNetworkDataInit(request, call.fb_id());
    return after_transfer(call, result, request.errorId, [&] { return next_input(call, block); });
}

Step send_encoder(EncoderCall& call, Encoder& block)
{
    // Without a list nothing has been changed yet, so the step simply tries again in the next
    // call.
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const NetworkEncoder& encoder = block.ParametersLatch;
    list.set(parid::virtual_encoder_encoder_scaling_increments_per_motor_revolution,
             encoder.IncrementsPerRevolution);
    list.set(parid::virtual_encoder_encoder_scaling_units_per_scale_encod0_rev_encoder_revolutions,
             encoder.Units);
    list.set(parid::virtual_encoder_encoder_scaling_encoder_revolutions, encoder.Revolutions);
    list.set(parid::virtual_encoder_encoder_scaling_count_direction, encoder.CountDirection);
    list.set(parid::virtual_encoder_range_encoder_position_low_word, encoder.RangeLow);
    list.set(parid::virtual_encoder_range_encoder_position_high_word, encoder.RangeHigh);
    // take_encoder has already refused times that do not convert, so the fallback of 0 is not
    // expected here.
    list.set(parid::virtual_encoder_max_cycle_time, microseconds(encoder.MaxCycleTime).value_or(0));
    list.set(parid::virtual_encoder_time_actual_position_filter, encoder.FilterTime);
    list.set(parid::virtual_encoder_extrapolation_time_actual_position_filter, encoder.ExtrapolationTime);
    // Places that were not given have no receive channel, so their index must not be looked up.
    for (int place = 0; place < input::count; ++place) {
        if (is_given(block, place))
            list.set(input_parameters[place], receive_parameters[block.ReceiveIndex[place]].value);
    }
    list.set(parid::virtual_encoder_mode, block.ModeWord);
    return call.send(list, ListKind::setup_no_shadows, waiting_for_encoder, with_drive_blocks);
}

// `PositionParID` is set only after the list has been answered as done. An answer that is neither
// done nor pending is reported as an invalid input.
Step wait_for_encoder(EncoderCall& call, Encoder& block)
{
    const ListAnswer answer = call.take_answer();
    if (answer != ListAnswer::done)
        return answer == ListAnswer::pending ? Step::wait : call.fail(error::input_parameter_invalid);
    block.PositionParID = parid::virtual_encoder_filtered_actual_position;
    return call.done();
}

// The default case covers all channel_setup states, which ReceiveNetworkDataInit works through. A
// new state of this block needs its own case, or it would be treated as one of those.
Step encoder_step(EncoderCall& call, Encoder& block)
{
    switch (block.State) {
    case idle_state: return begin_encoder(call, block);
    case sending_encoder: return send_encoder(call, block);
    case waiting_for_encoder: return wait_for_encoder(call, block);
    default: return receive_input(call, block);
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitReceiveNetworkEnc(MC_KQ_InitReceiveNetworkEnc_typ* block)
{
    run_set_up_block(*block, block->PositionParID, fb_id::MC_KQ_InitReceiveNetworkEnc, encoder_step);
}
