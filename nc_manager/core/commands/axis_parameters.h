/// Parameters of a drive that belong to fields of the axis structure. Tables of them say what a group of parameters, a
/// set-up function or a read-back consists of; the functions here turn a table into a list of transfers.
#pragma once

#include "axis_structure.h"
#include "core/commands/commands.h"
#include "core/state/parameter_list.h"
#include "parameter_lengths.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

struct nc_axis_record;

namespace nc_manager
{

/// What a condition may look at.
struct axis_source
{
    const DRX40AXIS_typ& axis;
    const nc_axis_record& record;
};

/// Returns whether the axis has a real drive: emulated ones lack some parameters.
inline bool is_real_drive(const axis_source& source)
{
    return source.axis.hw_info.drive_type != drive_type::emulated;
}

struct axis_parameter
{
    uint16_t par_id;
    uint16_t offset; ///< of the field in the axis structure
    uint8_t width;
    bool (*when)(const axis_source&) = nullptr; ///< sent only then
    bool only_if_set = false;                   ///< a field of 0 is not sent
};

/// Offset and width of a field, for a row of such a table.
#define AXIS_FIELD(member)                                                                                   \
    offsetof(DRX40AXIS_typ, member), static_cast<uint8_t>(sizeof(std::declval<DRX40AXIS_typ>().member))

/// Returns true when each field is as wide as its parameter: to be proved for every table.
constexpr bool widths_fit(std::span<const axis_parameter> table)
{
    for (const axis_parameter& row : table)
        if (const auto length = parid::length(row.par_id); length != 0 && length != row.width)
            return false;
    return true;
}

void add_writes(parameter_list& list, std::span<const axis_parameter> table, const axis_source& source);
void add_reads(parameter_list& list, std::span<const axis_parameter> table, DRX40AXIS_typ& axis);

/// Works the list off on the channel's slot, one transfer a cycle. Its `result` tells how it ended.
progress par_init_execute(drive_node& node, nc_object& object, parameter_list& list, on_error mode);
progress par_read_execute(drive_node& node, nc_object& object, parameter_list& list, on_error mode);

/// Notes that a group of parameters is in the drive.
void mark_group(nc_object& object, uint16_t group_bit);

/// Marks the group that this command state sends as not done, until the drive has its new parameters.
void clear_group(nc_object& object, uint16_t state);

// Builders of the group lists.
void axlim_par_init(parameter_list& list, const nc_object& object);
void controller_par_init(parameter_list& list, const nc_object& object);
void controller2_par_init(parameter_list& list, const nc_object& object);
void isq_filter_par_init(parameter_list& list, const nc_current_filter& filter, uint16_t number);
void encoder_if_par_init(parameter_list& list, const nc_object& object);
void dig_in_par_init(parameter_list& list, const nc_object& object);
void basis_move_par_init(parameter_list& list, const nc_object& object);
void stop_conf_par_init(parameter_list& list, const nc_object& object);
void homing_par_init(parameter_list& list, const nc_object& object);

} // namespace nc_manager
