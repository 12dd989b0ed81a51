// The two structures of an axis that the test tool takes over: that of the user program and the tool's copy.

#include "core/state/locks.h"
#include "core/state/object_parts.h"
#include "core/state/object_search.h"
#include "entrances/test_link/test_link.h"
#include "entrances/test_link/test_link_area.h"

#include <cstring>
#include <utility>

namespace nc_manager
{
namespace
{

struct byte_range
{
    size_t begin;
    size_t end;
};
#define FIELDS(first, last)                                                                                  \
    byte_range                                                                                               \
    {                                                                                                        \
        offsetof(DRX40AXIS_typ, first), offsetof(DRX40AXIS_typ, last) + sizeof(DRX40AXIS_typ{}.last)         \
    }
#define FIELD(name) FIELDS(name, name)

/// Parts of the axis structure that the manager writes.
constexpr byte_range status_ranges[] = {
    FIELD(simulation.on),
    FIELD(global_init_done),
    FIELD(network),
    FIELD(digital_inputs.init_done),
    FIELDS(digital_inputs.reference_switch, digital_inputs.reserved_334),
    FIELD(encoder.init_done),
    FIELD(limits.init_done),
    FIELD(controller.init_done),
    FIELD(controller.on),
    FIELD(movement),
    FIELD(stop.init_done),
    FIELD(homing.init_done),
    FIELD(homing.homed),
    FIELD(homing.ref_pulse_distance),
    FIELD(basis_move.init_done),
    FIELD(basis_move.target_reached),
    FIELD(trigger_stop.init_done),
    FIELD(setup.active),
    FIELDS(setup.kind, setup.reserved_814),
    FIELDS(setup_induction.running_mode, setup_induction.quality),
    FIELDS(setup_synchronous.running_mode, setup_synchronous.quality),
    FIELDS(setup_phasing.running_mode, setup_phasing.reserved_1001),
    FIELDS(setup_controller.running_mode, setup_controller.error),
    FIELDS(setup_ripple.running_mode, setup_ripple.quality),
    FIELDS(message, error_reaction),
    FIELDS(test_link.command, test_link.reserved_20),
};
#undef FIELD
#undef FIELDS

/// Commands, transfers and set-up functions write their results into the structure with which they have begun.
bool is_in_use(const nc_object& object)
{
    const nc_axis_record& record = *object.axis_record;
    const bool has_command = object.enabled && (object.command_lock || object.hprio_lock);
    return has_command || record.transfer.kind != transfer_kind::none || record.setup_structure != nullptr;
}

} // namespace

void copy_ax_status(DRX40AXIS_typ& to, const DRX40AXIS_typ& from)
{
    for (const byte_range& range : status_ranges)
        std::memcpy(reinterpret_cast<uint8_t*>(&to) + range.begin,
                    reinterpret_cast<const uint8_t*>(&from) + range.begin, range.end - range.begin);
}

void NcLink_switch(drive_node& node)
{
    if (node.startup_lock)
        return;
    const CriticalSectionGuard guard(manager_of(node).global_data);
    for (nc_object& object : objects(node)) {
        if (node.pending_switches == 0)
            return;
        if (object.pending_switch == pending_switch::none)
            continue;
        if (is_in_use(object))
            continue; // next cycle

        const DRX40AXIS_typ& previous = axis_structure(object);
        std::swap(object.user_structure, object.other_structure);
        object.exclusive =
            object.pending_switch == pending_switch::to_copy ? exclusive_mode::on_copy : exclusive_mode::on;
        DRX40AXIS_typ& axis = axis_structure(object);
        copy_ax_status(axis, previous);
        object.message_part = &axis.message;
        object.par_module_part = &axis.par_module;
        object.service_part = &axis.service;
        if (object.pending_switch == pending_switch::to_copy && !object.enabled) {
            object.enabled = 1;
            object.command_lock = 0;
            object.hprio_lock = 0;
            object.flags |= object_flag::kept;
        } else if (object.pending_switch == pending_switch::to_user_structure &&
                   (object.flags & object_flag::kept)) {
            object.enabled = 0;
            object.flags &= ~object_flag::kept;
            object.command_lock = 1;
            object.hprio_lock = 1;
        }
        object.pending_switch = pending_switch::none;
        --node.pending_switches;
    }
}

} // namespace nc_manager
