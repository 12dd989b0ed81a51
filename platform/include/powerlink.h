/// The controller's POWERLINK driver: interface and node queries, cyclic data points, acyclic channels.
/// Modules find these functions by name and never link them. None of them waits.
#pragma once

#include "status_numbers.h"

#include <cstdint>

/// The codes of `plAction`: what it is asked.
namespace platform::pl_action
{
inline constexpr uint32_t get_ident = 2;
inline constexpr uint32_t get_interface_value = 6;
inline constexpr uint32_t device_to_bus_number = 7;
inline constexpr uint32_t get_interface_parameters = 9;
inline constexpr uint32_t get_station_flags = 12;
inline constexpr uint32_t get_station_value = 13;
inline constexpr uint32_t get_prescale = 17;
inline constexpr uint32_t get_protocol_version = 20;
inline constexpr uint32_t get_channel_information = 21;
inline constexpr uint32_t get_pdo_information = 22;
inline constexpr uint32_t node_plugged = 23;
inline constexpr uint32_t node_unplugged = 25;
inline constexpr uint32_t get_task_class_information = 26;
} // namespace platform::pl_action

/// Records with which `plAction` is asked; the driver fills in the answers.

/// Asks for the number behind a name: the ident of an interface ("PL1") or a node ("PL1/3"), or an interface's bus number.
struct NameQuestion
{
    const char* name;
    uint32_t answer;
};

/// The timing of an interface, as `pl_action::get_interface_parameters` fills it in.
struct InterfaceParameters
{
    uint32_t reserved_0;
    uint32_t cycle_us;
    uint32_t second_cycle_us;
    uint8_t reserved_12[7];
    uint8_t output_task_class; ///< 0 = none
    uint8_t reserved_20[4];
};
static_assert(sizeof(InterfaceParameters) == 24);

/// The values of `ChannelQuestion::direction`.
namespace frame_direction
{
inline constexpr uint8_t input = 1;
inline constexpr uint8_t output = 2;
inline constexpr uint8_t output_read_back = 3;
} // namespace frame_direction

/// Asks where a named part of a device's frames lies.
struct ChannelQuestion
{
    const char* device;
    const char* channel;
    uint8_t reserved_8;
    uint8_t attribute;
    uint8_t reserved_10[2];
    uint16_t bit_offset;
    uint8_t reserved_14[2];
    uint16_t bit_length;
    uint8_t reserved_18[2];
    /// 1 is a BOOL, 2 to 4 are signed and 5 to 7 unsigned numbers of 1, 2 and 4 bytes, 8 is a REAL; others lie above 9.
    uint16_t data_type;
    uint8_t reserved_22[2];
    uint8_t direction;
    uint8_t frame_node;
    uint8_t reserved_26[10];
};
static_assert(sizeof(ChannelQuestion) == 36);

/// Asks where a node has mapped an object into its frames.
struct MappingQuestion
{
    const char* node;
    uint16_t object;
    uint8_t subindex;
    uint8_t reserved_7[7];
    uint16_t bit_offset;
    uint16_t bit_length;
    uint8_t reserved_18[18];
};
static_assert(sizeof(MappingQuestion) == 36);

/// When the outputs of a task class leave the controller. Times are microseconds.
struct TaskClassTiming
{
    uint8_t task_class; ///< the question
    uint8_t synchron;
    uint8_t reserved;
    uint8_t out_trigger;
    uint32_t sys_cycle;
    uint32_t pl_cycle;
    uint32_t tc_cycle;
    uint32_t tc_outdelay;
    uint32_t tc_tolerance;
    uint32_t min_skew;
    uint32_t max_skew;
    uint32_t min_out_time;
    uint32_t max_out_time;
};
static_assert(sizeof(TaskClassTiming) == 40);

/// One attribute of a `PluggedComponent`: a text or a number.
struct PluggedAttribute
{
    const char* name;
    const char* text; ///< NULL = the number counts
    uint32_t number;
};

/// What a station enters into the hardware tree with `pl_action::node_plugged`: itself, or a component in it.
struct PluggedComponent
{
    const char* type_name; ///< NULL = as the network's configuration says
    uint32_t product_code;
    uint32_t position; ///< 0 = the station itself
    uint32_t attribute_count;
    const PluggedAttribute* attributes;
};

extern "C" {

/// Asks the driver what `code` names; `buffer` holds the question and takes the answer.
Status plAction(uint32_t handle, uint32_t code, void* buffer, uint32_t size);
/// Returns the state of an interface or a node.
uint32_t plState(uint32_t ident);

/// Creates a cyclic data point: the driver copies between `memory` and the frame at the task class's cycle.
Status plCECreate(const char* name, void* memory, uint32_t task_class, uint32_t* handle);
Status plCEDelete(uint32_t handle);

Status plAcycOpen(const char* name, uint32_t mode, uint32_t* handle);
Status plAcycClose(uint32_t handle);
Status plAcycWrite(uint32_t handle, const void* frame, uint32_t length, uint32_t* written);
Status plAcycRead(uint32_t handle, void* buffer, uint32_t size, uint32_t* length);
Status plAcycInvite(uint32_t handle);

/// Writes 40 bytes about a node, among them where its frames lie.
Status plGetNodeInfo(const char* node_name, void* buffer, uint32_t size);
Status plConfig(void);

} // extern "C"
