/// Download of the drives' boot loader and operating system: the controller keeps their images in two modules, compares
/// them with what each drive runs, and sends and burns those that differ.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

enum class system_module_kind : uint8_t
{
    boot_loader = 1,
    operating_system = 2
};

inline constexpr const char* boot_loader_module = "drx40bsl";
inline constexpr const char* operating_system_module = "drx40sys";

/// The values of `download_state::modules_present`.
namespace module_presence
{
inline constexpr uint8_t boot_loader = 1;
inline constexpr uint8_t operating_system = 2;
inline constexpr uint8_t unusable_boot_loader_logged = 0x20;
inline constexpr uint8_t unusable_system_logged = 0x40;
inline constexpr uint8_t missing_system_logged = 0x80;
} // namespace module_presence

/// Downloads one module to all nodes in their boot loader, or to `target` alone. Errors stay with their nodes
/// (`drive_node::download_error`) and are entered into their objects.
void transfer_ncsysmod(global_block& manager, const char* module_name, system_module_kind kind,
                       drive_node* target = nullptr);

} // namespace nc_manager
