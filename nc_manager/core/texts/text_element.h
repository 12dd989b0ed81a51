/// One language of the manager's texts: indexes of numbers and the pools with their texts.
#pragma once

#include <cstdint>

namespace nc_manager
{

/// Where a text lies. The records of an index stand at the same position as the descriptors of their numbers.
struct text_index_record
{
    uint8_t number[2];
    uint8_t offset[3]; ///< in the pool
    uint8_t length; ///< of an error's text with its terminator, when the text of its information follows it
};
static_assert(sizeof(text_index_record) == 6);

struct etx_ele
{
    char name[12];
    etx_ele* next;
    uint16_t init_error; ///< not 0 = the module was refused
    uint16_t error_count;
    uint32_t init_info;
    const text_index_record* error_index;
    const char* error_texts;
    const text_index_record* parameter_index;
    const char* parameter_names;
    uint16_t parameter_count;
};
static_assert(sizeof(etx_ele) == 44);

} // namespace nc_manager
