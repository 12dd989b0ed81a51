/// The steps of `MC_Home`. Those that deal with the encoder and the record of an endless position have a file of their own.
#pragma once

#include "frame/block_frame.h"
#include "frame/followers.h"
#include "frame/parameter_list.h"
#include "frame/unit_conversion.h"
#include "single_axis/homing/homing_modes.h"

#include "function_block_ids.h"
#include "homing.h"

namespace motion_library
{

/// The way of a homing: start, watch, settle. An axis with a registered record then has its encoder read, and a position
/// that is restored from the record has it read first.
enum HomeState : uint8_t
{
    initialising = 1,
    selecting_mode = 2,
    starting = 3,
    homing = 4,
    selecting_encoder = 5,
    waiting_for_selection = 6,
    reading_encoder = 7,
    waiting_for_encoder = 8,
    restoring = 9,
    setting_position = 11,
    waiting_for_offset = 12,
    reading_status = 14,
    waiting_for_status = 15,
    waiting_for_begin_hook = 16,
    settling = 17, ///< the axis has its new position
};

struct Home : BlockCall<MC_Home_typ>
{
    explicit Home(MC_Home_typ& block)
        : BlockCall(block, {.fb_id = fb_id::MC_Home, .on_edge = OnEdge::wait, .always_checked = 0})
    {}

    /// Takes the command of the axis. The list lock proves that no movement is on its way.
    void take_command(const ParameterList& locks)
    {
        enter_state(locks, object(), state_homing);
        block.Token = seize_axis(object(), fb_id::MC_Home);
        block.AbortLatch = mark_of_now(object()); // an edge that waits has not been stopped by this
    }
    /// Takes an axis that stands out of Homing, so that it may be moved again.
    void leave_homing(const AxisLock& lock) { enter_state(lock, object(), state_at_rest(axis())); }
    void release_command() { motion_library::release_command(object(), fb_id::MC_Home, block.Token); }

    /// Returns whether a stop has come and gone since the edge. Being switched off does not keep an axis from homing.
    bool missed_stop() const { return was_stopped(object(), block.AbortLatch); }

    bool restores() const { return block.ModeLatch == home_mode::restore; }

    /// Converts the position, and once more when the turn of the block has come: the axis may have got other units meanwhile.
    /// Returns false when it does not fit the drive.
    bool convert_position()
    {
        return to_drive_position(object().modulo, block.PositionLatch, block.DrivePosition);
    }

    /// Returns false when a slave would jump along with the axis, and has dealt with that.
    bool has_no_followers()
    {
        const Followers followers = followers_of(axis());
        if (followers == Followers::present)
            fail(error::movement_not_allowed);
        return followers == Followers::none;
    }
};

/// Leaves the rest to the begin hook: it takes the position, and keeps it in the record from then on.
Step hand_over(Home&, const AxisLock&);

// Position data of the encoder
Step select_encoder(Home&);
Step wait_for_selection(Home&);
Step read_encoder(Home&);
Step wait_for_encoder(Home&);

// The position comes back from the record
Step begin_restore(Home&);
Step restore(Home&);

} // namespace motion_library
