/*
 * Walks the linked list that starts at `ncElements` in the system globals and looks for the
 * element whose kind is `nc_manager`. get_p_nc_list_ele() does the walk for the others:
 * reset_nc_list_ele() clears the pointers of the element it finds, get_p_nc_list() turns the
 * outcome into a status, and find_or_append_element() links a new element behind the last one.
 */
#include "core/runtime/manager_chain.h"

#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"

namespace nc_manager
{
namespace
{

constexpr uint8_t element_revision = 2;

constexpr uint16_t chain_empty = 10650;
constexpr uint16_t no_manager_element = 10651;

nc_list_ele* first_element()
{
    SystemGlobals* const globals = system_globals();
    return globals ? reinterpret_cast<nc_list_ele*>(static_cast<uintptr_t>(globals->ncElements)) : nullptr;
}

void log_chain_error(uint16_t number)
{
    ER_write_string(number, manager_info, platform::severity::error, 0, manager_name);
}

} // namespace

SystemGlobals* system_globals()
{
    const uint32_t* const anchor = GetRpsAnchorAddress(0);
    return anchor ? reinterpret_cast<SystemGlobals*>(static_cast<uintptr_t>(*anchor)) : nullptr;
}

uint16_t get_p_nc_list_ele(nc_list_ele*& element, nc_list_ele*& previous)
{
    previous = nullptr;
    element = first_element();
    if (element == nullptr)
        return 0;
    // Only the head's revision is checked. With another one the layout of the elements is unknown,
    // so `next` is not followed.
    if (element->revision != element_revision) {
        element = nullptr;
        return log_number::chain_invalid;
    }
    // Without a manager element the loop leaves `previous` on the last element, which is where
    // find_or_append_element() links the new one.
    while (element != nullptr && element->kind != nc_list_kind::nc_manager) {
        previous = element;
        element = element->next;
    }
    return 0;
}

uint16_t reset_nc_list_ele()
{
    nc_list_ele* element = nullptr;
    nc_list_ele* previous = nullptr;
    const uint16_t status = get_p_nc_list_ele(element, previous);
    if (element != nullptr) {
        // The element stays linked and keeps its kind, so a later find_or_append_element() gets
        // the same one back.
        element->mc_nc_list = nullptr;
        element->ncalloc_hw = nullptr;
        element->cleared_14 = 0;
        element->man_info = nullptr;
        element->ncaccess_hw = nullptr;
        element->cleared_48 = 0;
    }
    return status;
}

uint16_t get_p_nc_list(MC_NC_LIST*& manager)
{
    manager = nullptr;
    // get_p_nc_list_ele() returns 0 for an empty chain too; this test tells 10650 from 10651.
    if (first_element() == nullptr)
        return chain_empty;
    nc_list_ele* element = nullptr;
    nc_list_ele* previous = nullptr;
    if (const uint16_t status = get_p_nc_list_ele(element, previous))
        return status;
    if (element == nullptr)
        return no_manager_element;
    manager = element->mc_nc_list;
    return element->ncalloc_hw == nullptr ? log_number::start_aborted : 0;
}

nc_list_ele* find_or_append_element()
{
    nc_list_ele* element = nullptr;
    nc_list_ele* previous = nullptr;
    if (get_p_nc_list_ele(element, previous) != 0) {
        log_chain_error(log_number::chain_invalid);
        return nullptr;
    }
    if (element != nullptr)
        return element;

    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(sizeof(nc_list_ele), &memory) != 0) {
        log_chain_error(log_number::out_of_memory);
        return nullptr;
    }
    element = static_cast<nc_list_ele*>(memory);
    // Revision and kind are set before the element is linked, so a walk does not meet it half
    // filled.
    element->revision = element_revision;
    element->kind = nc_list_kind::nc_manager;
    if (previous != nullptr)
        previous->next = element;
    else
        system_globals()->ncElements = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(element));
    return element;
}

} // namespace nc_manager
