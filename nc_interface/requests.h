#pragma once

// Requests that a caller describes in its own memory or in the axis structure before an NC action.

#include "drive_frames.h"
#include "error_records.h"

#include <cstdint>

struct DRX40AXIS_typ;

/// The values of McObjParArray.mode and ParDataObjRequest.format: the form of the entries.
namespace par_list_mode
{
inline constexpr uint16_t address = 0;          ///< par_entry_address
inline constexpr uint16_t text9 = 1;            ///< par_entry_text9
inline constexpr uint16_t value = 2;            ///< par_entry_value
inline constexpr uint16_t text13 = 3;           ///< par_entry_text13
inline constexpr uint16_t library = 254;        ///< par_entry_shadow; shadows are left alone
inline constexpr uint16_t library_shadow = 255; ///< par_entry_shadow
} // namespace par_list_mode

/// The bits of McObjParArray.flagWord.
namespace par_list_flag
{
inline constexpr uint16_t movement = 0x4000;    ///< the list starts a movement
inline constexpr uint16_t tail_count = 0x8000;  ///< tailCount is valid
inline constexpr uint16_t single_read = 0x2000; ///< one such read at a time in a drive channel
} // namespace par_list_flag

/// The values of nc_service_req.answer that are no parameter numbers.
namespace service_answer
{
inline constexpr uint16_t pending = 0;
inline constexpr uint16_t error = 0xFFFF;
inline constexpr uint16_t never_used = 0xFFFE;
} // namespace service_answer

/// Request for one parameter of a drive; its data address also serves all larger requests.
struct nc_service_req
{
    /// Value of the parameter (ncSERVICE), or the request record that goes with the subject. One writer at
    /// a time.
    void* data_address;
    /// Value as text (no NUL when all 32 are used), module name for save and load, or interface name.
    char text[32];
    uint16_t par_id; ///< parameter to read or write
    uint16_t reserved_38;
    /// 0 pending, the parameter number when done, 0xFFFF error; type code after ncINFO. Starts as 0xFFFE.
    uint16_t answer;
    uint16_t info_length; ///< after ncINFO: bytes of the value
};
static_assert(sizeof(nc_service_req) == 44);

/// Transfer of a whole data block of a drive to or from a data module, a file or memory.
struct nc_data_block
{
    uint8_t done;  ///< 1 after success
    uint8_t error; ///< 1 after a failure
    uint8_t reserved_2[2];
    uint32_t result_length; ///< bytes, or number of parameters of a table
    uint32_t module_ident;  ///< 0 for files and memory
    void* module_data;      ///< data of the module written
    char device[32];        ///< file device
    char name[32];          ///< module or file
    uint16_t target_kind;   ///< 0 data module, 1 file
    uint16_t block_par_id;  ///< parameter that is the block
    uint16_t index1_par_id; ///< first parameter that selects the block, 0 = none
    uint16_t index1_value;  ///< its value
    uint16_t index2_par_id; ///< second parameter that selects the block, 0 = none
    uint16_t index2_value;  ///< its value
    uint32_t buffer_length; ///< ncREAD: bytes of the buffer
    void* buffer;           ///< ncREAD: where the block goes
};
static_assert(sizeof(nc_data_block) == 100);

/// Head of a parameter list; a user's `ParList` has the same layout.
struct McObjParArray
{
    uint32_t processed; ///< not 0 only when the list has ended; written last, but before `error`
    uint8_t done;       ///< every entry accepted
    uint8_t reserved_5;
    uint8_t error;   ///< only on failure
    uint8_t refused; ///< movement list not started, or stopped before its start
    uint8_t reserved_8[4];
    uint32_t length; ///< bytes of the entries
    void* entries;   ///< first entry; its form depends on the mode
    uint8_t reserved_20[12];
    /// Entries held back until all others were accepted; counts with par_list_flag::tail_count.
    uint16_t tailCount;
    uint16_t flagWord; ///< see par_list_flag
    uint16_t mode;     ///< form of the entries, see par_list_mode
    uint16_t reserved_38;
};
static_assert(sizeof(McObjParArray) == 40);

/// Entry of a parameter list, par_list_mode::address.
struct par_entry_address
{
    uint16_t par_id; ///< parameter to write or read
    uint16_t reserved_2;
    void* value; ///< where the value is; 0 is refused
};
static_assert(sizeof(par_entry_address) == 8);

/// Entry of a parameter list, par_list_mode::text9.
struct par_entry_text9
{
    uint16_t par_id; ///< parameter to write or read
    char text[10];   ///< 9 characters and NUL
};
static_assert(sizeof(par_entry_text9) == 12);

/// Entry of a parameter list, par_list_mode::value.
struct par_entry_value
{
    uint16_t par_id; ///< parameter to write or read
    uint16_t reserved_2;
    uint8_t value[8]; ///< in the parameter's type
};
static_assert(sizeof(par_entry_value) == 12);

/// Entry of a parameter list, par_list_mode::text13.
struct par_entry_text13
{
    uint16_t par_id; ///< parameter to write or read
    char text[14];   ///< 13 characters and NUL
};
static_assert(sizeof(par_entry_text13) == 16);

/// Entry of the library's parameter lists, par_list_mode::library and library_shadow.
struct par_entry_shadow
{
    uint16_t par_id; ///< parameter to write
    uint16_t reserved_2;
    uint8_t value[8]; ///< in the parameter's type, rest zero
    void* shadow;     ///< library_shadow: gets the value when the drive took it; 0 = none
    uint8_t width;    ///< bytes copied to the shadow
    uint8_t reserved_17[3];
};
static_assert(sizeof(par_entry_shadow) == 20);

/// Returns the bytes of a list's entries, 0 for an unknown form.
constexpr uint8_t list_entry_size(uint16_t mode)
{
    switch (mode) {
    case par_list_mode::address: return sizeof(par_entry_address);
    case par_list_mode::text9: return sizeof(par_entry_text9);
    case par_list_mode::value: return sizeof(par_entry_value);
    case par_list_mode::text13: return sizeof(par_entry_text13);
    case par_list_mode::library:
    case par_list_mode::library_shadow: return sizeof(par_entry_shadow);
    default: return 0;
    }
}

/// Download of a parameter sequence, a parameter table or cam data.
struct ParDataObjRequest
{
    uint32_t result;   ///< bytes sent (sequence: 6 for each entry), or parameters of a table
    uint8_t init_done; ///< the sequence is initialised
    uint8_t done;      ///< the download succeeded
    uint8_t error;     ///< 1 after a failure
    uint8_t reserved_7;
    uint32_t module_ident; ///< created by a table upload
    uint32_t length;       ///< bytes of the data
    void* data;            ///< 0 when a name is given
    char name[12];         ///< data module, or empty
    uint16_t index;        ///< sequence 1 to 10, or cam profile; 0 is refused
    uint16_t flags;        ///< bit 0 no index; the library writes 0
    uint16_t format;       ///< form of the sequence entries, par_list_mode::address to text13
    uint16_t reserved_38;
};
static_assert(sizeof(ParDataObjRequest) == 40);

/// A request to send a parameter of one drive to another through the network (ncNET_COUPLING).
struct NetCouplingRequest
{
    uint8_t done;               ///< 1 after success
    uint8_t error;              ///< 1 after a failure
    uint16_t result_par_id;     ///< parameter that holds the received value: 542, 543, 548, 902 or 903
    DRX40AXIS_typ* master_axis; ///< axis structure of the sender
    uint16_t par_id;            ///< parameter to send
    uint8_t send_channel;       ///< 1 to 3
    uint8_t receive_channel;    ///< 1 to 5
    uint8_t interpolation_mode; ///< 255 = leave
    uint8_t reserved_13[3];
};
static_assert(sizeof(NetCouplingRequest) == 16);

/// A request to receive a value that the controller sends to all drives. It stands in the same memory as
/// `NetCouplingRequest`.
struct nc_broadcast_req
{
    uint8_t done;  ///< 1 after success
    uint8_t error; ///< 1 after a failure
    uint8_t reserved_2;
    uint8_t node;        ///< sender node of the data point
    void* data;          ///< slot of 8 bytes {i32, f32} in the frame; kept when already set
    uint16_t bit_offset; ///< place of the slot in the frame (P922)
    uint16_t data_bits;  ///< 64
    uint8_t task_class;  ///< the task class that writes the value
    uint8_t reserved_13;
    uint16_t data_type;    ///< 64, 65 or 66 (P923)
    uint32_t cycle_us;     ///< µs; goes to P1183 when there is a time source
    uint32_t* time_source; ///< copied behind the 8 bytes with each value; 0 = none
};
static_assert(sizeof(nc_broadcast_req) == 24);

/// A request to create a data module from memory.
struct nc_data_module_req
{
    uint32_t ident; ///< ident of the module that was created
    uint8_t done;   ///< 1 after success
    uint8_t error;  ///< 1 after a failure
    uint8_t reserved_6[2];
    nc_err_rec error_record; ///< why it failed
    char name[32];           ///< at most 10 characters are accepted
    uint16_t module_type;    ///< see data_module_type; low byte used
    uint16_t reserved_50;
    uint16_t software_id; ///< high byte; 0 = 128
    uint16_t version;     ///< version word of the module
    uint32_t length;      ///< bytes of the data
    const void* data;     ///< to be copied
};
static_assert(sizeof(nc_data_module_req) == 64);

/// Request for type and length of a parameter (subject ncPAR_INFO, action ncINFO), for callers without an axis.
struct mc_par_info_req
{
    uint16_t par_id;
    uint16_t reserved_2;
    uint16_t type;   ///< out: type code, 0xFFFF when the parameter is unknown
    uint16_t length; ///< out: bytes of the value
};
static_assert(sizeof(mc_par_info_req) == 8);

/// Request to call a function of the library in every cycle of a task class
/// (subject ncTASK_CLASS_SERVICE, task_class_action::install_cyclic_data).
struct mc_install_function_req
{
    uint16_t status;    ///< 0 done, 0xFFFF pending, 1 failed
    uint8_t task_class; ///< 1 to 8
    uint8_t reserved_3;
    void (*function)(uint8_t task_class, void* argument);
    void* argument; ///< is passed to the function
};
static_assert(sizeof(mc_install_function_req) == 12);
