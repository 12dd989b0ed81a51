/*
 * Asks the POWERLINK driver where a drive's safety data lie in its frames and binds each channel's
 * part to memory as a data point. The first pass tries a device of the whole node, whose frames
 * are shared out among the present channels; when the driver knows neither of its frames, each
 * present channel is asked for under a device of its own. The findings stay in node.mapping, where
 * a status other than 0 or a length of 0 makes the second pass create nothing. So
 * nc_net_Init_KTF_PDO_Mapping has to run before nc_CECreate_KTF.
 */
#include "network/interfaces/safety_frames.h"

#include "actions.h"
#include "core/state/logbook_entries.h"
#include "core/state/participation.h"
#include "core/xml/counted_text.h"
#include "network/interfaces/node_access.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint8_t to_drive_bytes = 4;    ///< of a channel
constexpr uint8_t from_drive_bytes = 10; ///< of a channel, usual form
constexpr uint8_t from_drive_bytes_long = 12;

/// `safety_frame::mode`
constexpr uint8_t usual_mode = 2;
constexpr uint8_t full_mode = 3; ///< the channel carries the most that it can

constexpr uint16_t wrong_direction = 20953;

/// A safety frame carries its data twice, each time with a head and a checksum that is longer in long frames.
constexpr uint16_t data_start = 4;
constexpr uint16_t longest_short_frame = 27;
constexpr uint16_t short_overhead = 11;
constexpr uint16_t long_overhead = 13;

/// What the driver says about a safety frame.
struct frame_answer
{
    uint16_t status;
    uint16_t length;
    uint16_t offset;
    // Bytes of one copy of the data; stays 0 whenever status is not 0.
    uint16_t data_length;
    uint8_t direction;
    uint8_t frame_node;
};

frame_answer ask(const drive_node& node, const char* device, const char* frame)
{
    ChannelQuestion question{.device = device, .channel = frame};
    const Status status =
        node.powerlink->plAction(0, platform::pl_action::get_channel_information, &question, sizeof question);
    // The driver counts in bits, the records here in bytes.
    frame_answer answer{.status = static_cast<uint16_t>(status),
                        .length = static_cast<uint16_t>(question.bit_length / 8),
                        .offset = static_cast<uint16_t>(question.bit_offset / 8),
                        .direction = question.direction,
                        .frame_node = question.frame_node};
    if (status != 0)
        return answer;
    // The overhead covers both copies, so half of the rest is one copy: 27 bytes give (27 - 11) /
    // 2 = 8, 37 bytes give (37 - 13) / 2 = 12. A frame shorter than its overhead is refused first,
    // as the negative difference could turn into a huge unsigned length.
    const uint16_t overhead = answer.length <= longest_short_frame ? short_overhead : long_overhead;
    if (answer.length < overhead)
        answer.status = action_status::safety_block_invalid;
    else
        answer.data_length = (answer.length - overhead) / 2;
    return answer;
}

/// Letter of the data point, '-' = the direction is none that serves.
char letter_to_drive(uint8_t direction)
{
    switch (direction) {
    case frame_direction::output: return 'R';
    case frame_direction::output_read_back: return 'I';
    default: return '-';
    }
}

char letter_from_drive(uint8_t direction) { return direction == frame_direction::input ? 'I' : '-'; }

/// Everything but the place of the data.
safety_frame frame_of(const frame_answer& answer, char letter)
{
    // An error from the driver goes before wrong_direction, so its reason is not lost.
    return {.mode = usual_mode,
            .status = answer.status == 0 && letter == '-' ? wrong_direction : answer.status,
            .frame_length = answer.length,
            .frame_offset = answer.offset,
            .frame_node = answer.frame_node,
            .direction = answer.direction,
            .letter = letter};
}

/// Each start asks for the frames anew; the data point stays.
safety_frame with_point_of(safety_frame frame, const safety_frame& before)
{
    // The kept handle stops create_point from creating a second point after a restart.
    frame.created = before.created;
    frame.handle = before.handle;
    std::memcpy(frame.data, before.data, sizeof frame.data);
    return frame;
}

/// Gives each present channel its share of the node's frame, in their order.
void share_out(drive_node& node, const frame_answer& answer, safety_frame common, uint8_t share,
               safety_frame channel_mapping::*member)
{
    // Counts the bytes given away so far. Absent channels take no place: with 8 bytes to the drive
    // in a frame at offset 0, two present channels get offsets 4 and 8, whatever their numbers.
    uint16_t place = 0;
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        if (!node.channel_state[channel].exists)
            continue;
        safety_frame& frame = node.mapping[channel].*member;
        frame = with_point_of(common, frame);
        if (frame.status != 0)
            continue;
        // From the first channel that no longer fits, place stands still and the later ones fail
        // too. A data_length of 0 also ends here, since it passes the callers' remainder checks.
        if (place + share > answer.data_length) {
            frame.status = platform::status::object_not_mapped;
            continue;
        }
        frame.data_offset = answer.offset + data_start + place;
        frame.data_length = share;
        place += share;
    }
}

void share_out_to_drive(drive_node& node, const frame_answer& answer)
{
    safety_frame common = frame_of(answer, letter_to_drive(answer.direction));
    // A remainder means that the frame does not consist of whole shares, so no channel gets a
    // part: 8 bytes pass, 6 do not.
    if (common.status == 0 && answer.data_length % to_drive_bytes != 0)
        common.status = action_status::safety_block_invalid;
    share_out(node, answer, common, to_drive_bytes, &channel_mapping::safety_out);
}

void share_out_from_drive(drive_node& node, const frame_answer& answer)
{
    safety_frame common = frame_of(answer, letter_from_drive(answer.direction));
    uint8_t share = 0;
    // The length alone tells the form: 20 bytes are two shares of 10, 24 bytes two shares of 12. A
    // length that both divide, such as 60, counts as shares of 10.
    if (answer.data_length % from_drive_bytes == 0) {
        share = from_drive_bytes;
    } else if (answer.data_length % from_drive_bytes_long == 0) {
        share = from_drive_bytes_long;
        common.mode = full_mode;
    } else if (common.status == 0) {
        common.status = action_status::safety_block_invalid;
    }
    share_out(node, answer, common, share, &channel_mapping::safety_in);
}

/// A channel with a device of its own.
safety_frame own_frame(const frame_answer& answer, char letter, uint8_t most, const safety_frame& before)
{
    safety_frame frame = with_point_of(frame_of(answer, letter), before);
    if (frame.status != 0)
        return frame;
    // Nothing is shared here, so a shorter length is taken as it is. Exactly the maximum, 4 bytes
    // to the drive or 12 from it, means full_mode.
    if (answer.data_length > most) {
        frame.status = action_status::safety_block_invalid;
        return frame;
    }
    frame.data_offset = answer.offset + data_start;
    frame.data_length = answer.data_length;
    if (answer.data_length == most)
        frame.mode = full_mode;
    return frame;
}

/// Returns true when the channel has safety data.
bool read_own_frames(drive_node& node, channel_mapping& mapping)
{
    const frame_answer out = ask(node, mapping.safety_device, "CustosOUT");
    const frame_answer in = ask(node, mapping.safety_device, "CustosIN");
    mapping.safety_out = own_frame(out, letter_to_drive(out.direction), to_drive_bytes, mapping.safety_out);
    mapping.safety_in =
        own_frame(in, letter_from_drive(in.direction), from_drive_bytes_long, mapping.safety_in);
    // Goes by what ask returned, so a frame that own_frame rejects, for example for its direction,
    // still counts as present.
    return out.status == 0 || in.status == 0;
}

void create_point(const drive_node& node, uint8_t task_class, safety_frame& frame)
{
    // Status 0 does not yet mean data: own_frame also accepts a length of 0.
    if (frame.status != 0 || frame.data_length == 0 || frame.handle != 0)
        return;
    // For example %IBPL3.5.4:SINT[10] for bus 3, node 5 and 10 bytes from byte 4 of the frame. The
    // letter cannot be '-' here, because frame_of gives such a frame an error status.
    const log_text name("%%%cBPL%u.%u.%u:SINT[%u]", frame.letter, node.bus, frame.frame_node,
                        frame.data_offset, frame.data_length);
    frame.status = node.powerlink->plCECreate(name, frame.data, task_class, &frame.handle);
    frame.created = frame.status == 0;
}

} // namespace

void nc_net_Init_KTF_PDO_Mapping(global_block& manager, drive_node& node)
{
    if (is_virtual(node) || manager.manager_control & control_bit::no_pdo_mapping)
        return;
    const log_text station = station_name(node);
    const log_text node_device("%s.CustosDrive1", station.text);
    const frame_answer out = ask(node, node_device, "CustosOUT");
    const frame_answer in = ask(node, node_device, "CustosIN");
    // One frame is enough to settle on the node device. The channel devices are then not asked,
    // and a missing direction keeps the driver's status.
    const bool node_has_frames = out.status == 0 || in.status == 0;
    manager.safety_frames_present |= node_has_frames;

    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        channel_mapping& mapping = node.mapping[channel];
        if (!node.channel_state[channel].exists) {
            mapping.safety_out.status = mapping.safety_in.status = action_status::channel_missing;
            continue;
        }
        const log_text device =
            node_has_frames ? node_device : log_text("%s.SS%u", station.text, channel + 1);
        text_string_copy(device, std::strlen(device), mapping.safety_device, sizeof mapping.safety_device);
        if (!node_has_frames)
            manager.safety_frames_present |= read_own_frames(node, mapping);
    }
    if (node_has_frames) {
        share_out_to_drive(node, out);
        share_out_from_drive(node, in);
    }
}

void nc_CECreate_KTF(global_block& manager, drive_node& node)
{
    for (channel_mapping& mapping : node.mapping) {
        create_point(node, manager.nc_task_class, mapping.safety_out);
        create_point(node, manager.nc_task_class, mapping.safety_in);
    }
}

} // namespace nc_manager
