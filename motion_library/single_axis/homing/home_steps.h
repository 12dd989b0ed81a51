/// The steps of `MC_Home`. Those that deal with the encoder and the record of an endless position have a file of their own.
#pragma once

#include "frame/block_frame.h"
#include "frame/parameter_list.h"
#include "single_axis/homing/endless_position.h"
#include "single_axis/homing/homing_modes.h"

#include "function_block_ids.h"
#include "homing.h"

namespace motion_library
{

/// The way of a homing: start, watch, settle. An axis with a registered record then has its encoder read, and a position
/// that is restored from the record has it read first.
enum HomeState : uint8_t
{
    idle = 0,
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
    finished = 13,
    reading_status = 14,
    waiting_for_status = 15,
    waiting_for_record = 16, ///< the begin hook keeps it from then on
    settling = 17,           ///< the axis has its new position
};

struct Home : BlockCall<MC_Home_typ>
{
    explicit Home(MC_Home_typ& block) : BlockCall(block, fb_id::MC_Home), block(block) {}

    bool commands_axis() const
    {
        return object().cmdFbId == fb_id::MC_Home && object().cmdCounter == block.Token;
    }
    void take_command()
    {
        object().axisState = state_homing;
        object().cmdFbId = fb_id::MC_Home;
        block.Token = ++object().cmdCounter;
    }
    /// The axis stands and may be moved again.
    void leave_homing() { object().axisState = state_at_rest(axis()); }
    void release_command()
    {
        if (!commands_axis())
            return;
        object().cmdFbId = 0;
        object().cmdCounter = 0;
    }
    void release_list() { unlockMcObjParArray(block.AxisLatch, block.ListLockKey); }

    bool restores() const { return block.ModeLatch == home_mode::restore; }
    bool new_edge() const { return block.Execute && !block.ExecuteLatch; }

    /// The begin hook follows the position of an axis that is homed, however the block ends.
    void keep_position()
    {
        if (axis().homing.homed == 1)
            object().endless.homedByFb = 1;
    }

    Step aborted()
    {
        give_up_record();
        keep_position();
        release_list();
        if (new_edge())
            return go(idle);
        block.Busy = false;
        block.CommandAborted = true;
        block.AbortLatch = true;
        block.DoneLatch = false;
        report(MC_TRC_FB_INFO);
        return go(finished, Step::wait);
    }

    Step failed(uint16_t error)
    {
        give_up_record();
        return fail(error);
    }

    /// A new edge is about a new homing: it must not show how the last one ended.
    Step done()
    {
        if (new_edge())
            return go(idle);
        block.Busy = false;
        block.Done = true;
        block.DoneLatch = true;
        return go(finished, Step::wait);
    }

    /// Something else has happened to the axis: `step` says how the block ends.
    bool stopped(Step& step)
    {
        const uint16_t state = object().axisState;
        if (state == state_stopping)
            step = aborted();
        else if (state == state_error_stop)
            step = failed(error::homing_not_possible);
        return state == state_stopping || state == state_error_stop;
    }

    MC_Home_typ& block;

private:
    /// The axis is homed, but its encoder can't be read: the record gets no new positions.
    void give_up_record()
    {
        const bool at_encoder = block.State >= selecting_encoder && block.State <= waiting_for_encoder;
        if (at_encoder && !restores())
            forget_encoder(object());
    }
};

/// The axis is homed and free for other blocks.
Step end_homing(Home&);

ListAnswer take_list_answer(const Home&);

// Position data of the encoder
Step select_encoder(Home&);
Step wait_for_selection(Home&);
Step read_encoder(Home&);
Step wait_for_encoder(Home&);

// The position comes back from the record
Step begin_restore(Home&);
Step restore(Home&);
Step hand_over_record(Home&);
Step wait_for_record(Home&);

} // namespace motion_library
