/// Function blocks report how they end: to the network trace, and errors also to the error list of their axis.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

/// The events of a block that the network trace keeps.
inline constexpr uint16_t MC_TRC_FB_DONE = 0xFFD7;
inline constexpr uint16_t MC_TRC_FB_ERROR = 0xFFBE;
inline constexpr uint16_t MC_TRC_FB_INFO = 0xFFBF;

/// Kinds for `IsGlobalPointerAvailable`, beside the object types of the trace and the manager.
inline constexpr uint16_t message_text_service = 1;

/// Returns whether the library has started and has found the manager's object of this kind. Kind 0 asks only for the
/// start.
bool IsGlobalPointerAvailable(uint16_t kind);

/// Writes an event of a block to the network trace, and an error also to the error list. `code` is the id of the block
/// x 65536 + the event. `info` is the error number; with `MC_TRC_FB_INFO` its upper half is shown.
void writeNetTraceInfo(uint32_t code, DRX40AXIS_typ* axis, uint32_t info);

/// Returns the CRC-32 of the bytes, as Ethernet computes it.
uint32_t CalculateChecksum(const void* data, uint32_t length);

} // namespace motion_library
