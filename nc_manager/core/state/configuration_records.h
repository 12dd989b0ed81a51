/// What the manager knows about its drives before it lays out its state: the deployed NC objects and a summary of the
/// configuration module. Both are filled once, in the first phase of the start.
#pragma once

#include "configuration_module.h"
#include "core/state/platform_functions.h"
#include "core/xml/counted_text.h"

#include <cstddef>
#include <cstdint>

struct nc_object;
struct DRX40AXIS_typ;

/// The values of nc_depl_rec.simulation_source: who has asked for the simulation.
namespace simulation_source
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t attribute = 1;
inline constexpr uint8_t target = 2; ///< the controller only simulates its hardware
} // namespace simulation_source

/// The values of nc_depl_rec.simulation_mode.
namespace simulation_mode
{
inline constexpr uint8_t off = 0;
inline constexpr uint8_t standard = 1;
inline constexpr uint8_t complete = 2;
} // namespace simulation_mode

/// One deployed NC object. Its texts stay in the deployment module, which is loaded as long as the manager.
struct nc_depl_rec
{
    static constexpr uint16_t not_given = 0xFFFF;
    static constexpr uint16_t given_empty = 0xFFFE;

    uint16_t interface_type; ///< 0 CAN, 1 POWERLINK, 129 emulated
    uint16_t interface_index;
    uint16_t node;
    uint16_t object_type; ///< 254 = the manager itself
    uint16_t channel;
    uint8_t owner; ///< 128 this manager, 144 the CNC software
    uint8_t cnc_enabled;
    uint8_t simulation_source;
    uint8_t simulation_mode;
    uint8_t reserved[6];
    nc_manager::nc_xml_txt name;
    nc_manager::nc_xml_txt interface_name;
    nc_manager::nc_xml_txt init_parameter_module;
    nc_manager::nc_xml_txt drive_parameter_module;
    nc_manager::nc_xml_txt control_or_modulo; ///< `NcManCtrl` of the manager, `PLCopen_ModPos` of an axis
    nc_manager::nc_xml_txt network_init;
    /// `PLCopen_Disabled` of an axis, or `NetBasisInitNr` of the manager.
    nc_manager::nc_xml_txt disabled_or_group;
    nc_manager::nc_xml_txt hardware_variable; ///< `PXC_AX_HwPv`
    nc_manager::nc_xml_txt cyclic_data_task_class;
    nc_object* object;
    DRX40AXIS_typ* user_variable;
};
static_assert(sizeof(nc_depl_rec) == 100);

namespace nc_manager
{

/// Axis structures of the objects that the CNC software may use; handed out as it stands.
struct cnc_axis_list
{
    uint32_t count;
    DRX40AXIS_typ* axis[1]; ///< `count` of them
};

/// The interfaces of the configuration module, as it lists them.
struct interface_summary
{
    uint16_t count; ///< interfaces of all kinds
    uint8_t can_count;
    uint8_t powerlink_count;
    nc_cfg_can_if* can;
    nc_cfg_plk_if* powerlink;
    uint8_t emulated_count;
    uint16_t emulated_nodes;
    uint32_t emulated_data_size; ///< bytes of all emulated interfaces
    nc_cfg_pxc_if* emulated;
};

/// Summary of the configuration, from which the manager's state is sized and laid out.
struct nc_cfg_info
{
    uint16_t node_count;
    uint16_t object_count;     ///< 9 for each node + 1
    uint16_t descriptor_count; ///< descriptors of the network trace
    nc_cfg_header* header;     ///< the manager's own copy of the configuration
    uint32_t trace_entries;
    uint32_t trace_ring_header; ///< 16 or, above 65535 entries, 28 bytes
    uint32_t trace_size;        ///< bytes of the whole trace image
    interface_summary interfaces;
    const void* module;      ///< the configuration module itself
    uint32_t section_length; ///< bytes of its data
    uint32_t deployment_count;
    nc_depl_rec* deployment;
    cnc_axis_list* cnc_axes; ///< room behind the deployment records
    uint16_t bound_axes;     ///< axes whose structure is a variable of the user program
    uint16_t bound_virtual_axes;
    uint16_t idle_task_priority;
    uint8_t drive_parameters_disabled; ///< `DraxisPar_Drx40cfg_Disabled`
    uint8_t read_cnc_tables;
    uint8_t emulation_in_nc_class; ///< the NC task class, if an emulated interface runs in it; else 0
    uint8_t other_emulation_class; ///< the one other class in which an emulated interface runs; else 0
    uint8_t library_present;
    uint8_t simulation_target; ///< the controller only simulates its hardware
    HxFunct functions;
};

/// Returns the number of the NC task class: 0 in the configuration stands for the first.
inline uint8_t nc_task_class_of(const nc_cfg_header& header)
{
    return header.nc_task_class != 0 ? header.nc_task_class : 1;
}

/// Properties of a module of the controller; `address` 0 = there is no such module.
struct nc_mod_props
{
    void* address;
    uint32_t handle; ///< with the old module set the address of its table entry
    uint32_t index;
    char name[12];
    uint16_t version; ///< version byte x 256 + revision byte
    uint8_t kind;     ///< 'F' = data module
    uint8_t memory_type;
};
static_assert(sizeof(nc_mod_props) == 28);

} // namespace nc_manager
