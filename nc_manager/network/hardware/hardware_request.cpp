/*
 * Asks real drives that have reached the identification phase for the data in their own memory and
 * in that of their plug-in cards, one drive after another. The values land in local variables and
 * partly in the network trace; no drive record is filled with them here. The drive and its cards
 * answer under the same parameter ids, so a memory has to be selected before it is read. The
 * helpers return true on failure, which lets a chain of requests joined by || stop at the first
 * one that fails.
 */
#include "network/hardware/hardware_request.h"

#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "network/drive_access/drive_families.h"
#include "network/drive_access/parameter_access.h"
#include "network/hardware/component_texts.h"
#include "network/hardware/hardware_trace.h"
#include "parameter_ids.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// Below this phase nobody knows the drive yet.
constexpr uint8_t first_identified_phase = 32;

// The later fb_eprom reads carry no slot number, so they refer to what was selected last. A read
// moved in front of its selection would ask for the previous component.
Failed select(drive_node& node, nc_err_rec& error, uint32_t eprom)
{
    return write_parameter(node, error, parid::fb_eprom_id, &eprom, sizeof eprom);
}

// The size of the request comes from the type of the variable, so that type must match the
// parameter: uint8_t asks for one byte, uint32_t for four.
template <typename T>
Failed read(drive_node& node, nc_err_rec& error, uint16_t par_id, T& value)
{
    return read_parameter(node, error, par_id, &value, sizeof value);
}

void trace_text(const drive_node& node, uint16_t info, const char (&text)[4])
{
    // The four characters travel as one number with their bytes in memory order. Copying them
    // avoids reading a char array through a uint32_t pointer.
    uint32_t characters;
    std::memcpy(&characters, text, sizeof characters);
    write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, info, characters);
}

void trace_product_code(const drive_node& node, uint32_t product_code)
{
    // Four characters of the text are kept. The serial number passed is 0 because this runs before
    // the real one has been read.
    char text[20];
    write_serial_text(text, product_code, 0);
    char head[4];
    std::memcpy(head, text, sizeof head);
    trace_text(node, hardware_trace::serial_head, head);
}

/// An empty slot is no error. Returns true when it has failed.
bool ReadSubModuleHwInfoFromDrive(drive_node& node, uint8_t slot, nc_err_rec& error)
{
    if (select(node, error, slot + first_slot_eprom))
        return true;
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, hardware_trace::slot, slot + 1);
    uint32_t product_type = 0, product_code = 0, serial_number = 0;
    uint16_t revision = 0;
    if (read(node, error, parid::fb_eprom_product_type, product_type))
        return true;
    // A product type of 0 marks the empty slot. The trace then holds the slot number with nothing
    // after it, and the caller goes on with the next slot.
    if (product_type == 0)
        return false;
    if (read(node, error, parid::fb_eprom_product_code, product_code))
        return true;
    trace_product_code(node, product_code);
    if (read(node, error, parid::fb_eprom_serial_number, serial_number) ||
        read(node, error, parid::fb_eprom_hardware_revision, revision))
        return true;
    char text[4];
    write_revision_text(text, revision);
    // A revision without text gets no trace entry.
    if (text[0] != '\0')
        trace_text(node, hardware_trace::revision, text);
    return false;
}

/// The requests themselves show in the trace; the first one that fails ends the drive.
void read_drive(drive_node& node)
{
    nc_err_rec error{};
    uint32_t product_type = 0, product_code = 0, serial_number = 0;
    uint8_t power_stages = 0, slots = 0;
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::drive_type, node.drive_type);
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::hw_revision, node.hw_revision);
    if (select(node, error, own_eprom) || read(node, error, parid::fb_eprom_product_type, product_type))
        return;
    // One byte fits into the entry: a product type of 0x0134 would appear as 0x34.
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, hardware_trace::product_type,
                                  static_cast<uint8_t>(product_type));
    if (read(node, error, parid::fb_eprom_product_code, product_code) ||
        read(node, error, parid::fb_eprom_serial_number, serial_number) ||
        read(node, error, parid::inverter_number_power_stages, power_stages) ||
        read(node, error, parid::number_of_module_slots, slots))
        return;
    // The count comes from the drive itself, so this read must have succeeded first. With 0 slots
    // the loop does nothing.
    for (uint8_t slot = 0; slot < slots; ++slot)
        if (ReadSubModuleHwInfoFromDrive(node, slot, error))
            return;
}

} // namespace

void rzt_read_drive_hw_info_all_ncmod(global_block& manager)
{
    // A drive that fails ends its own reading, and the loop goes on with the next one.
    for (drive_node& node : nodes(manager))
        if (!is_virtual(node) && node.net_phase >= first_identified_phase)
            read_drive(node);
}

} // namespace nc_manager
