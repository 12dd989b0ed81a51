// What the test tool wants of an object: an NC action, or an axis for itself. An axis taken over works on a copy of its
// structure, so that the user program's variable no longer drives it. The NC cycle exchanges the two structures
// (`NcLink_switch`); each call here moves the take-over on by one step.

#include "actions.h"
#include "core/state/locks.h"
#include "core/state/logbook_entries.h"
#include "core/state/object_parts.h"
#include "core/state/object_search.h"
#include "entrances/actions/action_dispatcher.h"
#include "entrances/clients/client_allocation.h"
#include "entrances/test_link/test_link_area.h"

#include <algorithm>

namespace nc_manager
{
namespace
{

/// The tool shows that it has an axis only after this time, so that user programs have noticed.
constexpr uint32_t longest_switch_us = 4000000;

void write_log_nc_test_exclusive_state(const global_block& manager, const nc_object& object,
                                       const char* state)
{
    const char* const name = object.user_structure->name;
    const drive_node& node = node_of(object);
    if (name[0] != '\0')
        log_information(log_text("%s: NC Test Exclusive Mode %s", name, state));
    else
        log_information(log_text("%s.ST%u_%s%u: NC Test Exclusive Mode %s", interface_name(manager, node),
                                 node.node, is_axis(object) ? "Axis" : "VAxis", object.channel + 1u, state));
}

void request_switch(const global_block& manager, nc_object& object, uint8_t direction)
{
    const CriticalSectionGuard guard(manager.global_data);
    object.pending_switch = direction;
    ++node_of(object).pending_switches;
}

/// Returns 0 when nothing had to be done, otherwise the status of the stop; the caller tries again.
uint16_t nc_test_off_move_abort(nc_object& object, bool keep_movement, bool moving)
{
    return keep_movement || !moving ? uint16_t{0} : MotionComp_ncaction_hw(&object, ncMOVE, ncSTOP);
}

bool is_moving(const DRX40AXIS_typ& axis) { return axis.movement.subject != movement::none; }

/// Stops the axis before the tool lets it go. Returns true when it still moves.
bool still_moves(nc_object& object, DRX40AXIS_typ& axis)
{
    nc_test_link& link = axis.test_link;
    if (link.exclusive_state != exclusive_state::switching) {
        if (nc_test_off_move_abort(object, link.keep_movement, is_moving(axis)) != 0)
            return true;
        link.exclusive_state = exclusive_state::switching;
        object.switch_time = RtkReadUsecCounter();
    }
    return is_moving(axis) && !link.keep_movement;
}

bool has_switched(const nc_object& object)
{
    return RtkReadUsecCounter() - object.switch_time > longest_switch_us;
}

void finish(nc_test_link& link, uint16_t state)
{
    link.exclusive_state = state;
    link.command = test_command::none;
}

void fail(nc_test_link& link, uint16_t state)
{
    link.exclusive_state = state;
    link.command = test_command::failed;
}

// --- Direct mode: the tool works on the user's structure itself.

void take_directly(nc_object& object, nc_test_link& link)
{
    if (link.exclusive_state != exclusive_state::switching) {
        link.structure_in_use = object.user_structure;
        link.exclusive_state = exclusive_state::switching;
        object.switch_time = RtkReadUsecCounter();
    } else if (has_switched(object)) {
        finish(link, exclusive_state::on);
    }
}

void give_back_directly(nc_object& object, DRX40AXIS_typ& axis)
{
    if (!still_moves(object, axis) && has_switched(object))
        finish(axis.test_link, exclusive_state::off);
}

// --- With a copy

/// Index of the copy, or the number of copies.
unsigned slot_of(const test_link_control& control, const nc_user_head* structure)
{
    unsigned index = 0;
    while (index < control.slot_count && &control.slot[index].head != structure)
        ++index;
    return index;
}

void take_with_copy(const global_block& manager, nc_object& object, DRX40AXIS_typ& axis)
{
    test_link_control& control = control_of_link(manager);
    const auto* const free =
        std::find(std::begin(control.slot_used), std::end(control.slot_used), uint16_t{0});
    if (free == std::end(control.slot_used)) {
        fail(axis.test_link, exclusive_state::no_free_copy);
        return;
    }
    const auto index = static_cast<unsigned>(free - control.slot_used);
    DRX40AXIS_typ& copy = control.slot[index];
    control.slot_used[index] = 1;
    axis.test_link.structure_in_use = &copy.head;
    axis.test_link.exclusive_state = exclusive_state::switching;
    copy = axis;
    object.other_structure = &copy.head;
    object.exclusive = exclusive_mode::on;
    request_switch(manager, object, pending_switch::to_copy);
}

/// The NC cycle has exchanged the structures. What the user has changed since the copy was made comes along. The tool may
/// look at either of them.
void complete_take_over(const global_block& manager, nc_object& object, DRX40AXIS_typ& axis, bool starting)
{
    auto& user = *reinterpret_cast<DRX40AXIS_typ*>(object.other_structure);
    if (!starting) {
        const CriticalSectionGuard guard(manager.global_data);
        const DRX40AXIS_typ current = axis;
        axis = user;
        copy_ax_status(axis, current);
        finish(user.test_link, exclusive_state::on);
    }
    finish(axis.test_link, exclusive_state::on);
    write_log_nc_test_exclusive_state(manager, object, "ON");
}

void leave_copy(const global_block& manager, nc_object& object, DRX40AXIS_typ& copy)
{
    if (still_moves(object, copy))
        return;
    const test_link_control& control = control_of_link(manager);
    if (slot_of(control, &copy.head) == control.slot_count) {
        fail(copy.test_link, exclusive_state::copy_unknown);
        return;
    }
    request_switch(manager, object, pending_switch::to_user_structure);
}

/// Only now nobody works on the copy any more, and another axis may have it.
void complete_return(const global_block& manager, nc_object& object, nc_test_link& link)
{
    test_link_control& control = control_of_link(manager);
    const unsigned slot = slot_of(control, link.structure_in_use);
    if (slot != control.slot_count)
        control.slot_used[slot] = 0;
    link.structure_in_use = object.user_structure;
    object.exclusive = exclusive_mode::off;
    finish(link, exclusive_state::off);
    write_log_nc_test_exclusive_state(manager, object, "OFF");
}

// --- Commands

void switch_on(global_block& manager, nc_object& object, DRX40AXIS_typ& axis, bool starting)
{
    if (!object.deployed)
        set_nc_object_in_use_without_nc_mapping(manager, node_of(object), object);
    if (axis.test_link.direct_mode)
        take_directly(object, axis.test_link);
    else if (object.exclusive)
        complete_take_over(manager, object, axis, starting);
    else
        take_with_copy(manager, object, axis);
}

void switch_off(const global_block& manager, nc_object& object, DRX40AXIS_typ& axis, bool starting)
{
    if (axis.test_link.direct_mode)
        give_back_directly(object, axis);
    else if (starting)
        return;
    else if (object.exclusive && object.user_structure == axis.test_link.structure_in_use)
        leave_copy(manager, object, axis);
    else
        complete_return(manager, object, axis.test_link);
}

void execute_action(nc_object& object, nc_test_link& link)
{
    link.result = MotionComp_ncaction_hw(&object, link.subject, link.action);
    link.request = link.result == action_status::busy ? -1 : 0; // -1: once more in the next scan
}

void exec_ax_cmd(global_block& manager, nc_object& object, bool starting)
{
    DRX40AXIS_typ& axis = axis_structure(object);
    nc_test_link& link = axis.test_link;
    if (link.command == test_command::exclusive_on)
        switch_on(manager, object, axis, starting);
    else if (link.command == test_command::exclusive_off)
        switch_off(manager, object, axis, starting);

    if (starting || link.request == 0 || object.pending_switch != pending_switch::none)
        return;
    if (link.direct_mode || object.exclusive)
        execute_action(object, link);
    else
        link.result = test_status::not_exclusive;
}

} // namespace

void execute_test_command(global_block& manager, nc_object& object, bool starting)
{
    if (is_any_axis(object))
        exec_ax_cmd(manager, object, starting);
    else if (nc_test_link& link = *test_fields(object); link.request != 0)
        execute_action(object, link);
}

} // namespace nc_manager
