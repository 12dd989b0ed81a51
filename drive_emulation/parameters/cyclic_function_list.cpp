#include "parameters/cyclic_function_list.h"

#include "state/axis_state.h"

namespace drive_emulation
{

namespace
{

void enter_before(cycfct_el& place, cycfct_el& node, cyclic_function function, void* argument)
{
    if (node.function != nullptr)
        return;
    node = {place.previous, &place, function, argument};
    place.previous->next = &node;
    place.previous = &node;
}

} // namespace

void init_cycfctlist(pxc_axis& axis)
{
    cyclic_function_list& list = axis.functions;
    list.head = {nullptr, &list.before_blocks, nullptr, nullptr};
    list.before_blocks = {&list.head, &list.behind_blocks, nullptr, nullptr};
    list.behind_blocks = {&list.before_blocks, nullptr, nullptr, nullptr};
    list.tail = &list.behind_blocks;
}

void execute_cycfctlist(pxc_axis& axis)
{
    // "next" is taken after the call: functions delete nodes, their own too, and a deleted node keeps its pointer.
    for (const cycfct_el* node = axis.functions.head.next; node != nullptr; node = node->next)
        if (node->function != nullptr)
            node->function(axis, node->argument);
}

void enter_cycfbfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument)
{
    enter_before(axis.functions.behind_blocks, node, function, argument);
}

void enter_cycsysfct_front(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument)
{
    enter_before(axis.functions.before_blocks, node, function, argument);
}

void enter_cycsysfct(pxc_axis& axis, cycfct_el& node, cyclic_function function, void* argument)
{
    if (node.function != nullptr)
        return;
    node = {axis.functions.tail, nullptr, function, argument};
    axis.functions.tail->next = &node;
    axis.functions.tail = &node;
}

void delete_cycfct_el(pxc_axis& axis, cycfct_el& node)
{
    if (node.function == nullptr)
        return;
    node.function = nullptr;
    node.previous->next = node.next;
    if (node.next != nullptr)
        node.next->previous = node.previous;
    else
        axis.functions.tail = node.previous;
}

} // namespace drive_emulation
