/// The controller's broadcast channel of an interface, over which drives are coupled: its place in the frame, its room for
/// entries and the timing of the task classes that fill it. Errors stay in the records and refuse a later coupling.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// `nc_bcast_tc::data_point`: kinds, and sizes of an entry.
namespace broadcast_point
{
inline constexpr uint16_t plain = 64;
inline constexpr uint16_t stamped_by_task = 65;
inline constexpr uint16_t stamped_by_record = 66;
inline constexpr uint8_t plain_entry = 8;
inline constexpr uint8_t stamped_entry = 12;
} // namespace broadcast_point

/// Sets up the channel of a POWERLINK interface.
void nc_plk_if_init_MN_PRes(global_block& manager, uint8_t interface_index);

/// These are the steps of that set-up.
void nc_plk_if_MN_PRes_Channel_Init(global_block& manager, const char* interface_name, nc_bcast_if& channel);
void nc_plk_if_init_MN_PRes_taskclass(global_block& manager, const char* interface_name, nc_bcast_if& channel,
                                      nc_bcast_tc& timing, const uint32_t* time_source, uint8_t stamp_bit);
void nc_plk_if_init_brc_dp64(global_block& manager, const nc_bcast_if& channel, nc_bcast_tc& timing,
                             const uint32_t* time_source, uint8_t stamp_bit);
void nc_plk_if_init_nw_coupling(global_block& manager, const nc_bcast_if& channel, nc_bcast_tc& timing,
                                const uint32_t* time_source, uint8_t stamp_bit);

/// Allocates room for the entries of the channel. Returns true when there is no memory for it, the error stands in the
/// channel.
Failed nc_init_nwc_if_copy_rec_MN_PRes(nc_bcast_if& channel);

/// An error of the channel concerns its task classes, an error of a task class its data points.
void copy_MN_PRes_init_error_to_lower_levels(nc_bcast_if& channel);

} // namespace nc_manager
