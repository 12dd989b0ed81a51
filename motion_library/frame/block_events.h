/// Function blocks report how they end: to the network trace, and errors also to the error list of their axis.
#pragma once

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

inline constexpr uint16_t MC_TRC_FB_DONE = 0xFFD7;
inline constexpr uint16_t MC_TRC_FB_ERROR = 0xFFBE;
inline constexpr uint16_t MC_TRC_FB_INFO = 0xFFBF;

/// Kinds for `IsGlobalPointerAvailable`, beside the object types of the trace and the manager.
inline constexpr uint16_t message_text_service = 1;

bool IsGlobalPointerAvailable(uint16_t kind);

/// `code` = id of the block x 65536 + event. `info`: the error number; its upper half is shown with MC_TRC_FB_INFO.
void writeNetTraceInfo(uint32_t code, DRX40AXIS_typ* axis, uint32_t info);

/// CRC-32 as in Ethernet.
uint32_t CalculateChecksum(const void* data, uint32_t length);

} // namespace motion_library
