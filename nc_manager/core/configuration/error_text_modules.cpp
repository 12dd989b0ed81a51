/*
 * Finds the error text modules and appends an element for each of them to the manager's chain,
 * with pointers to its texts and parameter names. A module has two tables, each an index section
 * followed by its pool of strings, and both must agree with the manager's own descriptors entry by
 * entry. The elements point into the module instead of copying it. The first check that fails
 * leaves its number in the element and ends the work on that module, while the search goes on with
 * the next one.
 */
#include "core/configuration/error_text_modules.h"

#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "core/texts/text_element.h"
#include "data_module.h"
#include "error_numbers.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint16_t last_key = 65535;

// Puts the lowest byte first, so 0x34 0x12 gives 0x1234. Reading byte by byte needs no alignment;
// `count` may be 4 at most.
uint32_t little(const uint8_t* bytes, unsigned count)
{
    uint32_t value = 0;
    for (unsigned i = 0; i < count; ++i)
        value |= static_cast<uint32_t>(bytes[i]) << 8 * i;
    return value;
}

/// Start of an index: number of records, length of the pool that they point into.
struct index_head
{
    uint8_t count[2];
    uint8_t pool_length[4];
};
// The head takes the place of one record, and the length check in open_table counts it as such.
static_assert(sizeof(index_head) == sizeof(text_index_record));

struct text_section
{
    const uint8_t* data;
    uint32_t length;
};

/// An index with its pool, and the descriptors that it must follow number by number.
struct text_table
{
    uint8_t section; ///< of the index; the pool is in the next one
    uint16_t numbers_differ;
    uint16_t last_number_wrong;
};
constexpr text_table error_table = {1, error::error_text_numbers_differ, error::error_text_last_number_wrong};
constexpr text_table parameter_table = {3, error::error_text_parameters_differ,
                                        error::error_text_last_parameter_wrong};

// Returns false so that a check can end with its result; the element keeps the reason.
bool refuse(etx_ele& element, uint16_t number, uint32_t info = 0)
{
    element.init_error = number;
    element.init_info = info;
    return false;
}

// Sections are numbered from 1, so entry 0 of the array stays unused. Info names the section that
// failed.
bool open_sections(const nc_mod_props& module, text_section (&sections)[5], etx_ele& element)
{
    for (uint8_t i = 1; i < std::size(sections); ++i) {
        if (!read_section(module.address, i, sections[i].data, sections[i].length))
            return refuse(element, error::error_text_data_unreadable, i);
        if (sections[i].length == 0)
            return refuse(element, error::error_text_data_empty, i);
    }
    return true;
}

/// Numbers of a descriptor table: a count, then records of four bytes that begin with the number.
bool same_numbers(const text_index_record* index, uint16_t count, const module_section& descriptors,
                  const text_table& table, etx_ele& element)
{
    const auto* const keys = static_cast<const uint8_t*>(descriptors.address);
    const uint16_t known = static_cast<uint16_t>(little(keys, 2));
    for (uint16_t i = 0; i < count; ++i) {
        const uint32_t number = little(index[i].number, 2);
        // Record i of the descriptors begins at byte 2 + 4 * i, so number 3 is read at byte 14. A
        // wrong number in the last record gets an error of its own.
        if (i >= known || number != little(keys + 2 + 4 * i, 2))
            return refuse(element, i + 1 == count ? table.last_number_wrong : table.numbers_differ, number);
    }
    // The index must close with 65535. As that number was also compared above, the descriptors
    // have it at the same position, which rules out an index that stops early.
    return count != 0 && little(index[count - 1].number, 2) == last_key
               ? true
               : refuse(element, table.last_number_wrong);
}

/// Every text begins inside the pool, and the last one ends there.
bool texts_lie_in_pool(const text_index_record* index, uint16_t count, const uint8_t* pool, uint32_t length)
{
    for (uint16_t i = 0; i < count; ++i) {
        // The byte after the text must still belong to the pool: with a pool of 10 bytes, offset 6
        // and length 3 pass, length 4 is refused.
        if (little(index[i].offset, 3) + index[i].length >= length)
            return false;
    }
    // The closing zero stops the reading of a string at the end of the pool at the latest.
    return length != 0 && pool[length - 1] == '\0';
}

// Fills the element step by step, so a refused one may already hold an index, a count or a pool.
// Its `init_error` has to be looked at before they are used.
bool open_table(const text_section (&sections)[5], const text_table& table, const module_section& descriptors,
                const text_index_record*& index, uint16_t& count, const char*& pool, etx_ele& element)
{
    const text_section& index_section = sections[table.section];
    const text_section& pool_section = sections[table.section + 1];
    const auto& head = *reinterpret_cast<const index_head*>(index_section.data);
    // The first comparison must come first, since the second one reads the head. With 10 records
    // of 6 bytes the section needs 66 bytes.
    if (index_section.length < sizeof head ||
        index_section.length < sizeof(text_index_record) * (little(head.count, 2) + 1))
        return refuse(element, error::error_text_data_too_short, table.section);
    const uint32_t pool_length = little(head.pool_length, 4);
    count = static_cast<uint16_t>(little(head.count, 2));
    index = reinterpret_cast<const text_index_record*>(index_section.data + sizeof head);
    if (pool_section.length < pool_length || !texts_lie_in_pool(index, count, pool_section.data, pool_length))
        return refuse(element, error::error_text_data_too_short, table.section + 1u);
    pool = reinterpret_cast<const char*>(pool_section.data);
    return same_numbers(index, count, descriptors, table, element);
}

void open_module(const global_block& manager, const nc_mod_props& module, etx_ele& element)
{
    // The version must be exactly the manager's, because the numbers are compared position by
    // position.
    if (module.version != manager.manager_version) {
        refuse(element, error::error_text_version_differs);
        return;
    }
    text_section sections[5] = {};
    if (open_sections(module, sections, element) &&
        open_table(sections, error_table, manager.error_descriptors, element.error_index, element.error_count,
                   element.error_texts, element))
        open_table(sections, parameter_table, manager.parameter_descriptors, element.parameter_index,
                   element.parameter_count, element.parameter_names, element);
}

} // namespace

Failed read_nc_etx(global_block& manager)
{
    // Points to the link that is to be filled next, so an empty chain needs no case of its own.
    etx_ele** end = &manager.text_elements;
    while (*end != nullptr)
        end = &(*end)->next;

    module_position position;
    nc_mod_props module;
    while (!search_next_nc_mod(manager.functions, data_module_type::error_texts, software_id::nc, position,
                               module)) {
        void* memory = nullptr;
        // Elements that were chained before a failure stay in the chain. The memory comes cleared,
        // which gives the new element an empty `next` and no error.
        if (const uint16_t status = nc_mem_alloc_and_clear(sizeof(etx_ele), &memory)) {
            manager.init_error = {.number = error::error_text_memory_failed, .info = status};
            return true;
        }
        *end = static_cast<etx_ele*>(memory);
        std::memcpy((*end)->name, module.name, sizeof module.name);
        open_module(manager, module, **end);
        end = &(*end)->next;
    }
    return false;
}

} // namespace nc_manager
