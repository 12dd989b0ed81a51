/// What `MC_KQ_CamIn` keeps in the slave's drive. Its automat waits in state 0, leads in in state 1, repeats the cam in 2 and
/// leads out in 3; signals tell it when. Its drive blocks pack the automat's status into one word, and give the signal to
/// leave the cam when the master is at the lead-out position.
#pragma once

#include "extended_cam_in.h"

#include "coupling/automat_status.h"
#include "coupling/coupling_kind.h"

namespace motion_library::extended_cam_in
{

using Block = MC_KQ_CamIn_typ;

enum AutomatState : uint8_t
{
    waiting,
    leading_in,
    repeating,
    leading_out,
    state_count
};

inline constexpr uint8_t enter_signal = automat_signal::signal_1;
inline constexpr uint8_t leave_at_cam_end_signal = automat_signal::signal_2;
inline constexpr uint8_t leave_now_signal = automat_signal::signal_3; ///< only the drive blocks give it
inline constexpr uint8_t end_now_signal = automat_signal::signal_4;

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

DriveBlocks drive_blocks_of(const Block&);
void add_application(Block&, const DriveBlocks&, ParameterList&);

void add_program(const Block&, AutomatList&);
void add_update(const Block&, AutomatList&);
/// `running`: the automat is only told to enter the cam again.
void add_start(const Block&, AutomatList&, bool running);
void add_end(const Block&, AutomatList&);
/// The drive blocks forget an end that is still to come.
void disarm_exit(const Block&, ParameterList&);

} // namespace motion_library::extended_cam_in
