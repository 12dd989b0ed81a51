#pragma once
// The life of the emulation: found by the manager through its configuration record, started once, then called
// in every cycle of its task class.

#include <cstdint>

#include "emulation_config.h"

namespace drive_emulation
{

struct pxc_group;

/// Returns the manager's configuration record, or null.
PXC_NcCfg* pxcCfgPtr(uint16_t type, uint16_t subtype);

/// What ncPxcStart returns.
namespace start_result
{
inline constexpr uint16_t started = 0;
inline constexpr uint16_t interface_failed = 9;
inline constexpr uint16_t no_record = 11;
inline constexpr uint16_t no_time_source = 12;
inline constexpr uint16_t out_of_memory = 13;
inline constexpr uint16_t tolerance_not_zero = 14;
} // namespace start_result

uint16_t ncPxcStart(PXC_NcCfg* cfg, PXC_NcCfg* same_cfg, const char* module_name, uint32_t argument);
/// Sets up one interface with its axes. Returns 0 or the first failure.
uint16_t pxc_init_function(pxc_group& group);
void pxc_cyclic();

} // namespace drive_emulation
