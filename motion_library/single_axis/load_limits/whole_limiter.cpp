// The two blocks that take the whole limiter. They run alike; each has a `Settings` that reads its inputs once for a list.

#include "load_limits.h"

#include "frame/drive_block_modes.h"
#include "single_axis/load_limits/limiter_call.h"

#include <algorithm>
#include <array>

namespace motion_library
{

namespace
{

using namespace limiter_state;
// Chosen above the 13 to 18 of `limiter_state`, since all of them share the `State` byte.
enum State : uint8_t
{
    updating = 20,
    waiting_for_update = 21,
};

// As a mask for `is_taken` it refuses the start if another block has so much as a variable. For
// `show_status` it lets each of the low eight status bits count.
constexpr uint8_t every_flag = 0xFF;

/// The four limits of `MC_KQ_LimitLoad`.
class FourLimits
{
public:
    using Block = MC_KQ_LimitLoad_typ;
    static constexpr std::span<const DriveBlockRow> drive_blocks = limit_variables;

    // Copies the inputs, so that the check, the list and the note of what was sent all use the
    // same values. `AxisLatch` must be set by then.
    explicit FourLimits(Block& block)
        : block_(block), torque_{block.PosAccelTorque, block.PosDecelTorque, block.NegAccelTorque,
                                 block.NegDecelTorque},
          par_id_{block.PosAccelTorqueParID, block.PosDecelTorqueParID, block.NegAccelTorqueParID,
                  block.NegDecelTorqueParID}
    {
        // The arrays are in the motor's order from here on. On an inverted axis the halves change
        // places: positive accelerating, positive braking, negative accelerating, negative braking
        // becomes negative accelerating, negative braking, positive accelerating, positive
        // braking.
        if (counts_inverted(*block.AxisLatch)) {
            std::ranges::rotate(torque_, torque_.begin() + accelerating_backwards);
            std::ranges::rotate(par_id_, par_id_.begin() + accelerating_backwards);
        }
    }

    static void create(ParameterList& list, const DriveBlocks& blocks) { blocks.create(list, variable[0]); }

    uint16_t error() const
    {
        // Checks all four torques, even one whose limit reads a parameter given by its ID. Such an
        // input must be valid too, though it isn't sent.
        return std::ranges::all_of(torque_, is_torque_limit) ? 0 : error::input_parameter_invalid;
    }

    void add_changes(ParameterList& list, const DriveBlocks& blocks, bool first) const
    {
        // The variables come first in the list, so that a limit doesn't turn to one that still has
        // an old value. A torque also goes out when its limit comes back from a foreign parameter:
        // `SentTorque` is noted even while the ID is in use, so an equal value there doesn't prove
        // that the variable has it.
        for (uint8_t i = 0; i < limit_count; ++i) {
            if (par_id_[i] == 0 && (first || block_.SentParID[i] != 0 || torque_[i] != block_.SentTorque[i]))
                blocks.set(list, variable[i], torque_[i]);
        }
        for (uint8_t i = 0; i < limit_count; ++i) {
            if (first || par_id_[i] != block_.SentParID[i])
                add_limit_source(list, Limit{i}, par_id_[i] != 0 ? par_id_[i] : blocks(variable[i]));
        }
    }

    void note_sent(const DriveBlocks& blocks) const
    {
        // The basis for comparing at the next update. All four limits count as bent, so the
        // restoration puts all four back.
        for (uint8_t i = 0; i < limit_count; ++i) {
            block_.SentTorque[i] = torque_[i];
            block_.SentParID[i] = par_id_[i];
            block_.Share.bentLimits |= bit_of(Limit{i});
            // A write slot that `MC_LimitLoad` has left behind goes on writing the variable in every cycle.
            if (par_id_[i] == 0)
                put_cyclic_value(block_.AxisLatch, blocks(variable[i]), torque_[i]);
        }
    }

private:
    static constexpr dfx::Parameter<float> variable[limit_count] = {
        dfx::var::variable0_r4, dfx::var::variable1_r4, dfx::var::variable2_r4, dfx::var::variable3_r4};

    // A reference to the record, through which even the const `note_sent` writes.
    Block& block_;
    std::array<float, limit_count> torque_;
    std::array<uint16_t, limit_count> par_id_;
};

/// The two profiles of `MC_KQ_LimitLoadCam`: that of the positive direction, then that of the negative one.
class TwoProfiles
{
    static constexpr uint8_t sides = 2;
    static constexpr DriveBlockRow curves[] = {{DriveBlockKind::curve, sides}};

public:
    using Block = MC_KQ_LimitLoadCam_typ;
    static constexpr std::span<const DriveBlockRow> drive_blocks = curves;

    explicit TwoProfiles(Block& block)
        : block_(block), profile_{{block.PosCamIndex, block.PosValueA, block.PosValueB},
                                  {block.NegCamIndex, block.NegValueA, block.NegValueB}}
    {}

    static void create(ParameterList& list, const DriveBlocks& blocks) { blocks.create_all(list); }

    uint16_t error() const
    {
        // Index 0 passes and means that the side has no profile. The indexes are checked first, so
        // a bad index hides a negative position factor.
        if (profile_[0].index > cam_profiles || profile_[1].index > cam_profiles)
            return error::data_object_index_invalid;
        return profile_[0].position_factor < 0 || profile_[1].position_factor < 0
                   ? error::input_parameter_invalid
                   : 0;
    }

    void add_changes(ParameterList& list, const DriveBlocks& blocks, bool first) const
    {
        // For the first list nothing counts as sent: index 0 makes each profile in use a change. A
        // side that has index 0 before and after is left alone, even if its factors differ.
        const Profile sent[sides] = {first ? Profile{} : sent_profile(0),
                                     first ? Profile{} : sent_profile(1)};
        const auto changed = [&](uint8_t side) {
            return profile_[side] != sent[side] && (profile_[side].index != 0 || sent[side].index != 0);
        };
        for (uint8_t side = 0; side < sides; ++side) {
            if (changed(side))
                add_curve(list, blocks, side, sent[side]);
        }
        // The sources follow after both curves are set, so that a limit doesn't turn to a curve
        // before its values are there. A side that goes from index 3 to 0 gets source 0, which
        // puts the axis's own parameter back.
        for (uint8_t side = 0; side < sides; ++side) {
            const uint16_t torque = blocks(dfx::curve::result_value_r4_relative_interval[side]);
            if (changed(side))
                add_limit_source(list, limit_of(side), profile_[side].index != 0 ? torque : 0);
        }
    }

    void note_sent(const DriveBlocks&) const
    {
        for (uint8_t side = 0; side < sides; ++side) {
            block_.SentIndex[side] = profile_[side].index;
            block_.SentFactors[side][0] = profile_[side].position_factor;
            block_.SentFactors[side][1] = profile_[side].torque_factor;
            // Bits are only added. A side switched off by an update stays marked, and the
            // restoration sends its standard source once more.
            if (profile_[side].index != 0)
                block_.Share.bentLimits |= bit_of(limit_of(side));
        }
    }

private:
    struct Profile
    {
        uint16_t index;
        int32_t position_factor;
        int32_t torque_factor;

        bool operator==(const Profile&) const = default;
    };

    Profile sent_profile(uint8_t side) const
    {
        return {block_.SentIndex[side], block_.SentFactors[side][0], block_.SentFactors[side][1]};
    }

    // Side 0 is the positive direction and keeps the first curve. Inverted counting changes only
    // the limit that reads it.
    Limit limit_of(uint8_t side) const { return accelerating_limit(*block_.AxisLatch, side != 0); }

    /// A curve takes changes only while it is off. One that was not in use has values of some earlier time.
    void add_curve(ParameterList& list, const DriveBlocks& blocks, uint8_t side, const Profile& sent) const
    {
        const Profile& profile = profile_[side];
        // `note_sent` stores the factors of an unused side too, though they were not sent.
        // Comparing with them could leave out a factor that the curve lacks.
        const bool unknown = sent.index == 0;
        blocks.set(list, dfx::curve::mode[side], curve_mode::off);
        if (profile.index == 0) // no drive takes that for a curve
            return;
        blocks.set(list, dfx::curve::parid_input[side], parid::position_controller_actual_position);
        if (profile.index != sent.index)
            blocks.set(list, dfx::curve::index_cam_data[side], profile.index);
        // Going from index 3 to 4 with the same factors sends four entries: mode off, input,
        // index, and the mode again.
        if (unknown || profile.position_factor != sent.position_factor)
            blocks.set(list, dfx::curve::factor_input_interval[side], profile.position_factor);
        if (unknown || profile.torque_factor != sent.torque_factor)
            blocks.set(list, dfx::curve::factor_output_interval[side], profile.torque_factor);
        // An axis with a modulo period passes the same positions again and again, so its curve has
        // to repeat.
        const bool periodic = object_of(block_.AxisLatch).modulo.period != 0;
        blocks.set(list, dfx::curve::mode[side], periodic ? curve_mode::cyclic : curve_mode::once);
    }

    Block& block_;
    Profile profile_[sides];
};

template <class Block>
Step begin(LimiterCall<Block>& call, Block& block)
{
    // Notes the level at the start, so that an `Update` already set isn't taken for a new request.
    // The first list sends the inputs anyway.
    block.UpdateLatch = block.Update ? edge::level : 0;
    if (!call.axis_has_limiter())
        return Step::wait;
    if (call.is_taken(every_flag))
        return call.fail(error::block_already_active);
    // Latched because the way out reads it to decide whether the feed-forward current must be led
    // back through the limiter.
    block.ModeLatch = block.Mode;
    return block.ModeLatch <= load_limit_mode::add_feed_forward ? call.go(bending)
                                                                : call.fail(error::input_parameter_invalid);
}

/// Sends the first list, or that of an update.
template <class Settings, class Block>
Step send(LimiterCall<Block>& call, Block& block)
{
    // The first list makes all settings and switches the limiter on; an update sends only the
    // differences.
    const bool first = block.State == bending;
    if (!call.enabled())
        return call.leave();
    const Settings settings(block);
    if (const uint16_t error = settings.error())
        return call.fail(error);
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    // The block's own flags don't count, so an update isn't stopped by what the first list took.
    if (call.is_taken(every_flag))
        return call.fail(error::block_already_active);
    DriveBlocks blocks(block.AxisLatch, call.fb_id(), Settings::drive_blocks);
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;

    // What has to be made goes ahead of the values in the same list, so no extra state is needed
    // as in `MC_LimitLoad`.
    Settings::create(list, blocks);
    if (first && block.ModeLatch == load_limit_mode::add_feed_forward)
        add_feed_forward(list, true);
    settings.add_changes(list, blocks, first);
    // Comes last, when the sources are already in the list.
    if (first)
        add_limiter_on(list);
    // The first list has at least the entry for the mode, so this is an update that changes
    // nothing. It is done at once.
    if (list.count() == 0) {
        block.UpdateDone = true;
        return call.go(limiting, Step::wait);
    }
    // Noted only when the list is accepted. Otherwise the next try would compare with values that
    // were not sent, and leave them out.
    if (call.sent(list, first ? waiting_for_limiter : uint8_t{waiting_for_update})) {
        take_flags(call.object(), block.Share, limiter_flag::directions);
        settings.note_sent(blocks);
    }
    return Step::wait;
}

template <class Block>
Step wait_for_update(LimiterCall<Block>& call, Block& block)
{
    // `Enable` isn't looked at here: the list on its way is answered first, and `limit` deals with
    // the fall afterwards.
    call.after_list(limiting, error::parameter_list_failed);
    // A request that came in during the list keeps `UpdateDone` false, since the drive doesn't
    // have its values yet.
    block.UpdateDone = block.State == limiting && !edge::waits(block.UpdateLatch);
    return Step::wait;
}

template <class Block>
Step limit(LimiterCall<Block>& call, Block& block)
{
    if (!call.enabled())
        return call.leave();
    // Shown before a request is taken, so that the outputs are fresh in the call that starts an
    // update too.
    call.show_status(every_flag);
    return edge::take(block.UpdateLatch) ? call.go(updating) : Step::wait;
}

template <class Settings, class Block>
Step step(LimiterCall<Block>& call, Block& block)
{
    switch (block.State) {
    case idle_state: return begin(call, block);
    case bending:
    case updating: return send<Settings>(call, block);
    // The limiter is on before the status is set up, the other way round than in `MC_LimitLoad`.
    case waiting_for_limiter: return call.after_list(cyclic_setup::read, error::parameter_list_failed);
    case waiting_for_update: return wait_for_update(call, block);
    case limiting: return limit(call, block);
    // Runs on even if `Enable` falls. The limits are bent already, and `limit` then starts the
    // restoration.
    default: return call.set_up_status(limiting);
    }
}

template <class Settings>
void run_whole_limiter(typename Settings::Block& block, uint16_t fb_id)
{
    unless_idle(block, [&block, fb_id] {
        // Done before the step and in whatever state it finds, so that an edge during a list waits
        // for `limit` instead of being lost.
        edge::note_request(block.UpdateLatch, block.Update, block.UpdateDone);
        LimiterCall call(block, fb_id);
        call.shows(block.Limiting, block.UpdateDone);
        call.run_limiter([&] { return step<Settings>(call, block); });
    });
}

} // namespace
} // namespace motion_library

// Each limit reads a variable with the given torque, or the parameter whose ID is not 0.
void MC_KQ_LimitLoad(MC_KQ_LimitLoad_typ* block)
{
    using namespace motion_library;
    run_whole_limiter<FourLimits>(*block, fb_id::MC_KQ_LimitLoad);
}

// Bends only the two accelerating limits, each to the result of a curve over the actual position.
// The braking limits keep their source.
void MC_KQ_LimitLoadCam(MC_KQ_LimitLoadCam_typ* block)
{
    using namespace motion_library;
    run_whole_limiter<TwoProfiles>(*block, fb_id::MC_KQ_LimitLoadCam);
}
