/*
 * Finds out which type a drive is and derives from it how many channels the node has. There are
 * two routes: read_draxis_ident_data takes everything from one block, while read_module_by_module
 * asks the boot loader and then the operating system, each read with its hardware section. Both
 * leave the type in the node and end in init_ncmod_max_channel, which counts the channels, marks
 * those the drive lacks and tells the objects on them. That step must come last, because it relies
 * on the final drive type. Functions that return Failed give true on failure, with the reason in
 * the error record.
 */
#include "network/drive_access/drive_identification.h"

#include "core/channels/acyclic_parameter_channel.h"
#include "core/state/error_entry.h"
#include "core/state/network_trace.h"
#include "core/state/participation.h"
#include "error_numbers.h"
#include "network/drive_access/drive_families.h"
#include "network/drive_access/module_trace.h"
#include "network/drive_access/parameter_access.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace nc_manager
{
namespace
{

/// Answer to `parid::drive_identification`; later drives append to it.
struct identification
{
    // The block is copied over this struct byte by byte, so order and sizes must stay as the drive
    // sends them: 4 bytes, then two parts of 12, makes 28. New fields can only go at the end.
    uint8_t drive_type;
    uint8_t hw_revision;
    uint8_t reserved_2[2];
    identification_part operating_system;
    identification_part boot_loader;
};
static_assert(sizeof(identification) == 28);

/// Modules of the oldest drives have no hardware section.
constexpr uint16_t first_loaders_begin = 1152;
// This version still belongs to the range, as it is compared with <=: 1152 to 1156 count as oldest
// loaders, 1157 does not.
constexpr uint16_t first_loaders_end = 1156;
constexpr uint16_t first_system_with_section = 1157;

constexpr uint8_t first_type_with_two_channels = 5;
constexpr uint8_t first_type_with_three_channels = 12;

/// `nc_object::absent_report`
constexpr uint8_t reported = 2;

// Types are compared by order and not looked up in drive_families: type 4 gives 1 channel, types 5
// to 11 give 2, type 12 and above give 3.
uint8_t channels_of_type(uint8_t drive_type)
{
    if (drive_type >= first_type_with_three_channels)
        return 3;
    return drive_type >= first_type_with_two_channels ? 2 : 1;
}

struct hardware_data
{
    uint8_t drive_type;
    uint8_t hw_revision;
};

/// Reads type and revision from the module whose parameter was read last. Returns true when it has failed.
bool read_hardware_section(drive_node& node, hardware_data& hardware, nc_err_rec& error)
{
    // Selects the section to read from. The steps build on each other: section, then offset, then
    // the remaining length, then the data.
    if (write_parameter(node, error, parid::system_module_section, &hardware_section,
                        sizeof hardware_section)) {
        // Only a refusal of this very parameter as unknown marks an oldest drive; any other error
        // is a real failure.
        if (error.par_id != parid::system_module_section || error.number != error::parameter_unknown)
            return true;
        // The refusal is an expected answer, so the caller must not find it in the error record.
        // The revision stays as the caller has preset it.
        error = {};
        hardware.drive_type = oldest_drive_type;
        return false;
    }
    uint32_t remaining = 0;
    if (write_parameter(node, error, parid::block_read_offset, &hardware_offset, sizeof hardware_offset) ||
        read_parameter(node, error, parid::block_read_remaining, &remaining, sizeof remaining))
        return true;
    // If the rest fits into one request it has to be fetched as the last segment, otherwise as an
    // ordinary one. Just one segment is read either way, so the block may still be open
    // afterwards; read_drv_sysmod_dat ends it.
    const bool last = remaining <= acyclic_data_size;
    // Zeroed, because fewer bytes than the buffer holds may be requested.
    uint8_t data[acyclic_data_size] = {};
    if (read_parameter(node, error, last ? parid::read_last_block_segment : parid::read_block_segment, data,
                       std::min<uint32_t>(remaining, sizeof data)))
        return true;
    // With the offset of 29, these are bytes 29 and 32 of the section.
    hardware = {.drive_type = data[0], .hw_revision = data[3]};
    return false;
}

void take_drive_type(drive_node& node, const identification& drive)
{
    node.drive_type = drive.drive_type;
    node.hw_revision = drive.hw_revision;
}

void trace_drive_type(const drive_node& node)
{
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::drive_type, node.drive_type);
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::hw_revision, node.hw_revision);
}

/// Channels of a simulated drive are those with a simulation mode.
void choose_simulated_channels(drive_node& node)
{
    // Searches from the top, so the highest channel with a simulation mode sets the count. If
    // channels 0 and 2 have one, the count is 3, and the loop below switches off channel 1 in the
    // gap.
    for (uint8_t channel = channels_per_node; channel > 0; --channel) {
        if (node.channel_state[channel - 1].emulated_axis) {
            node.drive_channels = channel;
            break;
        }
    }
    for (uint8_t channel = 0; channel < node.drive_channels; ++channel)
        if (!node.channel_state[channel].emulated_axis)
            node.channel_state[channel].exists = 0;
}

void count_drive_channels(drive_node& node)
{
    switch (node.virtual_kind) {
    case virtual_drive::none: node.drive_channels = channels_of_type(node.drive_type); break;
    case virtual_drive::emulated: node.drive_channels = 1; break;
    case virtual_drive::simulated: choose_simulated_channels(node); break;
    }
}

void choose_channels_on_drive(drive_node& node)
{
    // Undoes the marks left by an earlier drive first; without this, a drive with more channels
    // than its predecessor would not get them back.
    expect_all_channels(node);
    for (uint8_t channel = node.drive_channels; channel < channels_per_node; ++channel) {
        channel_record& state = node.channel_state[channel];
        // Moves the flag instead of just clearing it, so that expect_all_channels can restore it.
        // A channel that did not exist before leaves 0 here and is not brought to life later.
        state.missing_on_drive = std::exchange(state.exists, uint8_t(0));
    }
}

void drop_absent_channels(drive_node& node)
{
    // Only absent channels at the top are cut off. With a count of 3, existing channels 1,0,0 give
    // 1, but 1,0,1 stays 3, since the count must still reach the last existing channel.
    while (node.drive_channels > 0 && !node.channel_state[node.drive_channels - 1].exists)
        --node.drive_channels;
}

} // namespace

void expect_all_channels(drive_node& node)
{
    for (channel_record& state : node.channel_state) {
        // The OR keeps channels that exist already and adds those that choose_channels_on_drive
        // has taken away.
        state.exists |= state.missing_on_drive;
        state.missing_on_drive = 0;
    }
}

Failed read_draxis_ident_data(drive_node& node, identification_purpose purpose)
{
    identification drive{};
    uint32_t length = 0;
    // A longer block from a later drive is cut to the size of the struct. After a shorter one the
    // rest stays zero, and a module with length 0 then counts as not present.
    if (read_data_block(node, node.init_record, parid::drive_identification, &drive, sizeof drive, length))
        return true;

    take_drive_type(node, drive);
    // The two checks after a download write only to before_download, so the module data read at
    // startup stay untouched. Type and channels are renewed for every purpose.
    switch (purpose) {
    case identification_purpose::startup:
        init_draxis_ident_data_drv_sys(node.operating_system, drive.operating_system);
        init_draxis_ident_data_drv_sys(node.boot_loader, drive.boot_loader);
        trace_drive_type(node);
        trace_module(node, parid::system_module_operating_system, node.operating_system);
        trace_module(node, parid::system_module_boot_loader, node.boot_loader);
        break;
    case identification_purpose::system_check:
        init_draxis_ident_data_drv_sys(node.before_download, drive.operating_system);
        trace_module(node, parid::system_module_operating_system, node.before_download);
        break;
    case identification_purpose::boot_loader_check:
        init_draxis_ident_data_drv_sys(node.before_download, drive.boot_loader);
        trace_module(node, parid::system_module_boot_loader, node.before_download);
        break;
    }
    init_ncmod_max_channel(node);
    return false;
}

void init_draxis_ident_data_drv_sys(system_module_data& data, const identification_part& part)
{
    // Assigning the whole record also resets the fields that are not named here, so nothing of an
    // earlier reading survives.
    data = {.length = part.length, .version = part.version};
    std::memcpy(data.date, part.date, sizeof data.date);
    data.state =
        part.length != 0 && part.version != 0 ? system_module_data::read : system_module_data::not_present;
}

Failed read_drv_sysmod_dat(drive_node& node, uint16_t par_id, system_module_data& data, nc_err_rec& error)
{
    data = {};
    // This read also chooses the module that the following requests refer to. No other module's
    // parameter may be read before the block access is ended below.
    if (read_parameter(node, error, par_id, &data.length, sizeof data.length)) {
        // Only the answer that this module is missing counts as a result; the error is then
        // cleared and the caller goes on with the next module.
        if (error.par_id != par_id || error.number != error::drive_module_missing)
            return true;
        error = {};
        data.state = system_module_data::not_present;
        return false;
    }
    if (read_parameter(node, error, parid::system_module_version, &data.version, sizeof data.version))
        return true;
    // A virtual drive is asked for length and version only. Its date stays zero and its type is
    // not changed here.
    if (!is_virtual(node)) {
        const auto read_hardware = par_id == parid::system_module_boot_loader
                                       ? read_drv_sysmod_dat_bsl_nc_hw_ver
                                       : read_drv_sysmod_dat_sys_nc_hw_ver;
        // The hardware readers need the version read above, as it decides whether the module can
        // be asked for a hardware section at all.
        if (read_parameter(node, error, parid::system_module_date_time, data.date, sizeof data.date) ||
            read_hardware(node, data.version, error))
            return true;
    }
    // The hardware section may have been read only in part, so the block access is closed before
    // the next module is asked.
    if (write_command(node, error, parid::abort_block_read))
        return true;
    // Set last, so a module whose reading broke off halfway is not marked as read.
    data.state = system_module_data::read;
    return false;
}

Failed read_drv_sysmod_dat_bsl_nc_hw_ver(drive_node& node, uint16_t version, nc_err_rec& error)
{
    // These loaders are not asked: the type follows from the version alone, and the node keeps its
    // revision.
    if (version >= first_loaders_begin && version <= first_loaders_end) {
        node.drive_type = oldest_drive_type;
        return false;
    }
    // The presets decide what the node holds if nothing is read: after a failure the type is
    // unknown and the revision unchanged, after a refused section the type is the oldest and the
    // revision again unchanged. This is why both are copied back before the result is returned.
    hardware_data hardware{.drive_type = drive_type::unknown, .hw_revision = node.hw_revision};
    const bool failed = read_hardware_section(node, hardware, error);
    node.drive_type = hardware.drive_type;
    node.hw_revision = hardware.hw_revision;
    return failed;
}

Failed read_drv_sysmod_dat_sys_nc_hw_ver(drive_node& node, uint16_t version, nc_err_rec& error)
{
    if (version < first_system_with_section)
        return false;
    hardware_data hardware{};
    if (read_hardware_section(node, hardware, error))
        return true;
    // The operating system may only correct the type to the oldest one. Any other type found here
    // goes to the trace, while the node keeps what the boot loader has told.
    if (hardware.drive_type == oldest_drive_type)
        node.drive_type = oldest_drive_type;
    trace_module_hardware(node, hardware.drive_type, hardware.hw_revision);
    return false;
}

Failed read_module_by_module(drive_node& node, nc_err_rec& error)
{
    if (abort_drv_block_access(node, error))
        return true;
    // The boot loader comes first because it sets the drive type, which the operating system may
    // then correct. On failure the reason is kept with the module concerned as well as in the
    // caller's record.
    if (read_drv_sysmod_dat(node, parid::system_module_boot_loader, node.boot_loader, error)) {
        node.boot_loader.error = error;
        return true;
    }
    if (read_drv_sysmod_dat(node, parid::system_module_operating_system, node.operating_system, error)) {
        node.operating_system.error = error;
        return true;
    }
    init_ncmod_max_channel(node);
    return false;
}

void init_ncmod_max_channel(drive_node& node)
{
    // The count must be known before the channels above it are switched off, and the objects take
    // their state from the result.
    count_drive_channels(node);
    choose_channels_on_drive(node);
    for (nc_object& object : objects(node)) {
        // An object beyond the count is told how many channels the drive has. One on a lower
        // channel that does not exist just becomes absent, without an error.
        if (object.channel >= node.drive_channels)
            write_err_rec_if_nc_object_in_QD_Project(
                node, object, {0, error::axis_channel_not_on_drive, node.drive_channels});
        object.channel_present = node.channel_state[object.channel].exists;
        object.channel_absent = !object.channel_present;
    }
    // Done after the loop, so objects are judged by the channels the drive has and not by those in
    // use. On a three-channel drive where only channel 0 exists, an object on channel 2 gets no
    // error, though the count then falls to 1.
    if (!is_virtual(node))
        drop_absent_channels(node);
}

bool plk_PDO_Mapping_defined_ok(const drive_node& node, nc_err_rec& error)
{
    // Virtual drives and types below 12 pass without a mapping.
    if (is_virtual(node) || node.drive_type < first_type_with_three_channels || node.pdo_mapping_defined)
        return true;
    error = {0, error::pdo_mapping_missing, node.drive_type};
    return false;
}

Failed abort_drv_block_access(drive_node& node, nc_err_rec& error)
{
    // If the first command fails, the second is not sent and the error is that of the first.
    return write_command(node, error, parid::abort_block_write) ||
           write_command(node, error, parid::abort_block_read);
}

void write_err_rec_if_nc_object_in_QD_Project(drive_node&, nc_object& object, const nc_err_rec& error)
{
    // An object without depl_rec gets neither the error nor the mark.
    if (!object.depl_rec)
        return;
    write_err_rec(object, error);
    object.absent_report = reported;
}

void init_drx_hw_inf_nc_mod(drive_node& node)
{
    const hardware_reader& drive = node.hardware_step;
    // One record is built and copied, so all objects of the node show the same data, whether or
    // not their channel is present. The product data come from the node's hardware_step and have
    // to be there before the call.
    const nc_hw_info shown{.valid = 1,
                           .drive_type = node.drive_type,
                           .hw_revision = node.hw_revision,
                           .product_type = static_cast<uint8_t>(drive.product_type),
                           .power_stages = drive.power_stages,
                           .product_code = drive.product_code,
                           .serial_number = drive.serial_number};
    for (nc_object& object : objects(node))
        hardware_of(object) = shown;
}

} // namespace nc_manager
