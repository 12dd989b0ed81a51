/// What the two torque blocks do alike: they read the drive's status word in every cycle, watch their axis, and end torque
/// control with a list of their own before they show an error.
#pragma once

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "single_axis/motor.h"
#include "single_axis/moves/movement_entries.h"
#include "single_axis/torque/torque_lists.h"

namespace motion_library
{

/// The states of both blocks, beside those of `cyclic_setup`.
namespace torque_state
{
inline constexpr uint8_t sending = 30;
inline constexpr uint8_t waiting_for_start = 31;
inline constexpr uint8_t running = 100;
inline constexpr uint8_t ending = 110;
inline constexpr uint8_t waiting_for_end = 111;
} // namespace torque_state

template <class Block>
class TorqueCall : public BlockCall<Block>
{
    using Base = BlockCall<Block>;

public:
    using Base::axis;
    using Base::block;
    using Base::object;

    TorqueCall(Block& block, uint16_t fb_id)
        : Base(block, {.fb_id = fb_id,
                       .on_disable = OnDisable::own_way,
                       .halt_state = torque_state::ending,
                       .must_halt = [](const Block& own) { return own.Engaged; }})
    {}

    void keep(const TorqueValues& values)
    {
        block.DriveTorque = values.torque;
        block.DriveRamp = values.ramp;
        block.DriveAcceleration = values.acceleration;
        block.EndDeceleration = values.end_deceleration;
    }

    /// Runs the three states that set up the status word.
    Step set_up_status(uint16_t par_id, bool as_movement)
    {
        CyclicReadRequest request = read_request(*this);
        request.triggerHeld = HasExecute<Block> || this->enabled();
        request.asMovement = as_movement;
        request.entry[0] = {.parId = par_id, .size = sizeof(uint16_t), .valueOffset = &block.ValueOffset};
        return set_up_reading(*this, request, torque_state::sending);
    }

    /// Returns false when the block has lost its axis, and has dealt with that.
    bool has_control(uint32_t conditions)
    {
        if (!this->ready(conditions))
            return false;
        const bool has_axis = block.State == torque_state::running ? this->commands() : this->owns_axis();
        if (object().axisState == state_error_stop)
            this->fail(error::continuous_movement_not_possible);
        else if (!has_axis || this->stopped())
            this->aborted();
        else
            return true;
        return false;
    }

    /// Returns the status word, or nothing when the drive has restarted since the set-up; the block has ended then.
    /// The word is up to a rotation of the records old: outside torque control it tells of what a move has just ended.
    std::optional<uint16_t> read_status(uint16_t par_id)
    {
        const std::optional<uint16_t> status = cyclic_value<uint16_t>(&axis(), par_id, block.ValueOffset);
        if (!status) {
            this->fail_at_once(error::connection_lost);
            return std::nullopt;
        }
        const uint16_t word = object().axisState == state_torque_control ? *status : 0;
        block.Active = (word & torque_status::active) != 0 && this->commands();
        return word;
    }

    /// Returns whether the status word is newer than the block's last start or change of the torque.
    bool status_is_settled()
    {
        if (block.Settling && every_record_served(&axis(), block.CyclicMark))
            block.Settling = false;
        return !block.Settling;
    }

    /// Returns whether the status word says that the torque is reached, and is newer than the torque.
    bool torque_reached(uint16_t status)
    {
        return status_is_settled() && (status & torque_status::torque_reached) != 0;
    }

    /// Sends a list that sets up or changes torque control. The block has control, and has claimed the axis or commands it.
    Step send_torque_list(ParameterList& list, uint8_t waiting_state)
    {
        const Step step = this->send(list, ListKind::movement, waiting_state, with_drive_blocks);
        block.Engaged |= block.State == waiting_state;
        return step;
    }

    /// Waits for the answer to a list with which the block takes the axis.
    Step wait_for_start()
    {
        switch (this->take_start_answer(state_torque_control)) {
        case StartAnswer::pending: return Step::wait;
        case StartAnswer::list_error: return list_failed();
        case StartAnswer::taken_over: return this->aborted();
        case StartAnswer::error_stop: return this->fail(error::continuous_movement_not_possible);
        case StartAnswer::confirmed: break;
        }
        return run_on();
    }

    /// Goes on after the drive has taken a list.
    Step run_on()
    {
        block.CyclicMark = cyclic_mark(&axis());
        return this->go(torque_state::running);
    }

    /// The block takes the axis without a list: the drive has all its values. It has control, and the list's locks.
    Step confirm_without_list(const ParameterList& list)
    {
        this->claim(list, state_torque_control);
        if (!confirm_command(object(), this->fb_id(), block.Token, state_torque_control))
            return Step::wait;
        block.Engaged = true;
        return run_on();
    }

    Step list_failed()
    {
        void_torque_shadows(axis());
        return this->fail(error::parameter_list_failed);
    }

    /// Sends the list that ends torque control: the state `ending`.
    Step send_end()
    {
        ParameterList list = this->list();
        if (!list || !has_control(0))
            return Step::wait;
        add_end_of_torque(list, axis(), block.EndDeceleration);
        // What ran when the block took the axis goes on until the torque starts, and has nobody else to end it.
        const bool may_wait_for_start = !HasExecute<Block> && this->commands() && !block.Active;
        if (may_wait_for_start && axis().movement.subject != movement::none)
            add_limited_halt(list, axis(), block.EndDeceleration);
        return this->send(list, ListKind::setup, torque_state::waiting_for_end, with_drive_blocks);
    }

    /// Waits for the answer to that list: the state `waiting_for_end`.
    Step wait_for_end()
    {
        const AxisLock lock(&axis());
        const ListAnswer answer = lock ? this->take_answer() : ListAnswer::pending;
        if (answer == ListAnswer::pending)
            return Step::wait;
        if (answer != ListAnswer::done)
            return list_failed();
        if (this->commands())
            object().plcopen.CommandedVelocity = 0;
        this->release(lock);
        if (!trigger_of(block))
            return this->halted();
        if constexpr (HasEnableLatch<Block>)
            block.EnableFell = false; // no torque comes back by itself after a short fall of `Enable`
        return this->aborted();
    }
};

} // namespace motion_library
