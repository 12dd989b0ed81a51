/*
 * Finds the texts for error numbers and parameter ids, and the names of function blocks. A number
 * leads to its descriptor, the descriptor's position in its table selects an index record, and
 * that record's offset points into a pool of texts. Text tables form a linked list, to which
 * add_built_in_texts appends the built-in one; ptr_etx_ele picks a table by name, and the lookup
 * functions then work on it.
 */
#include "core/texts/text_element.h"

#include "core/channels/parameter_types.h"
#include "core/runtime/platform_functions.h"
#include "core/state/manager_records.h"
#include "manager_tables.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

/// A built-in index begins with the number of its records and the length of its pool.
constexpr size_t index_head_size = 6;

const text_index_record* records_of(const uint8_t* index)
{
    return reinterpret_cast<const text_index_record*>(index + index_head_size);
}

// The count is stored low byte first: 0x2C, 0x01 gives 300.
uint16_t count_of(const uint8_t* index) { return static_cast<uint16_t>(index[0] | index[1] << 8); }

/// A descriptor's place in its table is that of its text in the index; the tables are longer than the indexes.
const text_index_record* record_of(const par_descriptor* descriptor, const module_section& descriptors,
                                   const text_index_record* index, uint16_t count)
{
    constexpr size_t table_head_size = 2;
    // An empty index must stop here, because `count - 1` is used as a limit below.
    if (descriptor == nullptr || count == 0)
        return nullptr;
    const auto* const first = static_cast<const uint8_t*>(descriptors.address) + table_head_size;
    // The descriptor must lie in the table passed with it, or the distance means nothing.
    // Positions past the index share its last record: with 100 records, position 250 gives record
    // 99.
    const size_t position = (reinterpret_cast<const uint8_t*>(descriptor) - first) / sizeof(par_descriptor);
    return &index[std::min<size_t>(position, count - 1)];
}

const text_index_record* error_record_of(const global_block& manager, const etx_ele& element,
                                         uint16_t error_number)
{
    return record_of(ptr_errinf_desc(manager, error_number), manager.error_descriptors, element.error_index,
                     element.error_count);
}

uint32_t offset_of(const text_index_record& record)
{
    // Three bytes, lowest first: 0x10, 0x02, 0x01 gives 66064.
    return record.offset[0] | record.offset[1] << 8 | record.offset[2] << 16;
}

} // namespace

void add_built_in_texts(global_block& manager)
{
    // `end` points at the link rather than the element, so an empty list needs no special case. A
    // second call finds the name and adds nothing. If memory runs out, the list stays as it was.
    etx_ele** end = &manager.text_elements;
    for (; *end != nullptr; end = &(*end)->next) {
        if (std::strcmp((*end)->name, built_in_texts) == 0)
            return;
    }
    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(sizeof(etx_ele), &memory) != 0)
        return;
    auto& element = *static_cast<etx_ele*>(memory);
    std::strcpy(element.name, built_in_texts);
    element.error_index = records_of(etx_001_01);
    element.error_count = count_of(etx_001_01);
    element.error_texts = reinterpret_cast<const char*>(etx_001_02);
    element.parameter_index = records_of(etx_001_03);
    element.parameter_count = count_of(etx_001_03);
    element.parameter_names = reinterpret_cast<const char*>(etx_001_04);
    *end = &element;
}

const etx_ele* ptr_etx_ele(const global_block& manager, const char (&name)[12])
{
    const char* const wanted = name[0] == '\0' ? built_in_texts : name;
    for (const etx_ele* element = manager.text_elements; element != nullptr; element = element->next) {
        // The comparison is bounded because a name may fill all 12 characters without a
        // terminator.
        if (std::strncmp(element->name, wanted, sizeof element->name) == 0)
            return element;
    }
    return nullptr;
}

const char* error_text(const global_block& manager, const etx_ele& element, uint16_t error_number)
{
    const text_index_record* const record = error_record_of(manager, element, error_number);
    return record ? element.error_texts + offset_of(*record) : nullptr;
}

const char* error_info_text(const global_block& manager, const etx_ele& element, uint16_t error_number)
{
    const text_index_record* const record = error_record_of(manager, element, error_number);
    // The information text lies `length` bytes behind the start of the error text; with offset 500
    // and length 20 it begins at 520. Length 0 means there is none.
    return record && record->length != 0 ? element.error_texts + offset_of(*record) + record->length
                                         : nullptr;
}

const char* parameter_name(const global_block& manager, const etx_ele& element, uint16_t par_id)
{
    const text_index_record* const record =
        record_of(ptr_par_desc(manager, par_id), manager.parameter_descriptors, element.parameter_index,
                  element.parameter_count);
    return record ? element.parameter_names + offset_of(*record) : nullptr;
}

const mc_fb_info_rec* ptr_mc_fb_info_rec(uint32_t id)
{
    // The data begins with a 32-bit record count. The records must be sorted by ascending id, or
    // the binary search misses them.
    const auto* const first = reinterpret_cast<const mc_fb_info_rec*>(MC_FB_INFO_BIN_DAT + sizeof(uint32_t));
    const mc_fb_info_rec* const end = first + *reinterpret_cast<const uint32_t*>(MC_FB_INFO_BIN_DAT);
    const mc_fb_info_rec* const found = std::lower_bound(
        first, end, id, [](const mc_fb_info_rec& record, uint32_t wanted) { return record.id < wanted; });
    // The search returns `end` if all ids are smaller, so that is tested before the record is
    // read. An empty name counts as not found.
    return found != end && found->id == id && found->name[0] != '\0' ? found : nullptr;
}

} // namespace nc_manager
