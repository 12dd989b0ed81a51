// The blocks that show what a drive sends to other drives: the controller sees the same frames.

#include "parid_transfer.h"

#include "data_services/transfers/transfer_result.h"
#include "frame/cyclic_data/values.h"

#include "function_block_ids.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <optional>

namespace motion_library
{

namespace
{

// Both values share `State` with the channel_setup states, which cyclic_position_step leaves to
// its default case, so they must not overlap.
constexpr uint8_t waiting_for_value = 10;
constexpr uint8_t showing = 11;

/// Returns what came on a send channel (index 0 to 2), or nothing when the drive's frame has no place for it.
std::optional<position_pair> sent_value(const McObj& object, int channel)
{
    const nc_cyc_datapoint& frame = object.mcNode->ncModule->cyclic[object.ncObject->channel].drive_to_drive;
    // The value must fit completely into the frame. With pairs of 8 bytes, index 1 needs a length
    // of at least 16.
    if (frame.created == 0 || (channel + 1) * sizeof(position_pair) > frame.length)
        return std::nullopt;
    // The fence keeps the compiler from merging the repeated reads into one, which would make the
    // comparison below pointless. memcpy makes no demand on the alignment of the frame data.
    const auto read = [place = frame.data + channel * sizeof(position_pair)] {
        std::atomic_signal_fence(std::memory_order_seq_cst);
        position_pair value;
        std::memcpy(&value, place, sizeof(value));
        return value;
    };
    // A new frame can come between the two halves of a value, but not twice in so short a time.
    const position_pair first = read();
    const position_pair second = read();
    // Bytes are compared rather than numbers, so an unchanged NaN fraction counts as equal.
    return std::memcmp(&first, &second, sizeof(first)) == 0 ? first : read();
}

/// Returns the same position with a fraction from 0 to below 1; a fraction that is no number counts as 0.
position_pair normalised(position_pair value)
{
    constexpr float largest_fraction = 1e9F;
    // NaN fails the comparison and takes this branch as well. The limit also keeps the cast to
    // int32_t below in range.
    if (!(std::fabs(value.fraction) < largest_fraction))
        return {value.position, 0};
    // floor rounds downwards for negative fractions too: position 10 with fraction -0.25 becomes 9
    // with 0.75.
    const float whole = std::floor(value.fraction);
    return {value.position + static_cast<int32_t>(whole), value.fraction - whole};
}

// `base` accumulates the periods already passed, so only the distance from it is split each time.
// With base 3000 and position 4200, a split of 1200 into 1000 and 200 moves the base to 4000 and
// returns 200.
int32_t inside_period(KeptPeriod& followed, const McObj& object, int32_t position)
{
    // A base whose mark is no longer current cannot be continued, so it is taken anew from the
    // object.
    if (!is_current(followed.mark, object))
        followed = present_period(object);
    const PeriodicPosition now =
        split_position(static_cast<int32_t>(position - followed.base), object.modulo.period);
    followed.base += now.base;
    return now.inside;
}

/// Returns false while the axis has no position that counts.
template <class Block>
bool show_position(Block& block, const McObj& object, position_pair sent)
{
    if (!has_position(object))
        return false;
    const position_pair value = normalised(sent);
    int64_t whole = inside_period(block.Period, object, value.position);
    double fraction = value.fraction;
    // Gives both parts the same sign without changing their sum: -3 + 0.25 becomes -2 - 0.75. The
    // division below truncates towards zero, so `Position` and `PositionFraction` then agree in
    // sign.
    if (whole < 0 && fraction > 0) {
        ++whole;
        fraction -= 1;
    }
    // The largest float below 1. Narrowing the double can round up to exactly 1, which the clamp
    // prevents.
    constexpr float below_one = 0.99999994F;
    const int64_t units = object.modulo.units;
    // With 1000 units, whole 2500 and fraction 0.5 give position 2 and a rest of (500 + 0.5) /
    // 1000 = 0.5005.
    const double rest = (static_cast<double>(whole % units) + fraction) / static_cast<double>(units);
    block.Position = static_cast<int32_t>(whole / units);
    block.PositionFraction = std::clamp(static_cast<float>(rest), -below_one, below_one);
    return true;
}

/// Returns false when the block has failed.
template <class Block>
bool frames_reach_controller(BlockCall<Block>& call)
{
    if (call.axis().head.interface_type != interface_type::can)
        return true;
    // The failure is recorded in the call and its Step is dropped, so a caller that gets false
    // must return at once.
    call.fail(error::not_available_on_can);
    return false;
}

// ---- MC_KQ_ReadCyclicPosition

using PositionCall = BlockCall<MC_KQ_ReadCyclicPosition_typ>;

Step begin_position(PositionCall& call, MC_KQ_ReadCyclicPosition_typ& block)
{
    if (!frames_reach_controller(call))
        return Step::wait;
    // ParID 0 selects the axis's own set position.
    block.ParIDLatch = block.ParID != 0 ? block.ParID : par_id(call.object(), Slot::set_position);
    return call.go(channel_setup::sender);
}

Step show_cyclic_position(PositionCall& call, MC_KQ_ReadCyclicPosition_typ& block)
{
    const McObj& object = call.object();
    // The state is kept while the axis is not initialised, so showing resumes afterwards if the
    // channel still carries the same ParID.
    if (object.initDone == 0)
        return Step::wait;
    const NetSendChannel& channel = object.mcMod->sendChannel[block.SendIndex];
    if (channel.parId != block.ParIDLatch) // the drive has restarted, and the channel may be another's by now
        return call.go(channel_setup::sender);
    if (is_dropped(channel))
        return call.fail(error::cyclic_transfer_aborted);
    const std::optional<position_pair> value = sent_value(object, block.SendIndex);
    if (!value)
        return call.fail(error::no_free_send_channel);
    block.Valid = show_position(block, object, *value);
    // Waits even after success, because the value has to be refreshed in each call.
    return Step::wait;
}

Step cyclic_position_step(PositionCall& call, MC_KQ_ReadCyclicPosition_typ& block)
{
    // Cleared before any state runs, so only a successful show_position in this call can set it
    // again.
    block.Valid = false;
    switch (block.State) {
    case idle_state: return begin_position(call, block);
    case waiting_for_value: // the frame that has come last may still hold what the channel carried before
        if (!every_record_served(block.AxisLatch, block.CyclicMark))
            return Step::wait;
        // Reported on the change of state, so once for each set-up and not in every cycle.
        call.report(MC_TRC_FB_DONE);
        return call.go(showing);
    case showing: return show_cyclic_position(call, block);
    default:
        return set_up_sender(call, block, any_channel, [&] {
            // This also runs when the channel is set up again after a restart. The followed period
            // starts afresh, and the new mark makes waiting_for_value wait for later frames.
            block.Period = {};
            block.CyclicMark = cyclic_mark(block.AxisLatch);
            return call.go(waiting_for_value);
        });
    }
}

// ---- MC_KQ_ReceiveParIDOnPLC

using ChannelCall = BlockCall<MC_KQ_ReceiveParIDOnPLC_typ>;

Step begin_channel(ChannelCall& call, MC_KQ_ReceiveParIDOnPLC_typ& block)
{
    if (!frames_reach_controller(call))
        return Step::wait;
    block.ParIDLatch = block.ParID;
    block.ChannelLatch = block.Channel;
    block.ModeLatch = block.Mode;
    block.Period = {};
    // A channel or a ParID must be given. With a channel the ParID may be 0, since channel_step
    // then does not search for it.
    if (block.ChannelLatch > send_channels || block.ModeLatch > receive_mode::position ||
        (block.ChannelLatch == any_channel && block.ParIDLatch == 0))
        return call.fail(error::input_parameter_invalid);
    return call.begin_when_initialised(showing);
}

Step channel_step(ChannelCall& call, MC_KQ_ReceiveParIDOnPLC_typ& block)
{
    if (block.State == idle_state)
        return begin_channel(call, block);
    block.Valid = false;
    const McObj& object = call.object();
    if (object.initDone == 0)
        return Step::wait;
    // Without a fixed channel the search is repeated in each call, so the block follows a ParID
    // that moves to another channel.
    const uint8_t channel = block.ChannelLatch != any_channel
                                ? block.ChannelLatch
                                : FindMasterSendChannel(block.AxisLatch, block.ParIDLatch);
    // Channel 0 means that none was found and is excluded before 1 is subtracted; channel 2 reads
    // index 1.
    const std::optional<position_pair> value = channel != 0 ? sent_value(object, channel - 1) : std::nullopt;
    if (!value)
        return call.fail(error::input_parameter_invalid);
    // A dropped channel only leaves the output invalid here, whereas MC_KQ_ReadCyclicPosition
    // fails with an error.
    if (is_dropped(object.mcMod->sendChannel[channel - 1]))
        return Step::wait;
    std::memcpy(block.Data, &*value, sizeof(block.Data));
    // In raw mode the copied bytes suffice, and the short circuit skips the conversion, so
    // `Position` and `PositionFraction` are not written.
    block.Valid = block.ModeLatch == receive_mode::raw || show_position(block, object, *value);
    return Step::wait;
}

template <class Block>
void clear_position(Block& block)
{
    block.Position = 0;
    block.PositionFraction = 0;
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_ReadCyclicPosition(MC_KQ_ReadCyclicPosition_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ReadCyclicPosition}, cyclic_position_step);
    // Done after run_block, so every path that ends without a valid value shows zeros instead of
    // the last position.
    if (!block->Valid)
        clear_position(*block);
}

void MC_KQ_ReceiveParIDOnPLC(MC_KQ_ReceiveParIDOnPLC_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_ReceiveParIDOnPLC}, channel_step);
    if (!block->Valid) {
        clear_position(*block);
        // channel_step may have copied bytes and then found no valid position, so the data is
        // cleared along with it.
        std::memset(block->Data, 0, sizeof(block->Data));
    }
}
