/// Records with which `plAction` is asked, as the POWERLINK driver reads and fills them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nc_manager
{

/// Name → number: ident of an interface ("PL1") or node ("PL1/3"), bus number of an interface.
struct name_question
{
    const char* name;
    uint32_t answer;
};

struct interface_parameters
{
    uint32_t reserved_0;
    uint32_t cycle_us;
    uint32_t second_cycle_us;
    uint8_t reserved_12[7];
    uint8_t output_task_class; ///< 0 = none
    uint8_t reserved_20[4];
};
static_assert(sizeof(interface_parameters) == 24 && offsetof(interface_parameters, output_task_class) == 19);

/// `channel_question::direction`
namespace frame_direction
{
inline constexpr uint8_t input = 1;
inline constexpr uint8_t output = 2;
inline constexpr uint8_t output_read_back = 3;
} // namespace frame_direction

/// A named part of a device's frames.
struct channel_question
{
    const char* device;
    const char* channel;
    uint8_t reserved_8;
    uint8_t attribute;
    uint8_t reserved_10[2];
    uint16_t bit_offset;
    uint8_t reserved_14[2];
    uint16_t bit_length;
    uint8_t reserved_18[6];
    uint8_t direction;
    uint8_t frame_node;
    uint8_t reserved_26[10];
};
static_assert(sizeof(channel_question) == 36 && offsetof(channel_question, direction) == 24);

/// An object that a node has mapped into its frames.
struct mapping_question
{
    const char* node;
    uint16_t object;
    uint8_t subindex;
    uint8_t reserved_7[7];
    uint16_t bit_offset;
    uint16_t bit_length;
    uint8_t reserved_18[18];
};
static_assert(sizeof(mapping_question) == 36 && offsetof(mapping_question, bit_offset) == 14);

} // namespace nc_manager
