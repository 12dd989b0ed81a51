/// Transfers that an axis structure describes: any data block of the drive, between it and a data module, a file or memory.
#pragma once

#include "failed.h"
#include "network/drive_access/data_blocks.h"
#include "network/transfer/module_transfers.h"
#include "requests.h"

namespace nc_manager
{

/// Returns whether the parameters are a block and its indexes; if not, the reason stands in `error`.
bool datblock_axstruct_parameter_ok(const global_block& manager, const nc_data_block& block,
                                    nc_err_rec& error);

/// Selects the block on the drive. Returns false when it fails.
bool transfer_dat_block_idx_ok(drive_requests& requests, const nc_data_block& block);

/// Returns true when it fails. The structure that describes the transfer also takes its result.
Failed rzt_cmd_dat_block_download_datblock_axstruct(const module_request& request, nc_data_block& result);

} // namespace nc_manager
