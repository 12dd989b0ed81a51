/// Configuration modules and deployment tables of any form, as the engineering tool or a careless hand writes them.
#pragma once

#include "configuration_module.h"
#include "data_module.h"
#include "runtime/module_image.h"

#include <algorithm>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

namespace test_support
{

template <class Record>
std::string bytes_of(const Record& record)
{
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

template <class Interface>
Interface named_interface(const std::string& name, std::initializer_list<int16_t> nodes = {})
{
    Interface interface {};
    std::copy_n(name.begin(), std::min(name.size(), sizeof interface.name), interface.name);
    std::copy(nodes.begin(), nodes.end(), interface.node);
    return interface;
}

/// The module "drx40cfg". The start values are those of a machine that starts by itself.
struct NetworkConfiguration
{
    nc_cfg_header header{.format_marker = cfg_format_marker,
                         .trace_entries = 100,
                         .nc_task_class = 0,
                         .bind_axes = 1,
                         .network_startup = 1,
                         .trace_library = 1};
    std::vector<nc_cfg_can_if> can = {};
    std::vector<nc_cfg_plk_if> powerlink = {};
    std::vector<nc_cfg_pxc_if> emulated = {};
    std::string parameters = {}; ///< section 1

    std::string section() const
    {
        nc_cfg_header head = header;
        head.can_count = static_cast<uint8_t>(can.size());
        std::string all = bytes_of(head);
        for (const auto& interface : can)
            all += bytes_of(interface);
        all += bytes_of(nc_cfg_count{.count = static_cast<uint8_t>(powerlink.size())});
        for (const auto& interface : powerlink)
            all += bytes_of(interface);
        all += bytes_of(nc_cfg_count{.count = static_cast<uint8_t>(emulated.size())});
        for (const auto& interface : emulated)
            all += bytes_of(interface);
        return all;
    }

    platform::ModuleImage module() const
    {
        return {.name = "drx40cfg",
                .nc_type = data_module_type::configuration,
                .sections = {{1, parameters}, {2, section()}}};
    }
};

/// A deployment table with one object for each text of attributes.
inline platform::ModuleImage deployment_table(const std::string& name,
                                              const std::vector<std::string>& objects)
{
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<NcDeployment>\n";
    for (const std::string& attributes : objects)
        text += "  <NcObject " + attributes + " />\n";
    return {
        .name = name, .nc_type = data_module_type::deployment, .sections = {{2, text + "</NcDeployment>\n"}}};
}

/// Attributes of an axis on the POWERLINK interface "IF1".
inline std::string axis_attributes(const std::string& name, int node, int channel = 1,
                                   const std::string& more = "")
{
    return R"(Type="ncAXIS" InterfaceType="Powerlink" InterfaceName="IF1" NodeNumber=")" +
           std::to_string(node) + R"(" Channel=")" + std::to_string(channel) + R"(" AccessName=")" + name +
           "\" " + more;
}

} // namespace test_support
