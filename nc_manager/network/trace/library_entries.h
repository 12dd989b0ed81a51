/// Entries of the network trace that the motion library makes for its function blocks.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// `kind` 0 = for the structure's drive, 1 = for its interface, 2 = for all.
void NetTraceInfo_MC_FB(MC_NC_LIST* manager, nc_user_head* structure, uint16_t kind, uint16_t code,
                        uint16_t block, uint16_t info1, uint16_t info2);
void NetTraceInfo_pardat6B(nc_user_head* structure, uint16_t kind, uint8_t object_type, uint8_t channel,
                           uint16_t code, const uint8_t* data);

} // namespace nc_manager
