#pragma once
// What an axis keeps of parameters and requests, and the small types that records of all folders are made of: the
// value of a write request, a node of the cyclic function list, the source of a position.

#include <bit>
#include <cstdint>

#include "state/position.h"

namespace drive_emulation
{

struct pxc_axis;
struct function_block;

/// The decoded value of a write request. A record's member k stands in slot k, sign- or zero-extended.
struct parid_frame
{
    uint16_t par_id;
    uint16_t parameter_index; ///< of a function block's parameter
    uint32_t value[4];
    void* instance; ///< data of the function block that the parameter belongs to

    uint32_t u4(int slot = 0) const { return value[slot]; }
    int32_t i4(int slot = 0) const { return static_cast<int32_t>(value[slot]); }
    float r4(int slot = 0) const { return std::bit_cast<float>(value[slot]); }
};

/// What a row of the parameter table does. Called with a frame for a write; a row that is read through its
/// function is called with a null frame first. A refusal is reported only through write_error_resp().
using write_function = void (*)(pxc_axis& axis, const parid_frame* frame);

using cyclic_function = void (*)(pxc_axis& axis, void* argument);

/// A node is in the list exactly while its function is set.
struct cycfct_el
{
    cycfct_el* previous;
    cycfct_el* next;
    cyclic_function function;
    void* argument;
};

/// The list of an axis. Its order is: head, front functions, before_blocks, function blocks, behind_blocks, system functions.
struct cyclic_function_list
{
    cycfct_el head;
    cycfct_el before_blocks;
    cycfct_el behind_blocks;
    cycfct_el* tail;
};

/// A position that a function follows: the addresses of its units and its fraction, and an error flag of the
/// encoder behind it (0 = good). Sources without a fraction point at a constant zero.
struct position_source
{
    const int32_t* units;
    const float* fraction;
    const int32_t* encoder_error;

    axis_position value() const { return {*units, *fraction}; }
};

/// Zeros that unused sources point at.
inline constexpr int32_t zero_i4 = 0;
inline constexpr float zero_r4 = 0;
inline constexpr position_source no_position{&zero_i4, &zero_r4, &zero_i4};

struct pxc_error_fifo
{
    struct entry
    {
        uint16_t number; ///< bit 15 set = warning
        uint8_t info;
        uint32_t value;
    };

    uint32_t error_mask;     ///< bit of the status word while there are errors
    uint32_t warning_mask;   ///< the same for warnings
    uint32_t error_status;   ///< error_mask or 0
    uint32_t warning_status; ///< warning_mask or 0
    uint16_t write_index;
    uint16_t read_index;
    int16_t errors;
    int16_t warnings;
    bool overflow;
    uint32_t last_info;
    uint32_t last_number; ///< parameters 180 and 630
    uint32_t last_value;  ///< parameters 181 and 631
    entry entries[16];
};

/// Points the upload at its next piece when the current one is used up.
using upload_read_function = void (*)(pxc_axis& axis);

struct block_transfer
{
    uint16_t upload_par_id;     ///< 0 = no upload
    uint32_t upload_length;     ///< bytes still to send
    const uint8_t* upload_data; ///< next byte
    const uint8_t* upload_end;  ///< end of this piece
    upload_read_function upload_read;

    uint16_t download_par_id; ///< 0 = no download, also while one is being announced
    bool final_write;         ///< a function block takes its completed block
    uint32_t download_length; ///< bytes still to come; the owner may change it at the announcement
    uint8_t* download_buffer; ///< from the module's heap; the owner keeps it by clearing this pointer
    uint8_t* download_write;

    uint32_t segment_length; ///< of the channel that carries the current request
};

inline constexpr uint32_t function_block_types = 30;
inline constexpr uint32_t function_block_instances = 16;

struct function_block_table
{
    function_block* instance[function_block_types][function_block_instances];
};

struct parameter_sequence
{
    uint8_t* data; ///< from the module's heap, null = none
    uint32_t length;
};

struct sequence_runner
{
    pxc_error_fifo* errors;
    uint32_t done_bit; ///< of the status word
    uint32_t running;  ///< number of the sequence, 0 = idle
    uint32_t items;    ///< written so far
    const uint8_t* next;
    int32_t remaining; ///< bytes
    cycfct_el node;
};

struct parameter_sequences
{
    parameter_sequence stored[10];
    uint32_t index; ///< 1 to 10, for up- and download
    sequence_runner axis;
    sequence_runner virtual_axis;
};

} // namespace drive_emulation
