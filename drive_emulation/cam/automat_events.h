#pragma once
// The events of a cam automat: how they are noticed, and where the master was when they happened. An event sets its
// bit in the event status; whether that ends a state is decided once a cycle, by the masks of the state.

#include <cstdint>

#include "cam/automat_record.h"

namespace drive_emulation
{

/// Derives the masks of a state from its events.
void init_events_of_st(camaut_state& state);

/// These set and clear bits of the event status, and with them the conjunction of the actual state.
void raise_events(camaut_rec& automat, uint32_t bits);
void reset_signals(camaut_rec& automat, uint32_t bits);

/// Takes the present values of all inputs as seen and forgets all events but the signals.
void start_watching_events(camaut_rec& automat);
/// Looks at the triggers and at the grid, once a cycle.
void watch_events(camaut_rec& automat);
/// Watches `source` for a change from 0, in every cycle from now on; `index` counts from 0.
void watch_parameter(pxc_axis& axis, camaut_rec& automat, uint32_t index, const int32_t* source);

/// Lays the grid so that its next point is the first one at or beyond the master of the base state.
void calc_x_offs(camaut_rec& automat);

/// Returns the position of the actual master at an event of the actual state.
long_position get_ma_latchpos(const camaut_rec& automat, event_type type);
/// Returns the same, but for a parameter event the position that was latched with it.
long_position latched_master(const camaut_rec& automat, event_type type);
/// Returns the slave's latch value at a trigger event, and the present one for all others.
int32_t latched_slave(const camaut_rec& automat, event_type type);

} // namespace drive_emulation
