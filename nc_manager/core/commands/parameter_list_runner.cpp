// Works parameter lists off: one transfer after the other, giving way to urgent commands between two of them.

#include "core/commands/axis_parameters.h"
#include "core/state/error_entry.h"
#include "parameter_ids.h"

#include <cstring>

namespace nc_manager
{
namespace
{

/// Groups that make up the parameters of an axis; those without effect on a virtual axis don't count there.
constexpr uint16_t axis_groups = 0x7F;
// The bits that mark_group waits for: a real axis needs all seven bits of 0x7F, a virtual axis
// these three groups.
constexpr uint16_t virtual_axis_groups = group_init::limits | group_init::stop | group_init::basis_move;

Failed place(drive_node& node, nc_object& object, request_type type, const parameter_entry& entry)
{
    const request_data data =
        type == write_request ? request_data(entry.value, entry.length) : request_data();
    return place_request(node, object, type, entry.par_id, data);
}

void take_value(drive_node& node, nc_object& object, request_type type, const parameter_entry& entry)
{
    const uint8_t* value = entry.value;
    if (type == read_request) {
        value = slot_of(node, object).input.response.data;
        std::memcpy(entry.destination, value, entry.length);
    }
    // mode_is_new compares with this value, so it is stored when the drive has accepted the write
    // or answered the read, not when the request is placed.
    if (entry.par_id == parid::controller_mode && is_axis(object))
        object.axis_record->sent_controller_mode = value[0]; // the mode that the drive has now
}

/// Returns false when the list ends here.
bool take_answer(drive_node& node, nc_object& object, parameter_list& list, request_type type, on_error mode)
{
    const uint16_t number = channel_of(node, object).error.number;
    if (number == 0) {
        take_value(node, object, type, list.entry[list.current]);
        return true;
    }
    write_and_clear_ncobj_cmd_err_rec(node, object);
    // A drive that doesn't answer ends the list in either mode, so the remaining entries don't
    // each wait for it again.
    if (drive_was_silent(node, object) || mode == on_error::stop) {
        list.result = 0;
        return false;
    }
    // A warning leaves the result alone. An error sets it to 0, yet the list goes on with the next
    // entry.
    if (!is_warning(number))
        list.result = 0;
    return true;
}

progress end_list(nc_object& object, parameter_list& list)
{
    list.step = parameter_list::ended;
    // A failure is written to the target too, whereas the group bit is set on success alone.
    if (list.result_target)
        *list.result_target = list.result;
    if (list.result && list.group_bit)
        mark_group(object, list.group_bit);
    return finished;
}

progress run_list(drive_node& node, nc_object& object, parameter_list& list, request_type type, on_error mode)
{
    // A call handles at most one answer and places at most one request. current rises after the
    // answer, so no entry is skipped when the turn is given away; an empty list ends at the
    // comparison with count.
    if (list.step == parameter_list::wait_for_answer) {
        if (await_answer(node, object))
            return busy;
        if (!take_answer(node, object, list, type, mode))
            return end_list(object, list);
        ++list.current;
        list.step = parameter_list::send_next;
    }
    if (list.current >= list.count)
        return end_list(object, list);

    switch (take_turn(node, object)) {
    case turn::taken: break;
    case turn::given_away: return busy;
    case turn::cancelled: list.result = 0; return end_list(object, list);
    }
    if (place(node, object, type, list.entry[list.current])) {
        write_and_clear_ncobj_cmd_err_rec(node, object);
        list.result = 0;
        return end_list(object, list);
    }
    list.step = parameter_list::wait_for_answer;
    return busy;
}

} // namespace

void add_writes(parameter_list& list, std::span<const axis_parameter> table, const axis_source& source)
{
    constexpr uint8_t zero[8] = {};
    const auto* axis = reinterpret_cast<const uint8_t*>(&source.axis);
    for (const axis_parameter& row : table) {
        if (row.when && !row.when(source))
            continue;
        const uint8_t* field = axis + row.offset;
        // The comparison reads from zero, which has 8 bytes, so the width of such a row must not
        // exceed 8.
        if (row.only_if_set && std::memcmp(field, zero, row.width) == 0)
            continue;
        list.add_bytes(row.par_id, field, row.width);
    }
}

void add_reads(parameter_list& list, std::span<const axis_parameter> table, DRX40AXIS_typ& axis)
{
    // Conditions that look at the record see an empty one here. only_if_set isn't applied, because
    // a field that is 0 now may still be filled from the drive.
    const nc_axis_record no_record{};
    const axis_source source{axis, no_record};
    for (const axis_parameter& row : table)
        if (!row.when || row.when(source))
            list.add_read(row.par_id, reinterpret_cast<uint8_t*>(&axis) + row.offset, row.width);
}

void mark_group(nc_object& object, uint16_t group_bit)
{
    object.group_init |= group_bit;
    const uint16_t all = is_axis(object) ? axis_groups : virtual_axis_groups;
    // Tested after each group, so the order of the groups is free. With 0x3F on a real axis the
    // flag still waits for bit 0x40.
    if ((object.group_init & all) == all)
        axis_structure(object).global_init_done = 1;
}

progress par_init_execute(drive_node& node, nc_object& object, parameter_list& list, on_error mode)
{
    return run_list(node, object, list, write_request, mode);
}

progress par_read_execute(drive_node& node, nc_object& object, parameter_list& list, on_error mode)
{
    return run_list(node, object, list, read_request, mode);
}

} // namespace nc_manager
