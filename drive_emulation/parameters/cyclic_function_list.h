#pragma once
// Functions that run once a cycle only while they are needed: time limits, homing, event starts, function
// blocks. Each user keeps a node of its own in the axis and enters or deletes it; nothing is allocated.

#include <cstdint>

#include "state/parameters.h"

namespace drive_emulation
{

struct pxc_axis;

void init_cycfctlist(pxc_axis& axis);
void execute_cycfctlist(pxc_axis& axis);

/// Entering a node that is in the list and deleting one that is not do nothing.
/// A function may delete its own node while it runs.
void enter_cycfbfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void enter_cycsysfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void enter_cycsysfct_front(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument);
void delete_cycfct_el(pxc_axis& axis, cycfct_el& node);

} // namespace drive_emulation
