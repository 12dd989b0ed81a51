/// Acyclic parameter frames of emulated and simulated drives: they go through a mailbox in shared memory in place of the
/// POWERLINK network, with the same answers.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// The drive has not yet taken the last request.
inline constexpr uint32_t mailbox_busy = 20919;
/// There is no answer yet.
inline constexpr uint32_t mailbox_empty = 20917;

/// Puts a request into the mailbox. A repeated request gets the next sequence number, else the drive would take it for
/// an old one.
uint32_t PXC_AcycWrite(drive_node& node, uint8_t channel, acyc_par_frame& frame, uint32_t length,
                       uint32_t& written);

/// Copies at most `size` bytes of the answer.
uint32_t PXC_AcycRead(drive_node& node, uint8_t channel, void* buffer, uint32_t size, uint32_t& length);

} // namespace nc_manager
