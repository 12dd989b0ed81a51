/// The area through which a test tool finds the NC objects. The tool reads it from the controller's memory; the part behind the
/// records is the manager's own.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

/// What the tool learns of an NC object. Addresses stand as two halves, the low one first.
struct nc_test_record
{
    uint16_t object_type;
    uint8_t node;
    uint8_t channel;
    uint8_t interface_index;
    uint8_t reserved_5;
    uint16_t network_kind;
    uint16_t init_error; ///< 10600 = the drive node cannot be used
    uint16_t user_structure[2];
    char init_parameter_module[10];
};
static_assert(sizeof(nc_test_record) == 24);

namespace nc_manager
{

struct test_link_head
{
    uint16_t post_error; ///< 10906 = the last command could not be handed to the idle task
    uint16_t post_status;
    uint16_t manager_version;
    uint16_t init_error; ///< 10600 = the manager cannot be used
    uint16_t object_count;
};
static_assert(sizeof(test_link_head) == 10);

/// State of the scan for commands, and copies of axis structures on which the tool works while it has an axis to itself.
struct test_link_control
{
    static constexpr unsigned slot_count = 10;

    nc_object* next; ///< the next one to look at
    nc_object* executing;
    nc_object* first;
    nc_object* last;
    uint8_t busy; ///< a command is with the idle task
    uint16_t slot_used[slot_count];
    DRX40AXIS_typ slot[slot_count];
};
static_assert(sizeof(test_link_control) == 12320);

/// The values of `nc_test_link::command`.
namespace test_command
{
inline constexpr int16_t failed = -1;
inline constexpr int16_t none = 0;
inline constexpr int16_t exclusive_on = 1;
inline constexpr int16_t exclusive_off = 2;
} // namespace test_command

/// `nc_object::pending_switch`: the structure that the NC cycle is to give the object.
namespace pending_switch
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t to_copy = 1;
inline constexpr uint8_t to_user_structure = 2;
} // namespace pending_switch

/// Statuses that the tool finds.
namespace test_status
{
inline constexpr uint16_t init_error = 10600;
inline constexpr uint16_t no_objects = 10652;
inline constexpr uint16_t no_memory = 10901;
inline constexpr uint16_t not_posted = 10906;
inline constexpr uint16_t not_exclusive = 10910;
} // namespace test_status

inline test_link_head& head_of_link(const global_block& manager)
{
    return *static_cast<test_link_head*>(manager.link_area);
}
inline nc_test_record* records_of_link(const global_block& manager)
{
    return reinterpret_cast<nc_test_record*>(&head_of_link(manager) + 1);
}
inline test_link_control& control_of_link(const global_block& manager)
{
    constexpr uintptr_t alignment = alignof(test_link_control);
    const auto end =
        reinterpret_cast<uintptr_t>(records_of_link(manager) + head_of_link(manager).object_count);
    return *reinterpret_cast<test_link_control*>((end + alignment - 1) & ~(alignment - 1));
}

/// Returns the command fields of an object; 0 = the tool cannot command objects of this kind.
nc_test_link* test_fields(const nc_object& object);

/// Executes what the tool has written into the object's structure. `starting` = the manager is not running yet: only the
/// commands that take an axis over are served.
void execute_test_command(global_block& manager, nc_object& object, bool starting);

/// Copies what the drive and the manager report, and not what user or tool have set.
void copy_ax_status(DRX40AXIS_typ& to, const DRX40AXIS_typ& from);

} // namespace nc_manager
