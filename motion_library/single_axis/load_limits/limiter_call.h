/// What the three load limits do alike: they read the limiter's status in every cycle, put the limiter back before they
/// end, and give back their share of it on every way out.
#pragma once

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "single_axis/load_limits/limiter.h"
#include "single_axis/motor.h"

#include "function_block_ids.h"
#include "parameter_ids.h"

namespace motion_library
{

/// The states of all three blocks, beside those of `cyclic_setup`.
namespace limiter_state
{
inline constexpr uint8_t bending = 13;
inline constexpr uint8_t waiting_for_limiter = 14;
inline constexpr uint8_t limiting = 15;
inline constexpr uint8_t restoring = 16;
inline constexpr uint8_t waiting_for_restoration = 17;
inline constexpr uint8_t leaving = 18;
} // namespace limiter_state

/// The variables in the drive that hold limits. `MC_LimitLoad` and `MC_KQ_LimitLoad` have the same ones.
inline constexpr DriveBlockRow limit_variables[] = {
    {.kind = DriveBlockKind::var, .booked_as = fb_id::MC_LimitLoad}};

/// Returns whether a value can be the limit of a torque.
inline bool is_torque_limit(float torque) { return torque >= 0 && std::isfinite(torque); }

template <class Block>
class LimiterCall : public BlockCall<Block>
{
    using Base = BlockCall<Block>;

public:
    using Base::axis;
    using Base::block;
    using Base::object;

    LimiterCall(Block& block, uint16_t fb_id)
        : Base(block, {.fb_id = fb_id,
                       .on_disable = OnDisable::own_way,
                       .halt_state = limiter_state::restoring,
                       .must_halt = has_bent_limiter})
    {}

    /// Does the whole call. `step` has all states but those of the way out.
    template <class StepFunction>
    void run_limiter(StepFunction step)
    {
        this->run([&] {
            if (share_is_void(object(), block.Share))
                return this->fail_at_once(error::connection_lost);
            switch (block.State) {
            case limiter_state::leaving: return leave();
            case limiter_state::restoring: return restore();
            case limiter_state::waiting_for_restoration: return wait_for_restoration();
            default: return step();
            }
        });
        if (has_ended(block))
            give_back_share();
    }

    /// Returns false when the block can't begin on its axis, and has dealt with that.
    bool axis_has_limiter()
    {
        if (!this->ready(check::initialised))
            return false;
        if (!has_torque_limiter(axis()))
            this->fail(error::axis_type_not_supported);
        return has_torque_limiter(axis());
    }

    /// Returns whether another block has one of these parts of the limiter.
    bool is_taken(uint8_t flags) const { return (object().loadLimitFlags & ~block.Share.flags & flags) != 0; }

    /// Takes the way out when `Enable` has fallen.
    Step leave()
    {
        if (has_bent_limiter(block))
            return this->go(limiter_state::restoring);
        give_back_share();
        return this->go(idle_state);
    }

    /// Sends a list, and returns whether the manager has accepted it. Else the block stays in its state or has failed.
    bool sent(ParameterList& list, uint8_t waiting_state)
    {
        this->send(list, ListKind::setup_no_shadows, waiting_state, with_drive_blocks);
        return block.State == waiting_state;
    }

    /// Runs the three states that set up the status. Without `trigger_held` the block leaves them.
    Step set_up_status(uint8_t next_state, bool trigger_held = true)
    {
        CyclicReadRequest request = read_request(*this);
        request.triggerHeld = trigger_held;
        request.entry[0] = {.parId = parid::torque_limiter_status,
                            .size = sizeof(uint16_t),
                            .valueOffset = &block.ValueOffset};
        return set_up_reading(*this, request, next_state, limiter_state::leaving);
    }

    /// Shows that the limits are in force, and whether one of those in `mask` holds the torque back.
    void show_status(uint8_t mask)
    {
        const auto status = cyclic_value<uint16_t>(&axis(), parid::torque_limiter_status, block.ValueOffset);
        block.Active = true;
        block.Limiting = (status.value_or(0) & mask) != 0;
    }

private:
    static bool has_bent_limiter(const Block& own)
    {
        return (own.Share.flags & limiter_flag::directions) != 0;
    }

    void give_back_share() { give_back(block.AxisLatch, block.Share); }

    Step restore()
    {
        block.Active = block.Limiting = false;
        ParameterList list = this->list();
        if (!list)
            return Step::wait;
        if constexpr (requires { block.ModeLatch; }) {
            if (block.ModeLatch == load_limit_mode::add_feed_forward)
                add_feed_forward(list, false);
        }
        add_restoration(list, object(), block.Share);
        sent(list, limiter_state::waiting_for_restoration);
        return Step::wait;
    }

    Step wait_for_restoration()
    {
        // The share goes before the list lock, so that the next block's list knows whether it is the last one.
        const ListAnswer answer = list_answer(&axis());
        if (answer == ListAnswer::pending)
            return Step::wait;
        if (answer == ListAnswer::done)
            give_back_share();
        this->take_answer();
        return answer == ListAnswer::done ? this->halted() : this->fail(error::parameter_list_failed);
    }
};

} // namespace motion_library
