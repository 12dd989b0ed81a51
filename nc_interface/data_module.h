#pragma once

// Data modules of the motion side in the controller's module memory.

#include <cstdint>

/// Numbers in module headers stand with the high byte first, at any address.
struct big_u16
{
    uint8_t byte[2];

    constexpr big_u16() = default;
    constexpr big_u16(uint16_t value) : byte{uint8_t(value >> 8), uint8_t(value)} {}
    constexpr operator uint16_t() const { return uint16_t(byte[0] << 8 | byte[1]); }
};
static_assert(sizeof(big_u16) == 2 && alignof(big_u16) == 1);

struct big_u32
{
    uint8_t byte[4];

    constexpr big_u32() = default;
    constexpr big_u32(uint32_t value)
        : byte{uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8), uint8_t(value)}
    {}
    constexpr operator uint32_t() const
    {
        return uint32_t(byte[0]) << 24 | uint32_t(byte[1]) << 16 | uint32_t(byte[2]) << 8 | byte[3];
    }
};
static_assert(sizeof(big_u32) == 4 && alignof(big_u32) == 1);

/// The values of nc_module_info.type: what a data module holds.
namespace data_module_type
{
inline constexpr uint8_t configuration = 11;
inline constexpr uint8_t init_parameters = 12;
inline constexpr uint8_t error_texts = 13;
inline constexpr uint8_t startup_data_block = 15; ///< sent to a drive when its operating system has started
inline constexpr uint8_t parameter_table = 16;
inline constexpr uint8_t data_in_section_1 = 20; ///< section 1 holds the data, section 2 is empty
inline constexpr uint8_t cam_data = 27;
inline constexpr uint8_t deployment = 28;
inline constexpr uint8_t network_trace = 30;
inline constexpr uint8_t multi_axis_trace = 31;
inline constexpr uint8_t multi_axis_trace_config = 32;
inline constexpr uint8_t data_block = 33; ///< any other uploaded data block
} // namespace data_module_type

/// The values of nc_module_info.software_id: which software a data module belongs to.
namespace software_id
{
inline constexpr uint8_t nc = 128;
inline constexpr uint8_t cnc = 144;
} // namespace software_id

/// What the manager knows about a data module: byte 28 of its section 0.
struct nc_module_info
{
    uint8_t type;        ///< see data_module_type
    uint8_t software_id; ///< see software_id
    big_u16 par_id;      ///< data block: parameter that it belongs to
    uint8_t node;        ///< data block for a start-up: node number of the drive
    uint8_t format;      ///< 2
    big_u16 index1;      ///< uploaded data block: value of its first index parameter
    big_u16 version;     ///< 0x1000, or the manager's for a network trace
    big_u16 index2;      ///< uploaded data block: value of its second index parameter
};
static_assert(sizeof(nc_module_info) == 12);

/// Start of every data module; the data follow.
struct nc_module_header
{
    uint8_t mark[2]; ///< 0x2B, 0x97
    uint8_t kind;    ///< 'F' = data module
    uint8_t format;  ///< 2
    uint8_t name[8]; ///< in the packed form of the platform, at most 10 characters
    uint8_t reserved_12;
    uint8_t section_count; ///< 3
    big_u32 total_size;    ///< bytes, with the checksums behind the data
    uint8_t reserved_18[8];
    uint8_t attribute; ///< 0x40
    uint8_t reserved_27[5];
    big_u32 section_start[4]; ///< where the sections 0 to 2 begin, and where the data end
    uint8_t version;          ///< high byte of the version word
    uint8_t created[5];       ///< packed date
    uint8_t revision;         ///< low byte of the version word
    uint8_t changed[5];       ///< packed date
    uint8_t reserved_60[16];
    nc_module_info info; ///< what the manager knows the module by
};
static_assert(sizeof(nc_module_header) == 88);
