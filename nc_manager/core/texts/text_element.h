/// One language of the manager's texts: indexes of numbers and the pools with their texts. English is built in, other
/// languages come from modules.
#pragma once

#include <cstdint>

namespace nc_manager
{

struct global_block;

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

inline constexpr const char* built_in_texts = "$$HvcEtxEn";

/// Appends the built-in English texts to the chain, once. Without memory for it, errors are told as numbers.
void add_built_in_texts(global_block& manager);

/// Returns the element of that name, or 0. An empty name is that of the built-in texts.
const etx_ele* ptr_etx_ele(const global_block& manager, const char (&name)[12]);

/// Returns the text of an error number, or 0 when it has none.
const char* error_text(const global_block& manager, const etx_ele& element, uint16_t error_number);
const char* error_info_text(const global_block& manager, const etx_ele& element, uint16_t error_number);
const char* parameter_name(const global_block& manager, const etx_ele& element, uint16_t par_id);

struct mc_fb_info_rec
{
    uint32_t id;
    char name[40];
};
static_assert(sizeof(mc_fb_info_rec) == 44);

/// Returns the name of a function block by its id; 0 = unknown.
const mc_fb_info_rec* ptr_mc_fb_info_rec(uint32_t id);

} // namespace nc_manager
