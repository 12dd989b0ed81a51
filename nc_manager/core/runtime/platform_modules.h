/// Look-up of modules in the controller's module table, with either of the two sets of module functions.
#pragma once

#include "core/state/configuration_records.h"
#include "error_records.h"
#include "failed.h"

#include <cstdint>

struct nc_module_info;

namespace nc_manager
{

inline constexpr uint8_t data_module_kind = 'F';

/// Why a data module cannot be used. Callers add the code to the first of their error numbers.
namespace module_error
{
inline constexpr uint16_t missing = 0;
inline constexpr uint16_t no_data_module = 1;
inline constexpr uint16_t wrong_type = 2; ///< info: expected type x 256 + found type
inline constexpr uint16_t type_unreadable = 3;
inline constexpr uint16_t section_unreadable = 4;
inline constexpr uint16_t section_empty = 5; ///< info: section
} // namespace module_error

/// Gives the properties of a handle (new set) or of an entry of the module table (old set).
void get_ncmod_properties_by_handle(const HxFunct& functions, uint32_t handle, nc_mod_props& properties);

/// Returns the bytes of a module that was found with the old set.
uint32_t size_in_module_table(const nc_mod_props& properties);

/// Returns the status of the look-up; whether the module exists tells `properties.address`.
Status get_ncmod_properties_by_name(const HxFunct& functions, const char* name, nc_mod_props& properties);

/// The section of a data module that holds its data.
inline constexpr uint8_t data_section = 2;

/// Finds a data module by name, checked for its type, with one of its sections. Returns true when it is not usable;
/// `error.number` is then a code of `module_error`.
Failed search_nc_mod(const HxFunct& functions, const char* name, uint8_t nc_type, nc_err_rec& error,
                     uint8_t section, void*& section_address, uint32_t& section_length,
                     nc_mod_props& properties);

/// Walks through the data modules of a type in the order of their installation.
struct module_position
{
    uint16_t index = 0;  ///< old set
    uint32_t handle = 0; ///< new set; 0 = from the first
};

/// Finds the next data module of this type and owner (0 = any). Returns true when there is none.
Failed search_next_nc_mod(const HxFunct& functions, uint8_t nc_type, uint8_t owner, module_position& position,
                          nc_mod_props& properties);

/// Returns what the manager knows a data module by, or 0.
const nc_module_info* read_module_info(const void* module);

/// Gives a part of a section that is known to lie inside the module.
bool read_section(const void* module, uint8_t section, const uint8_t*& data, uint32_t& length);

} // namespace nc_manager
