#pragma once
// The life of a cam automat: start, one set position in every cycle, stop. Whether an axis follows these positions
// is the business of its set-value generator, which also keeps the bits of the status.

#include <cstdint>
#include <span>

#include "cam/automat_record.h"
#include "failed.h"

namespace drive_emulation
{

/// Starts at the set position and speed of the owner. Returns true when refused; then nothing has changed.
Failed init_camaut_start(pxc_axis& axis, camaut_rec& automat);
/// Returns whether a stopped automat can have its slave back. One whose master has run away would make the slave leap through
/// a whole pass in each cycle.
bool can_restart(const camaut_rec& automat);
/// Shifts the curve of a started automat so that it goes on from `position`.
void init_camaut_restart(pxc_axis& axis, camaut_rec& automat, const axis_position& position);
/// Computes the set position of this cycle. The automat must have been started.
void camaut_cycle(pxc_axis& axis, camaut_rec& automat);
void stop_automat(camaut_rec& automat);

/// These change a source while the automat may run. The offsets take up the difference, so the slave stays put.
void replace_master(camaut_rec& automat, uint16_t par_id, const position_source& source);
void replace_additive_master(camaut_rec& automat, const position_source& source);
void replace_additive_slave(camaut_rec& automat, const position_source& source);
/// Gives slot k to the states whose master is par_ids[k]. A master that had another slot takes its record along.
void deal_masters(camaut_rec& automat, std::span<const uint16_t, master_slots> par_ids);

enum class automat_report
{
    compensation_failed,
    master_distance_too_short,
    set_positions_missing,
    encoder_error,
    too_many_changes,
    slave_distance_too_short,
    slave_distance_too_long,
};

/// Enters an error with the actual state into the owner's list, once after each start.
void write_error_once(pxc_axis& axis, camaut_rec& automat, automat_report report);

} // namespace drive_emulation
