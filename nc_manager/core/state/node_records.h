/// Parts of a drive node's state that belong to its start-up and identification: what the drive has told about itself,
/// where its values lie in the frames, and the lists of parameters that a start sends.
#pragma once

#include "core/xml/parameter_table_reader.h"
#include "error_records.h"

#include <cstddef>
#include <cstdint>

struct nc_object;

namespace nc_manager
{

struct nc_xml_scan;

/// Start-up settings of the manager (the default of all nodes) and of a node.
struct network_settings
{
    uint8_t startup_excluded;      ///< basis start-up off: the node is left out of the common start-up
    uint8_t automatic_startup_off; ///< a drive that returns waits for a request
    uint16_t source; ///< 0 default, 64 manager, 128 axis; with bit 0 basis start-up on, bit 1 automatic on
};
static_assert(sizeof(network_settings) == 4);

/// Entry codes of a node in the network trace.
struct trace_codes
{
    uint32_t cyclic_write_request;
    uint32_t cyclic_write_response;
    uint32_t cyclic_read_request;
    uint32_t cyclic_read_response;
    uint32_t acyclic_write_request;
    uint32_t acyclic_write_response;
    uint32_t acyclic_read_request;
    uint32_t acyclic_read_response;
    uint32_t status;
    uint32_t information;
    uint32_t error;
    uint32_t reserved;
    uint32_t broadcast_request; ///< this and the next belong to the node's interface
    uint32_t interface_information;
    uint32_t global_information;
};

/// A system module (boot loader or operating system) as the drive describes it.
struct system_module_data
{
    enum read_state : uint8_t
    {
        unread,
        not_present,
        read
    };

    uint32_t length;
    uint16_t version;
    uint8_t date[5];
    uint8_t reserved_11;
    uint8_t drive_type;
    uint8_t reserved_13[2];
    uint8_t hw_revision;
    uint8_t reserved_16[4];
    nc_err_rec error;
    read_state state;
};
static_assert(offsetof(system_module_data, hw_revision) == 15 && offsetof(system_module_data, error) == 20);
static_assert(sizeof(system_module_data) == 32);

/// The image of one kind that a drive was last told to burn.
struct burnt_module
{
    system_module_data image; ///< with the error in which that ended
    uint8_t burns;            ///< of this image since the drive was away
};

/// One transfer of a boot parameter list.
struct boot_parameter
{
    uint16_t par_id;
    uint8_t value[6];
    void* data; ///< 0 = `value`
    uint8_t expected[6];
    uint8_t compare;
    uint8_t type; ///< 0 read, 1 write
    uint8_t length;
    uint8_t trace_value;
    uint8_t channel;
    uint8_t trace_on_error;
};
static_assert(sizeof(boot_parameter) == 24);

/// Parameters that the start-up sends over the cyclic slots.
struct boot_parameter_list
{
    static constexpr uint16_t capacity = 20;

    uint16_t count;
    uint16_t current;
    uint8_t state;
    uint8_t caller_step;
    uint8_t reserved[2];
    boot_parameter entry[capacity];
};
static_assert(sizeof(boot_parameter_list) == 488);

/// A range of bytes in a frame.
struct frame_part
{
    uint16_t offset;
    uint16_t length;
};

/// Where the parts of a channel's images lie in the node's frames.
struct nc_pdo_map_par
{
    frame_part request;
    frame_part user_data_out;
    uint16_t output_total;
    uint16_t reserved;
    frame_part response;
    frame_part status;
    frame_part monitor;
    frame_part user_data_in;
    frame_part drive_to_drive[3];
    uint16_t input_total;
};

/// One direction of a channel's safety data.
struct safety_frame
{
    uint8_t created;
    uint8_t mode;
    uint16_t status;
    uint8_t data[12];
    uint16_t data_length;
    uint16_t data_offset;
    uint16_t frame_length;
    uint16_t frame_offset;
    uint8_t frame_node;
    uint8_t direction;
    char letter;
    uint32_t handle;
};

/// Where all data of a channel lie in the node's frames, the safety data included.
struct channel_mapping
{
    uint8_t variable_layout;
    nc_pdo_map_par part;
    char safety_device[52];
    safety_frame safety_out;
    safety_frame safety_in;
};

/// What is read of the drive's identity, component by component, for the hardware information.
struct hardware_reader
{
    // The way through the components.
    uint8_t list_step;
    uint8_t component; ///< 0 drive, 1 plug-in card, 2 motor
    uint8_t slot;      ///< slot of the plug-in card
    uint8_t motor;
    uint8_t slot_count;
    uint8_t power_stages;

    // The component under way.
    uint32_t product_type;
    uint32_t product_code;
    uint32_t serial_number;
    uint32_t eprom_status;
    uint16_t hw_revision;
    char revision[4];
    char order_number[36];
    char serial_text[20];
    char motor_data[48]; ///< 16 characters serial number, 32 order number
};

/// The drive's place in the controller's hardware tree: looked up once, as long as the manager runs.
struct hardware_tree_place
{
    enum lookup : uint8_t
    {
        not_done,
        found,
        missing
    };

    lookup state;
    uint32_t ident;
};

/// Initial parameters of a channel on their way to the drive.
struct initial_parameters
{
    uint8_t state;
    uint8_t source;
    uint8_t source_step;

    // The request under way, or the answer to a read.
    uint8_t read;
    uint16_t par_id;
    uint8_t length;
    uint8_t data[8];
    const char* long_text; ///< rest of a value that is longer than a request
    uint32_t long_length;  ///< bytes that the drive expects of it

    const uint8_t* configured; ///< next parameter of the configuration, 0 = none

    nc_object* object;         ///< the object whose tables are being sent
    uint16_t next_object;      ///< its place among the objects of the node
    const char* list_position; ///< rest of the object's list of tables, 0 = it has ended
    char table_name[12];
    uint8_t table_number; ///< place of the table in the object's list, from 1
    drive_parameter_reader reader;
};

} // namespace nc_manager
