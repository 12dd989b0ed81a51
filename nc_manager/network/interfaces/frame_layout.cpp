/*
 * Gives each existing channel the basic layout first and then overwrites it with what the driver
 * says the station has mapped. Virtual nodes, disabled mapping and stations without one leave
 * before the overwriting and so keep a complete layout. Mapped parts are read one object per
 * direction, one subindex per part, and cut to the room that the image has. A channel without
 * input or output is switched off, and the safety places are found last.
 */
#include "network/interfaces/frame_layout.h"

#include "core/state/logbook_entries.h"
#include "core/state/participation.h"
#include "drive_frames.h"
#include "error_numbers.h"
#include "network/drive_access/drive_identification.h"
#include "network/interfaces/node_access.h"
#include "network/interfaces/safety_frames.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

/// Objects whose mapping tells where the parts of channel 0 lie; those of the next channels follow.
constexpr uint16_t output_object = 0x2020;
constexpr uint16_t input_object = 0x2030;

/// Offsets of an image's parts are those in the image, which is the basic layout.
constexpr frame_part basic_part(size_t frame, size_t offset, size_t length)
{
    return {static_cast<uint16_t>(frame + offset), static_cast<uint16_t>(length)};
}

// The images of the channels follow each other, so the parts of channel 1 start one whole image
// after those of channel 0. The three values from other drives lie back to back.
nc_pdo_map_par basic_layout(uint8_t channel)
{
    const size_t output = channel * sizeof(output_image);
    const size_t input = channel * sizeof(input_image);
    constexpr size_t drive_to_drive = offsetof(input_image, drive_to_drive);
    constexpr size_t value = sizeof(position_pair);
    return {
        .request = basic_part(output, offsetof(output_image, request), sizeof(cyc_par_chan)),
        .user_data_out =
            basic_part(output, offsetof(output_image, user_data), sizeof(output_image::user_data)),
        .output_total = sizeof(output_image),
        .response = basic_part(input, offsetof(input_image, response), sizeof(cyc_par_chan)),
        .status = basic_part(input, offsetof(input_image, status_word), sizeof(input_image::status_word)),
        .monitor = basic_part(input, offsetof(input_image, monitor), sizeof(input_image::monitor)),
        .user_data_in = basic_part(input, offsetof(input_image, user_data), sizeof(input_image::user_data)),
        .drive_to_drive = {basic_part(input, drive_to_drive, value),
                           basic_part(input, drive_to_drive + value, value),
                           basic_part(input, drive_to_drive + 2 * value, value)},
        .input_total = sizeof(input_image),
    };
}

/// A station without a mapping keeps the basic layout; the text is 0 for one that has a mapping.
const char* reason_without_mapping(Status status)
{
    // Any other status, even an error, gives no reason here: the reading of the parts then goes
    // ahead and reports a question that fails.
    switch (status) {
    case platform::status::not_implemented: return "PDO mapping function not implemented";
    case platform::status::no_mapping: return "No PDO mapping defined";
    case platform::status::node_inactive: return "PDO mapping: Station not active";
    default: return nullptr;
    }
}

bool log_is_wanted(const drive_node& node) { return node.network_flags & control_bit::log_pdo_mapping; }

void log_mapping(const drive_node& node, const char* text)
{
    if (log_is_wanted(node))
        log_warning(log_text("Node:%u, %s", node.node, text));
}

/// Reads the parts of one object in the order of their subindices. A part never gets longer than its place in the image.
template <size_t Count>
bool read_parts(drive_node& node, nc_err_rec& error, uint8_t channel, const char* node_name, uint16_t object,
                frame_part* const (&parts)[Count], const nc_pdo_map_par& room, uint16_t& total)
{
    total = 0;
    const auto* const base = reinterpret_cast<const uint8_t*>(&node.mapping[channel].part);
    for (size_t i = 0; i < Count; ++i) {
        frame_part& part = *parts[i];
        // The position in the list gives the subindex: the first part is subindex 1, the second 2.
        // The order of the lists in read_channel must therefore stay that of the mapping objects.
        if (nc_Init_PDO_MapPar_DataPoint(node, error, channel, node_name, object, i + 1, part))
            return true;
        // The total takes the mapped length before it is cut. A part mapped with 12 bytes whose
        // place has 8 adds 12 to the total but keeps a length of 8.
        total += part.length;
        // The byte distance of the part from the start of its layout finds the same member in the
        // basic layout, whose length is the limit. Each part in the list must therefore be a
        // member of this channel's layout.
        const size_t place = reinterpret_cast<const uint8_t*>(&part) - base;
        const auto& longest =
            *reinterpret_cast<const frame_part*>(reinterpret_cast<const uint8_t*>(&room) + place);
        part.length = std::min(part.length, longest.length);
    }
    return false;
}

bool read_channel(drive_node& node, nc_err_rec& error, uint8_t channel, const char* node_name)
{
    nc_pdo_map_par& part = node.mapping[channel].part;
    // A fresh basic layout serves as the limit, because the node's own copy is overwritten while
    // it is being read. If the output object fails, the input object is not read.
    const nc_pdo_map_par room = basic_layout(channel);
    return read_parts(node, error, channel, node_name, output_object, {&part.request, &part.user_data_out},
                      room, part.output_total) ||
           read_parts(node, error, channel, node_name, input_object,
                      {&part.response, &part.status, &part.monitor, &part.user_data_in,
                       &part.drive_to_drive[0], &part.drive_to_drive[1], &part.drive_to_drive[2]},
                      room, part.input_total);
}

void switch_channel_off(drive_node& node, uint8_t channel)
{
    // The error is offered to each object of the channel before the channel is marked as absent;
    // loops that test the mark then pass over it.
    for (nc_object& object : objects(node))
        if (object.channel == channel)
            write_err_rec_if_nc_object_in_QD_Project(node, object, {0, error::channel_without_pdo, 0});
    node.channel_state[channel].exists = 0;
}

bool differs_from_basic_layout(const nc_pdo_map_par& part, uint8_t channel)
{
    // Judged by the input image alone: its total length and the place of the response. A channel
    // without any input counts as not different, so it doesn't make the node's layout variable.
    const nc_pdo_map_par basic = basic_layout(channel);
    return part.input_total != 0 &&
           (part.input_total != basic.input_total || part.response.offset != basic.response.offset);
}

} // namespace

Failed nc_net_Init_PDO_Mapping(global_block& manager, drive_node& node, nc_err_rec& error)
{
    expect_all_channels(node); // the layout is read once, for whatever drive comes
    // Must come first, since the variable mapping may return successfully without having read
    // anything.
    nc_net_Init_Basic_PDO_Mapping(node);
    if (nc_net_Init_Variable_PDO_Mapping(manager, node, error))
        return true;
    nc_net_Init_KTF_PDO_Mapping(manager, node);
    return false;
}

void nc_net_Init_Basic_PDO_Mapping(drive_node& node)
{
    for (uint8_t channel = 0; channel < channels_per_node; ++channel)
        if (node.channel_state[channel].exists)
            node.mapping[channel].part = basic_layout(channel);
}

Failed nc_net_Init_Variable_PDO_Mapping(global_block& manager, drive_node& node, nc_err_rec& error)
{
    if (is_virtual(node))
        return false;
    if (manager.manager_control & control_bit::no_pdo_mapping) {
        log_mapping(node, "PDO mapping disabled");
        return false;
    }
    const log_text name = station_name(node);
    MappingQuestion probe{.node = name};
    // Object and subindex stay unset in this probe: the answer only tells whether the station has
    // a mapping at all. The name must live on in its local variable while the driver is asked.
    const Status status =
        manager.powerlink.plAction(0, platform::pl_action::get_pdo_information, &probe, sizeof probe);
    if (const char* reason = reason_without_mapping(status)) {
        log_mapping(node, reason);
        return false;
    }
    log_mapping(node, "PDO mapping defined");
    node.pdo_mapping_defined = 1;

    // Collected over all existing channels and then written to each mapping of the node: one
    // channel that differs makes the layout variable for the others too.
    bool variable = false;
    for (uint8_t channel = 0; channel < channels_per_node; ++channel) {
        if (!node.channel_state[channel].exists)
            continue;
        if (read_channel(node, error, channel, name))
            return true;
        const nc_pdo_map_par& part = node.mapping[channel].part;
        // One missing direction is enough to switch the channel off, but it is no failure of the
        // node.
        if (part.output_total == 0 || part.input_total == 0)
            switch_channel_off(node, channel);
        variable |= differs_from_basic_layout(part, channel);
    }
    for (channel_mapping& mapping : node.mapping)
        mapping.variable_layout = variable;
    return false;
}

Failed nc_Init_PDO_MapPar_DataPoint(drive_node& node, nc_err_rec& error, uint8_t channel,
                                    const char* node_name, uint16_t object, uint8_t subindex,
                                    frame_part& part)
{
    // Each channel has its own object: the outputs of channel 1 are in 0x2021, its inputs in
    // 0x2031.
    const uint16_t index = object + channel;
    MappingQuestion question{.node = node_name, .object = index, .subindex = subindex};
    const Status status =
        node.powerlink->plAction(0, platform::pl_action::get_pdo_information, &question, sizeof question);
    // An object that isn't mapped is an ordinary answer. Offset and length become 0, so it adds
    // nothing to the total.
    if (status == platform::status::object_not_mapped) {
        part = {};
        return false;
    }
    if (status != 0) {
        // Both numbers share one value: subindex 3 of object 0x2031 is logged as 0x00032031.
        log_error("ODSubIndex<<16 + ODIndex", subindex << 16 | index);
        log_error(node_name);
        log_error("plAction(GET_PDO_INFO) error (see info)", status);
        error = {0, error::powerlink_pdo_info_failed, status};
        return true;
    }
    // The driver counts in bits, the layout in bytes: bit offset 48 and bit length 32 become
    // offset 6 and length 4. The division drops a remainder of bits; the log line below shows both
    // forms.
    part = {static_cast<uint16_t>(question.bit_offset / 8), static_cast<uint16_t>(question.bit_length / 8)};
    if (log_is_wanted(node))
        log_warning(log_text("Node:%u, Par:0x%04X,0x%04X Offs:%u(%u) Len:%u(%u)", node.node, index, subindex,
                             part.offset, question.bit_offset, part.length, question.bit_length));
    return false;
}

} // namespace nc_manager
