/// Short lists of parameters that the start-up sends over the cyclic parameter channel, one request at a time: the caller
/// fills a list and calls the transfer until it has ended, for all nodes in turn, so that they work side by side.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// The values of `boot_parameter_list::state`.
namespace boot_transfer
{
inline constexpr uint8_t sending = 0;
inline constexpr uint8_t waiting = 1;
inline constexpr uint8_t value_differs = 10;
inline constexpr uint8_t done = 20;
inline constexpr uint8_t refused = 30;
inline constexpr uint8_t error_answer = 31;
inline constexpr uint8_t no_answer = 32;
} // namespace boot_transfer

void clear(boot_parameter_list& list);

/// Returns the new entry; its channel is 0. A full list is a fault of the caller: the last entry is used again.
boot_parameter& add_read(boot_parameter_list& list, uint16_t par_id, uint8_t length,
                         void* destination = nullptr);
boot_parameter& add_write(boot_parameter_list& list, uint16_t par_id, uint8_t length = 0, uint32_t value = 0);

/// Does one step of the transfer. Returns true while it is to be called again.
bool BootCycParTransfer(drive_node& node, boot_parameter_list& list, nc_err_rec& error);

/// Does one step of waiting until the drive is synchronised and answers on the cyclic channel. Returns true while it is
/// to be called again.
bool BootCycPar_WaitDriveSynchron(drive_node& node, boot_parameter_list& list, nc_err_rec& error);

} // namespace nc_manager
