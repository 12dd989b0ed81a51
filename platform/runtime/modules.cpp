/*
 * Offers the module table in stores() through the platform's functions. Functions that use a
 * module's handle look it up through entry_of, which complains about a stale one, and answer a
 * missing module with 0, NULL or an error. Functions that take a module pointer leave it to
 * ModuleTable::section to tell programs, inner objects and plain images apart. Memory for modules
 * comes from the kernel allocator and is kept from being freed while a module is installed in it.
 */
#include "modules.h"

#include <algorithm>
#include <cstring>

#include "memory.h"
#include "runtime/complaints.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"

using namespace platform;

namespace
{

/// The entry of a handle that a module uses; handles of removed modules are a misuse, 0 is none.
ModuleTable::Entry* entry_of(uint32_t handle)
{
    ModuleTable::Entry* entry = stores().modules.find(handle);
    if (entry == nullptr && handle != 0)
        complain("used the handle %u of no module", handle);
    return entry;
}

uint32_t handle_of(const ModuleTable::Entry* entry) { return entry != nullptr ? entry->handle : 0; }

} // namespace

uint32_t moGetFirst()
{
    PLATFORM_CALL(moGetFirst);
    return handle_of(stores().modules.next_from(1));
}

uint32_t moGetNext(uint32_t handle)
{
    PLATFORM_CALL(moGetNext);
    // Searching from the following handle also works when the given module has meanwhile been
    // removed, so a loop may remove modules as it goes. 0 ends the loop; passing 0 starts at the
    // first module.
    return handle_of(stores().modules.next_from(handle + 1));
}

Status moFindByName(const char* name, uint32_t, uint32_t, uint32_t* handle)
{
    PLATFORM_CALL(moFindByName);
    *handle = name != nullptr ? handle_of(stores().modules.find(name)) : 0;
    // An unknown name is no error: the caller has to look for a handle of 0, not at the status.
    return status::done;
}

Status moAttach(uint32_t handle)
{
    PLATFORM_CALL(moAttach);
    auto* entry = entry_of(handle);
    if (entry == nullptr)
        return status::module_missing;
    // Attachments are counted, so each moAttach needs its own moDetach;
    // ModuleTable::check_attachments complains about what is left.
    ++entry->attached;
    return status::done;
}

Status moDetach(uint32_t handle)
{
    PLATFORM_CALL(moDetach);
    auto* entry = entry_of(handle);
    // Detaching more often than attaching is refused, which keeps the count from going below 0.
    if (entry == nullptr || entry->attached == 0)
        return status::module_missing;
    --entry->attached;
    return status::done;
}

uint8_t moGetVersion(uint32_t handle)
{
    PLATFORM_CALL(moGetVersion);
    const auto* entry = entry_of(handle);
    // The upper half of the version: 0x5240 gives 0x52 here and 0x40 from moGetRevision.
    return entry != nullptr ? entry->version >> 8 : 0;
}

uint8_t moGetRevision(uint32_t handle)
{
    PLATFORM_CALL(moGetRevision);
    const auto* entry = entry_of(handle);
    return entry != nullptr ? static_cast<uint8_t>(entry->version) : 0;
}

void* moGetModulePtr(uint32_t handle)
{
    PLATFORM_CALL(moGetModulePtr);
    const auto* entry = entry_of(handle);
    return entry != nullptr ? entry->image : nullptr;
}

const char* moGetNameRef(uint32_t handle)
{
    PLATFORM_CALL(moGetNameRef);
    const auto* entry = entry_of(handle);
    // Points into the table's entry, not to a copy: removing the module empties the text under the
    // caller.
    return entry != nullptr ? entry->name : nullptr;
}

uint8_t moGetType(uint32_t handle)
{
    PLATFORM_CALL(moGetType);
    const auto* entry = entry_of(handle);
    return entry != nullptr ? entry->kind : 0;
}

uint8_t moGetMemType(uint32_t handle)
{
    PLATFORM_CALL(moGetMemType);
    const auto* entry = entry_of(handle);
    return entry != nullptr ? entry->memory_type : 0;
}

uint32_t moHandleToDataObjId(uint32_t handle)
{
    PLATFORM_CALL(moHandleToDataObjId);
    // Gives a live handle back unchanged, and 0 for others.
    return handle_of(entry_of(handle));
}

uint32_t moOffset(uint32_t handle, uint32_t section, uint32_t offset, uint32_t)
{
    PLATFORM_CALL(moOffset);
    const auto* entry = entry_of(handle);
    ModuleSection found{};
    if (entry == nullptr || stores().modules.section(entry->image, section, found) != status::done)
        return UINT32_MAX;
    // Counted from the start of the image: with section 1 at 88, an offset of 4 gives 92. A
    // program's code lies outside its image, so there the difference may wrap around; added to the
    // image's address in 32 bits it still leads to the code.
    return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(found.address) -
                                 reinterpret_cast<uintptr_t>(entry->image)) +
           offset;
}

int32_t moReadS(uint32_t handle, void* to, uint32_t offset, uint32_t count)
{
    PLATFORM_CALL_ELSE(moReadS, return -1);
    const auto* entry = entry_of(handle);
    // An offset equal to the size is allowed and reads 0 bytes. Ruling out larger ones keeps the
    // subtraction below from wrapping: of 88 bytes, 20 asked for at 80 yield 8.
    if (entry == nullptr || offset > entry->size)
        return -1;
    count = std::min(count, entry->size - offset);
    // For a program added by add_program this reads its header of 88 bytes, not its code.
    std::memcpy(to, static_cast<const uint8_t*>(entry->image) + offset, count);
    return static_cast<int32_t>(count);
}

Status MO_read(const void* module, uint32_t section, uint32_t offset, void** out)
{
    PLATFORM_CALL(MO_read);
    ModuleSection found{};
    const Status result = stores().modules.section(module, section, found);
    // The caller's pointer is written on success alone and keeps its old value otherwise.
    if (result == status::done)
        *out = const_cast<uint8_t*>(static_cast<const uint8_t*>(found.address)) + offset;
    return result;
}

Status MO_section_lng(const void* module, uint32_t section, uint32_t* length)
{
    PLATFORM_CALL(MO_section_lng);
    ModuleSection found{};
    const Status result = stores().modules.section(module, section, found);
    if (result == status::done)
        *length = found.length;
    return result;
}

Status MO_chk_checksum(void* module, uint32_t, uint32_t* result)
{
    PLATFORM_CALL(MO_chk_checksum);
    *result = 0;
    return module != nullptr ? status::done : status::module_missing;
}

Status KqmAllocModuleMemory(uint32_t size, uint8_t, void** out)
{
    PLATFORM_CALL(KqmAllocModuleMemory);
    // Without flags the memory comes filled with fresh_fill, not zeroed, so the caller has to
    // write the whole image.
    return RtkAllocateMemory(size, 0, out);
}

Status KqmFreeModuleMemory(void* image)
{
    PLATFORM_CALL(KqmFreeModuleMemory);
    // Freeing it would leave the table pointing at released memory, so the module has to be
    // removed first. NULL matches no entry and is turned down by RtkFreeMemory.
    if (const auto* entry = stores().modules.find_image(image)) {
        complain("freed the memory of the installed module %s", entry->name);
        return status::wrong_argument;
    }
    return RtkFreeMemory(image, 0);
}

Status KqmFlushModuleMemory(void* image)
{
    PLATFORM_CALL(KqmFlushModuleMemory);
    return image != nullptr ? status::done : status::wrong_argument;
}

Status KQ_installEx(void* module, uint32_t, uint32_t, uint32_t* handle)
{
    PLATFORM_CALL(KQ_installEx);
    // The module is used where it stands, so from here on its memory belongs to the table's entry
    // and KqmFreeModuleMemory refuses it. The handle is written on success alone.
    return stores().modules.install(module, user_memory, *handle);
}

Status MEM_gettyp(const void*, uint8_t*)
{
    PLATFORM_CALL(MEM_gettyp);
    // The same answer for any address; the caller's type byte is not written.
    return status::no_such_object;
}
