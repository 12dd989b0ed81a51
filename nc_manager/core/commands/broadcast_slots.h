/// Places in the broadcast frame that the manager sends to all drives of an interface: values of drives that a receiver
/// cannot hear itself, and data points that the motion library fills.
#pragma once

#include "core/state/manager_records.h"
#include "requests.h"

#include <cstdint>

namespace nc_manager
{

/// A value that a drive sends in its own frames.
struct forwarded_value
{
    drive_node& node;
    uint16_t channel;
    uint8_t slot; ///< from 0
};

/// Where a receiver finds a value in the broadcast frame.
struct broadcast_place
{
    uint16_t node;
    uint16_t bit_offset;
    uint16_t data_type;
    uint32_t cycle_us; ///< 0 = that of the network
};

/// Has the value copied into the receiver's broadcast frame in every cycle; one that is copied there already
/// keeps its place. Returns an empty record or the error.
nc_err_rec drnwc_init_copy_rec_data(global_block& manager, drive_node& receiver, const forwarded_value& value,
                                    broadcast_place& place);

/// Gives the caller a place of its own, into which it writes the data itself.
nc_err_rec drnwc_init_brc_dp64(global_block& manager, drive_node& node, nc_broadcast_req& request);

} // namespace nc_manager
