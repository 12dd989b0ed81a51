/*
 * Passes the ncalloc and ncaccess calls on to a manager and gives user programs access to data
 * modules. The first two find the manager through the list that hangs on the anchor and call it
 * through its function pointers. The others work on the module store: ncda_id turns a name into an
 * ident, with which ncda_inf and ncda_wr then reach the module's data section.
 */
#include "nc_interface_calls.h"

#include <cstring>

#include "data_module.h"
#include "manager_lists.h"
#include "runtime/module_table.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"
#include "system_globals.h"

using namespace platform;

namespace
{

/// NULL when there is no manager, or none that serves.
const nc_list_ele* manager()
{
    const uint32_t* anchor = GetRpsAnchorAddress(0);
    if (anchor == nullptr || *anchor == 0)
        return nullptr;
    // The anchor holds the address as a 32-bit number, so the cast back needs 32-bit pointers.
    const auto* element =
        reinterpret_cast<const nc_list_ele*>(reinterpret_cast<const SystemGlobals*>(*anchor)->ncElements);
    while (element != nullptr && element->kind != nc_list_kind::nc_manager)
        element = element->next;
    // The search ends at the first manager; without its ncalloc_hw it counts as absent.
    return element != nullptr && element->ncalloc_hw != nullptr ? element : nullptr;
}

// Finds the data section of a module; an ident of another kind of module counts as unknown.
Status data_of(uint32_t ident, ModuleSection& data)
{
    const auto* entry = stores().modules.find(ident);
    if (entry == nullptr || entry->kind != data_module_kind)
        return status::no_such_object;
    const bool first = ImageReader(entry->image).nc_type() == data_module_type::data_in_section_1;
    return stores().modules.section(entry->image, first ? 1 : 2, data);
}

} // namespace

uint16_t ncalloc(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out)
{
    PLATFORM_CALL(ncalloc);
    const nc_list_ele* element = manager();
    if (element != nullptr)
        return element->ncalloc_hw(kind, node, type, channel, out);
    *out = nullptr;
    return status::no_nc_object;
}

uint16_t ncaccess(uint8_t mode, const char* name, void** out)
{
    PLATFORM_CALL(ncaccess);
    const nc_list_ele* element = manager();
    if (element != nullptr)
        return element->ncaccess_hw(mode, name, out, element->mc_nc_list);
    *out = nullptr;
    return status::no_nc_object;
}

uint16_t ncda_id(uint16_t nc_type, const char* name, uint32_t* ident)
{
    PLATFORM_CALL(ncda_id);
    const auto* entry = name != nullptr && name[0] != '\0' ? stores().modules.find(name) : nullptr;
    // A module of the wrong type is answered like an unknown name, and *ident stays as it was.
    if (entry == nullptr || entry->kind != data_module_kind || ImageReader(entry->image).nc_type() != nc_type)
        return status::no_such_object;
    *ident = entry->handle;
    return status::done;
}

uint16_t ncda_inf(uint32_t ident, void** data, uint32_t* length, uint32_t* third)
{
    PLATFORM_CALL(ncda_inf);
    ModuleSection section{};
    const Status result = data_of(ident, section);
    if (result == status::done) {
        *data = const_cast<void*>(section.address);
        *length = section.length;
        *third = 0;
    }
    return result;
}

uint16_t ncda_wr(uint32_t ident, const void* data, uint32_t length, uint32_t offset)
{
    PLATFORM_CALL(ncda_wr);
    ModuleSection section{};
    const Status result = data_of(ident, section);
    if (result != status::done)
        return result;
    // Comparing with the rest avoids a sum that could overflow: in a section of 100 bytes, offset
    // 90 leaves 10, so a length of 20 is refused.
    if (offset > section.length || length > section.length - offset)
        return status::wrong_argument;
    std::memcpy(static_cast<uint8_t*>(const_cast<void*>(section.address)) + offset, data, length);
    return status::done;
}
