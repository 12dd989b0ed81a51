/// Init-parameter modules are ready-made contents of axis structures. They are loaded once, when the manager starts.
#pragma once

#include "core/state/manager_records.h"
#include "error_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// A module's data, as long as they are.
struct module_data
{
    const uint8_t* data;
    uint32_t length;
};

/// Loads all modules into the objects that they name, or that name them. Errors go into the objects and become the
/// manager's init error.
void read_initpar_mod(global_block& manager);

/// Copies a module's data into the user structure of the object. Returns true when refused, the reason in `error`.
Failed enter_initpar_dat(const global_block& manager, nc_object& object, nc_err_rec& error,
                         const module_data& module, const char* module_name);

} // namespace nc_manager
