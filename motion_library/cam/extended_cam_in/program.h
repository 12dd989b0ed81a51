/// What `MC_KQ_CamIn` keeps in the slave's drive. Its automat waits in state 0, and has two sets of states that lead in,
/// repeat the cam and lead out; signals tell it when. Its drive blocks pack the automat's status into one word, and give the
/// signal to leave the cam when the master is at the lead-out position.
#pragma once

#include "extended_cam_in.h"

#include "cam/cam_pass.h"
#include "coupling/automat_status.h"

namespace motion_library::extended_cam_in
{

using Block = MC_KQ_CamIn_typ;

inline constexpr uint8_t waiting = 0; ///< state of the automat

enum Turn : uint8_t
{
    leading_in,
    repeating,
    leading_out,
    turns
};
inline constexpr PassSets<turns> passes = {{{1, 2, 3}, {4, 5, 6}}};
inline constexpr uint8_t state_count = 7;

inline constexpr uint8_t enter_signal = automat_signal::signal_1;
inline constexpr uint8_t leave_at_cam_end_signal = automat_signal::signal_2;
/// Has a slave that waits for its start look for the start position anew.
inline constexpr uint8_t new_grid_signal = automat_signal::signal_3;
/// Ends a direct coupling; any other one gets it from the drive blocks, at the lead-out position.
inline constexpr uint8_t leave_now_signal = automat_signal::signal_4;

constexpr bool has_lead_in(uint16_t mode)
{
    return mode == cam_coupling_mode::lead_in || mode == cam_coupling_mode::lead_in_and_out;
}

constexpr bool has_lead_out(uint16_t mode)
{
    return mode == cam_coupling_mode::lead_out || mode == cam_coupling_mode::lead_in_and_out ||
           mode == cam_coupling_mode::direct_with_lead_out;
}

constexpr bool starts_directly(uint16_t mode)
{
    return mode == cam_coupling_mode::direct || mode == cam_coupling_mode::direct_with_lead_out;
}

/// Returns whether the slave's automat still has the program of this kind of block.
bool has_program(const Block&);
/// Returns whether that program has the values of this instance, and not those of another one.
bool is_loaded(const Block&);
void note_loaded(const Block&);
/// Returns the last status that the drive has sent. An automat with another program counts as stopped.
AutomatStatus status_of(const Block&);
/// Returns whether the automat runs, and what it does.
bool is_in(const AutomatStatus&, Turn);
/// Returns the position of the master at which a coupling that is loaded now can begin, with its lead-in.
int32_t next_start(const Block&);
/// Returns whether a start request leads straight from the lead-out to the lead-in. Where the cam would not begin on its grid
/// then, and for a direct start, the coupling ends first.
bool leads_in_from_lead_out(const Block&);
/// Returns whether the automat has still to follow an update; see `TwoSets`.
bool has_to_follow(const Block&);

DriveBlocks drive_blocks_of(const Block&);
void add_application(Block&, const DriveBlocks&, ParameterList&);

void add_program(const Block&, AutomatList&);
void add_update(const Block&, AutomatList&);
/// Has a slave that waits for its start do so on the present grid.
void add_new_grid(const Block&, AutomatList&);
/// Makes room for a further update.
void add_stay(const Block&, AutomatList&);
/// `running`: the automat is only told to enter the cam again.
void add_start(const Block&, AutomatList&, bool running);
void add_end(const Block&, AutomatList&);
/// The drive blocks forget an end that is still to come.
void disarm_exit(const Block&, ParameterList&);

} // namespace motion_library::extended_cam_in
