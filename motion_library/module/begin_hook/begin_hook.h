/// The library's work in the manager's NC cycle: axes get their parameters and their PLCopen state, drive channels their
/// cyclic data. No step waits; one that can't go on is tried again in the next cycle.
#pragma once

#include "state/parid_table.h"

#include <cstdint>

struct DRX40AXIS_typ;

namespace motion_library
{

struct McList;
struct McMod;
struct McObj;

/// Called by the manager at the start of every NC cycle; the argument is the `McList`.
void cyclicBeginFunction(void* list);

/// Takes an axis from "unknown" to "running", and follows it from then on.
void process_axis(McObj&);
/// Does one cycle of the way to "running".
void initialise_axis(McObj&, DRX40AXIS_typ&);
/// Lays the periods of an axis that comes up. Those of another position begin at 0.
void find_periods(McObj&, const DRX40AXIS_typ&);

/// Holds the axis in ErrorStop, and blocks with `error`, until a reset.
void fail_initialisation(McObj&, uint16_t error);
/// Writes one parameter. The next `initState` waits for the answer.
void write_parameter(McObj&, DRX40AXIS_typ&, Slot, uint32_t value);

/// Returns whether the hook still has to end what the drive was told before it was lost. `end_lost_command` does one cycle
/// of that.
bool ends_lost_command(const McObj&);
void end_lost_command(McObj&, DRX40AXIS_typ&);

/// Returns whether one of the set-up functions that take the axis for themselves runs in the drive.
bool runs_setup(const DRX40AXIS_typ&);

enum class ChannelWork : uint8_t
{
    next_channel,
    next_node,
    end_of_call
};

/// Sets up the cyclic data of a channel, and moves them once that is done.
ChannelWork process_channel(McMod&, uint16_t channel);

/// Lets the receivers of a sending drive that has restarted set themselves up again.
void ClearMasterInInformation(const McMod& sender);

/// Sets the PLCopen state of an axis that somebody else commands.
void setAxisState(McObj&);
/// Looks after the claim and the command of an axis when their blocks may have ended or may no longer be called.
void follow_left_blocks(McObj&);
/// Returns whether the command of the axis needs its block, and nobody calls that any more; see `attend`.
bool is_unattended(const McObj&);

} // namespace motion_library
