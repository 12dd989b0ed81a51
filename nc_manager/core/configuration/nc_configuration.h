/// Reads the configuration module "drx40cfg" and the deployment tables: which interfaces, drives and NC objects there are.
/// People and tools write these modules, so nothing in them is trusted.
#pragma once

#include "core/state/configuration_records.h"

#include <cstdint>

namespace nc_manager
{

enum class configuration_result
{
    usable,
    error,
    no_drive ///< the manager does not start, with warnings instead of errors
};

/// What goes into the logbook when the configuration cannot be used; a number of 0 = the texts are there already.
struct configuration_error
{
    uint16_t number = 0;
    uint32_t info = 0;
};

configuration_result read_nc_cfg(const nc_mod_props& own_module, nc_cfg_info& summary,
                                 configuration_error& error);

/// Sorts the node numbers of an interface in ascending order.
void sort_node_nr(int16_t* node, unsigned count);

/// Node numbers that have been met, one bit for each.
class node_set
{
public:
    /// Returns true when the node was there before.
    bool node_nr_used(unsigned node);

private:
    uint8_t bits_[32] = {};
};

} // namespace nc_manager
