/*
 * Finds modules on the controller and describes them in nc_mod_props, either through the handle
 * functions or, when `old_module_set` is set, by reading the module table itself. In the old case
 * the address of a table entry serves as the handle. search_nc_mod() goes by name and checks kind,
 * type and section in turn, while search_next_nc_mod() goes by type and owner and keeps its place
 * in a position that the caller owns. Both fill the properties through read_table_entry() or
 * read_handle().
 */
#include "core/runtime/platform_modules.h"

#include "data_module.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace nc_manager
{
namespace
{

/// Entry of the module table, as the old set shows it.
struct module_table_entry
{
    uint8_t reserved_0[4];
    uint8_t name[8]; ///< packed
    uint8_t reserved_12;
    uint8_t kind;
    uint8_t reserved_14[2];
    void* address;
    uint32_t size; ///< bytes
    uint8_t reserved_24[6];
    uint8_t version;
    uint8_t revision;
};
// With 4-byte pointers the fields before it add up to 4 + 8 + 1 + 1 + 2 + 4 + 4 + 6 = 30 bytes.
// The assertion stops a build whose pointer size or padding would shift the fields away from the
// controller's layout.
static_assert(offsetof(module_table_entry, version) == 30);

struct module_table
{
    uint8_t* start = nullptr;
    uint32_t count = 0;
    uint32_t entry_size = 0;
};

constexpr uint32_t module_table_number = 10;
constexpr uint32_t info_offset = 28; ///< of the NC type in section 0; the owner follows it
constexpr uint8_t unknown_memory_type = 255;

module_table read_module_table(const HxFunct& functions)
{
    module_table table;
    void* start = nullptr;
    // Entries may be larger than the struct, since all steps use `entry_size`. Smaller ones are
    // refused, because the last fields would be read from the following entry.
    if (functions.SS_get_tab(module_table_number, 0, &start, &table.count, &table.entry_size) != 0 ||
        table.entry_size < sizeof(module_table_entry))
        return {};
    table.start = static_cast<uint8_t*>(start);
    return table;
}

void copy_name(nc_mod_props& properties, const char* name)
{
    // The last byte is never written; the name stays terminated because the properties were
    // cleared beforehand.
    std::strncpy(properties.name, name, sizeof properties.name - 1);
}

void read_table_entry(const HxFunct& functions, uint32_t address, nc_mod_props& properties)
{
    const module_table table = read_module_table(functions);
    // An address below the table wraps round to a large offset, which the tests on the next line
    // also cover.
    const uint32_t offset = address - static_cast<uint32_t>(reinterpret_cast<uintptr_t>(table.start));
    // The null test must come first: an unreadable table has an entry size of 0, and the remainder
    // would divide by zero. With 32-byte entries, an address 64 bytes into the table passes as
    // entry 2 and gets the index 3.
    if (table.start == nullptr || offset % table.entry_size != 0 || offset / table.entry_size >= table.count)
        return;
    const auto& entry = *reinterpret_cast<const module_table_entry*>(table.start + offset);
    properties.address = entry.address;
    properties.handle = address;
    properties.index = offset / table.entry_size + 1;
    properties.kind = entry.kind;
    // Version in the high byte, revision in the low one: 0x02 and 0x51 give 0x0251. read_handle()
    // builds the same form.
    properties.version = static_cast<uint16_t>(entry.version << 8 | entry.revision);
    if (MEM_gettyp(entry.address, &properties.memory_type) != 0)
        properties.memory_type = unknown_memory_type;
    conv_kqstr2asc(entry.name, properties.name);
}

void read_handle(const HxFunct& functions, uint32_t handle, nc_mod_props& properties)
{
    properties.address = functions.moGetModulePtr(handle);
    properties.handle = handle;
    properties.index = functions.moHandleToDataObjId(handle);
    properties.kind = functions.moGetType(handle);
    properties.memory_type = functions.moGetMemType(handle);
    properties.version =
        static_cast<uint16_t>(functions.moGetVersion(handle) << 8 | functions.moGetRevision(handle));
    copy_name(properties, functions.moGetNameRef(handle));
}

bool matches(uint8_t found_type, uint8_t found_owner, uint8_t nc_type, uint8_t owner)
{
    return found_type == nc_type && (owner == 0 || found_owner == owner);
}

bool next_in_table(const HxFunct& functions, uint8_t nc_type, uint8_t owner, module_position& position,
                   nc_mod_props& properties)
{
    const module_table table = read_module_table(functions);
    while (position.index < table.count) {
        // The index moves on before the entry is tested, so a rejected entry is not met again and
        // the next call goes on behind the one found.
        const uint8_t* const address = table.start + table.entry_size * position.index++;
        const auto& entry = *reinterpret_cast<const module_table_entry*>(address);
        const nc_module_info* const info =
            entry.kind == data_module_kind ? read_module_info(entry.address) : nullptr;
        if (info == nullptr || !matches(info->type, info->software_id, nc_type, owner))
            continue;
        read_table_entry(functions, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(address)), properties);
        return true;
    }
    return false;
}

/// Type and owner of a data module, while it is attached.
bool module_matches(const HxFunct& functions, uint32_t handle, uint8_t nc_type, uint8_t owner)
{
    // Each attach is paired with a detach whether or not the read succeeds, so the two bytes are
    // copied out and compared afterwards.
    functions.moAttach(handle);
    uint8_t found[2] = {};
    const int32_t count = static_cast<int32_t>(sizeof found);
    const bool readable = functions.moReadS(handle, found, functions.moOffset(handle, 0, info_offset, 0),
                                            sizeof found) == count;
    functions.moDetach(handle);
    return readable && matches(found[0], found[1], nc_type, owner);
}

bool next_handle(const HxFunct& functions, uint8_t nc_type, uint8_t owner, module_position& position,
                 nc_mod_props& properties)
{
    for (;;) {
        // 0 means both "from the first" and "no more". After the end has been reported, another
        // call with the same position starts over, so the caller has to stop at the first failure.
        position.handle =
            position.handle == 0 ? functions.moGetFirst() : functions.moGetNext(position.handle);
        if (position.handle == 0)
            return false;
        // Kind and address are tested first, so that only data modules with an address are
        // attached.
        if (functions.moGetType(position.handle) != data_module_kind ||
            functions.moGetModulePtr(position.handle) == nullptr ||
            !module_matches(functions, position.handle, nc_type, owner))
            continue;
        read_handle(functions, position.handle, properties);
        return true;
    }
}

} // namespace

void get_ncmod_properties_by_handle(const HxFunct& functions, uint32_t handle, nc_mod_props& properties)
{
    // Cleared first, so that `address` stays null when a table entry is refused; callers tell by
    // it whether there is a module.
    properties = {};
    if (functions.old_module_set)
        read_table_entry(functions, handle, properties);
    else
        read_handle(functions, handle, properties);
}

uint32_t size_in_module_table(const nc_mod_props& properties)
{
    // Works only because the old set uses the entry's address as the handle; a handle of the new
    // set must not get here.
    return reinterpret_cast<const module_table_entry*>(properties.handle)->size;
}

Status get_ncmod_properties_by_name(const HxFunct& functions, const char* name, nc_mod_props& properties)
{
    properties = {};
    uint32_t handle = 0;
    Status status = 0;
    // The old search gives no status of its own, so `status` stays 0 even when it returns null.
    // That is why callers must look at `address`.
    if (functions.old_module_set)
        handle = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(functions.MO_modul_search(name)));
    else
        status = functions.moFindByName(name, 1, 0, &handle);
    if (status == 0 && handle != 0)
        get_ncmod_properties_by_handle(functions, handle, properties);
    return status;
}

Failed search_nc_mod(const HxFunct& functions, const char* name, uint8_t nc_type, nc_err_rec& error,
                     uint8_t section, void*& section_address, uint32_t& section_length,
                     nc_mod_props& properties)
{
    // Fills the error record and returns true, so that each check below can leave in one
    // statement.
    const auto refuse = [&](uint16_t code, uint32_t info = 0) {
        error.number = code;
        error.info = info;
        return true;
    };

    // The status is not needed here: a failed look-up leaves `address` null, which the next test
    // reports as missing.
    get_ncmod_properties_by_name(functions, name, properties);
    if (properties.address == nullptr)
        return refuse(module_error::missing);
    if (properties.kind != data_module_kind)
        return refuse(module_error::no_data_module);

    void* type = nullptr;
    if (const Status status = MO_read(properties.address, 0, info_offset, &type))
        return refuse(module_error::type_unreadable, status);
    const uint8_t found_type = *static_cast<const uint8_t*>(type);
    // Both types fit in the info: expected 2 and found 3 give 2 x 256 + 3 = 515.
    if (found_type != nc_type)
        return refuse(module_error::wrong_type, nc_type << 8 | found_type);

    if (const Status status = MO_read(properties.address, section, 0, &section_address))
        return refuse(module_error::section_unreadable, status);
    // A length that cannot be read counts as empty, so on success the caller has at least one
    // byte.
    if (MO_section_lng(properties.address, section, &section_length) != 0 || section_length == 0)
        return refuse(module_error::section_empty, section);
    return false;
}

Failed search_next_nc_mod(const HxFunct& functions, uint8_t nc_type, uint8_t owner, module_position& position,
                          nc_mod_props& properties)
{
    properties = {};
    const bool found = functions.old_module_set
                           ? next_in_table(functions, nc_type, owner, position, properties)
                           : next_handle(functions, nc_type, owner, position, properties);
    // The helpers answer true for "found", whereas Failed means the opposite.
    return !found;
}

const nc_module_info* read_module_info(const void* module)
{
    void* info = nullptr;
    return MO_read(module, 0, info_offset, &info) == 0 ? static_cast<const nc_module_info*>(info) : nullptr;
}

bool read_section(const void* module, uint8_t section, const uint8_t*& data, uint32_t& length)
{
    void* address = nullptr;
    // `data` is set only when both calls succeed; on failure the caller's pointer keeps its old
    // value.
    if (MO_read(module, section, 0, &address) != 0 || MO_section_lng(module, section, &length) != 0)
        return false;
    data = static_cast<const uint8_t*>(address);
    return true;
}

} // namespace nc_manager
