// Data that the safety controller exchanges with the safety functions of a drive, unpacked for the user program.

#include "actions.h"
#include "core/state/object_parts.h"
#include "core/state/object_search.h"
#include "entrances/actions/action_dispatcher.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint16_t name_of_axis = 1;

/// What one type of request takes out of a received block.
struct safety_request
{
    uint16_t type;
    uint16_t buffer_size;
    bool input; ///< block that comes from the drive, else the one that goes to it
    uint8_t mode;
    uint8_t bit_bytes;    ///< unpacked bit by bit, one byte for each bit
    uint8_t status_bytes; ///< copied behind the bits
    bool extra_byte;      ///< some drives send a byte between them; the buffer always has its place
};

constexpr safety_request requests[] = {
    {2, 24, false, 0, 3, 0, false}, {3, 40, true, 0, 3, 6, true},   {4, 32, false, 2, 4, 0, false},
    {5, 44, true, 2, 4, 6, false},  {6, 36, false, 3, 4, 0, false}, {7, 48, true, 3, 4, 8, false},
};

/// Least significant bit first, each into a byte 0 or 1.
void copy_bits_into_bytes(const uint8_t* from, uint8_t count, uint8_t* to)
{
    for (unsigned bit = 0; bit < 8u * count; ++bit)
        to[bit] = from[bit / 8] >> bit % 8 & 1;
}

/// The caller gets the address of a copy that stays valid.
uint16_t copy_name(const DRX40AXIS_typ& axis, channel_mapping& mapping, void* buffer)
{
    static_assert(sizeof mapping.safety_device >= sizeof axis.head.name);
    std::memcpy(mapping.safety_device, axis.head.name, sizeof axis.head.name);
    const char* name = mapping.safety_device;
    std::memcpy(buffer, &name, sizeof name);
    return action_status::accepted;
}

uint16_t copy_block(const safety_request& request, const safety_frame& frame, uint8_t* buffer, uint16_t size)
{
    if (!frame.created)
        return frame.status != 0 ? frame.status : action_status::not_ready;
    if (frame.mode != request.mode)
        return action_status::safety_block_of_other_request;
    const uint16_t length = request.bit_bytes + request.status_bytes;
    const bool has_extra = request.extra_byte && frame.data_length == length + 1;
    if (frame.data_length != length && !has_extra)
        return action_status::safety_block_invalid;

    std::memset(buffer, 0, size);
    copy_bits_into_bytes(frame.data, request.bit_bytes, buffer);
    const uint8_t* from = frame.data + request.bit_bytes;
    uint8_t* to = buffer + 8 * request.bit_bytes;
    if (has_extra)
        *to = *from++;
    std::memcpy(to + request.extra_byte, from, request.status_bytes);
    return action_status::accepted;
}

} // namespace

uint16_t ktf_action_hw(DRX40AXIS_typ* axis, uint16_t request_type, void* buffer, uint16_t size)
{
    if (!buffer)
        return action_status::address_missing;
    if (!axis || axis->head.object_type != nc_object_type::axis)
        return action_status::object_type_invalid;
    if (axis->head.interface_type != interface_type::powerlink)
        return action_status::not_powerlink;
    nc_object* object = axis->head.nc_object;
    if (!object)
        return action_status::structure_unused;
    if (!the_manager || !isValidObject(*the_manager, object))
        return action_status::object_invalid;

    channel_mapping& mapping = node_of(*object).mapping[object->channel];
    if (request_type == name_of_axis)
        return size == sizeof(char*) ? copy_name(*axis, mapping, buffer) : action_status::size_invalid;
    for (const safety_request& request : requests) {
        if (request.type != request_type)
            continue;
        if (size != request.buffer_size)
            return action_status::size_invalid;
        if (!axis->network.initialised)
            return action_status::refused;
        return copy_block(request, request.input ? mapping.safety_in : mapping.safety_out,
                          static_cast<uint8_t*>(buffer), size);
    }
    return action_status::action_invalid;
}

} // namespace nc_manager
