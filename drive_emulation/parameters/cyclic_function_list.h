#pragma once
// Functions that run once a cycle only while they are needed: time limits, homing, event starts, function
// blocks. Each user keeps a node of its own in the axis and enters or deletes it; nothing is allocated.

#include <cstdint>

namespace drive_emulation
{

struct pxc_axis;

using cyclic_function = void (*)(pxc_axis& axis, void* argument);

/// A node is in the list exactly while its function is set.
struct cycfct_el
{
    cycfct_el* previous;
    cycfct_el* next;
    cyclic_function function;
    void* argument;
};

/// The list of an axis. Its order is: head, front functions, before_blocks, function blocks, behind_blocks, system functions.
struct cyclic_function_list
{
    cycfct_el head;
    cycfct_el before_blocks;
    cycfct_el behind_blocks;
    cycfct_el* tail;
};

void init_cycfctlist(pxc_axis& axis);
void execute_cycfctlist(pxc_axis& axis);

/// Entering a node that is in the list and deleting one that is not do nothing.
/// A function may delete its own node while it runs.
void enter_cycfbfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void enter_cycsysfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void enter_cycsysfct_front(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void delete_cycfct_el(pxc_axis& axis, cycfct_el& node);

} // namespace drive_emulation
