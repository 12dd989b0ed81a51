/// Bringing the drives from power-on to cyclic operation: all of them together when the controller starts or the network
/// is initialised again, or one that has dropped out. Everything here waits for drives and runs in the idle task; a drive
/// that fails keeps its error and never holds up the others.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstdint>

namespace nc_manager
{

/// Does the common start of all nodes. `kind` is what the start-up state was when the start was requested: `first_start`,
/// `restart` (running drives are left alone) or `restart_without_download` (all are started again).
void BasisInitExecute(global_block& manager, startup_state kind);

/// Prepares a node for the common start, called in every cycle until it returns false for all nodes. Returns true when
/// the node takes part and its commands have not ended yet.
bool BasisInitPrologue(drive_node& node, startup_state kind);

/// Ends the common start: releases the nodes that were left out of it.
void BasisInitEpilogue(global_block& manager, startup_state kind);

/// Starts one node from `start_step` on. Returns true when it fails, the reason in `error`; the steps before stay done.
Failed NetworkInit(global_block& manager, drive_node& node, nc_err_rec& error, int16_t start_step);

/// Tells whether task class 1 releases its outputs at the end of its cycle, for controllers whose POWERLINK driver does not
/// know the timing of task classes.
void nwc_init_tc1_output_synchron(global_block& manager);

} // namespace nc_manager
