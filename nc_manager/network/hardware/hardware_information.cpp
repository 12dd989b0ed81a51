#include "network/hardware/hardware_information.h"

#include "network/drive_startup/drive_identification.h"
#include "network/drive_startup/participation.h"
#include "network/trace/network_trace.h"

#include <cstdio>

namespace nc_manager
{
namespace
{

const char* order_text(const drive_node& node)
{
    return node.virtual_kind == virtual_drive::emulated ? "DRAXIS PXC" : "DRAXIS Simulation";
}

/// A virtual drive has one power stage and neither cards nor motors that could be asked.
void describe_virtual_drive(drive_node& node)
{
    node.hardware_step = {.power_stages = 1, .product_type = node.drive_type};
    nc_hw_record& record = node.hardware;
    std::snprintf(record.drive.order_number, sizeof record.drive.order_number, "%s", order_text(node));
    std::snprintf(record.drive.serial_text, sizeof record.drive.serial_text, "-");
    record.valid = 1;
    init_drx_hw_inf_nc_mod(node);
    write_info_net_trace_pardat1B(node, trace_scope::node, 0, 0, trace_info::drive_type, node.drive_type);
}

} // namespace

void DrxHwInfo_AllNcMod(global_block& manager)
{
    for (drive_node& node : nodes(manager))
        if (takes_part(node))
            DrxHwInfo_NcMod(node);
}

void DrxHwInfo_NcMod(drive_node& node)
{
    if (is_virtual(node))
        describe_virtual_drive(node);
    else
        init_drx_hw_inf_nc_mod(node);
}

void delete_drx_hw_inf_nc_mod(drive_node& node)
{
    node.hardware = {};
    for (nc_object& object : objects(node))
        hardware_of(object) = {};
}

} // namespace nc_manager
