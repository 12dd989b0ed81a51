/// The controller's POWERLINK driver: interface and node queries, cyclic data points, acyclic channels.
/// Modules find these functions by name and never link them. None of them waits.
#pragma once

#include "status_numbers.h"

#include <cstdint>

/// Codes of plAction.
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

/// What a station enters into the hardware tree with `pl_action::node_plugged`: itself, or a component in it.
struct PluggedAttribute
{
    const char* name;
    const char* text; ///< NULL = the number counts
    uint32_t number;
};

struct PluggedComponent
{
    const char* type_name; ///< NULL = as the network's configuration says
    uint32_t product_code;
    uint32_t position; ///< 0 = the station itself
    uint32_t attribute_count;
    const PluggedAttribute* attributes;
};

extern "C" {

Status plAction(uint32_t handle, uint32_t code, void* buffer, uint32_t size);
uint32_t plState(uint32_t ident);

/// A cyclic data point: the driver copies between `memory` and the frame at the task class's cycle.
Status plCECreate(const char* name, void* memory, uint32_t task_class, uint32_t* handle);
Status plCEDelete(uint32_t handle);

Status plAcycOpen(const char* name, uint32_t mode, uint32_t* handle);
Status plAcycClose(uint32_t handle);
Status plAcycWrite(uint32_t handle, const void* frame, uint32_t length, uint32_t* written);
Status plAcycRead(uint32_t handle, void* buffer, uint32_t size, uint32_t* length);
Status plAcycInvite(uint32_t handle);

/// 40 bytes on a node.
Status plGetNodeInfo(const char* node_name, void* buffer, uint32_t size);
Status plConfig(void);

} // extern "C"
