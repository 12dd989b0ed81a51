/// The states that all couplings go through, and what the parts of their frame share.
#pragma once

#include "coupling/coupling_kind.h"
#include "frame/block_frame.h"

#include <algorithm>
#include <optional>

namespace motion_library::coupling
{

/// 2 to 10 belong to the machines that set up the master's transfer and the cyclic data.
enum State : uint8_t
{
    claiming = 1,
    sending_application = 11,
    application_answer,
    sending_approach,
    approach_answer,
    approaching,
    asking_master,
    master_answer,
    sending_program,
    program_answer,
    start_failed, ///< waits until the drive tells whether the slave moves

    first_values = 30, ///< the drive has the program; the cyclic values are older
    coupled,
    values_before_take_over, ///< the cyclic values are older than the last list, which may be another instance's
    taking_over,
    change_answer,
    claiming_change_answer,
    next_values,
    asking_master_again,
    master_answer_again,
    claiming_change,

    running_out = 200,
    run_out_answer,
    halting,
    halt_answer,
    stopping,
    coming_to_rest,
    running_to_rest ///< after the block's own end
};

template <class Hooks>
using Call = BlockCall<typename Hooks::Block>;

/// Ends the block's command, and with it the coupled state of a slave that it still commands.
template <class Block>
void release_slave(BlockCall<Block>& call, const AxisLock& lock)
{
    if (call.commands())
        call.object().plcopen.CommandedVelocity = 0;
    call.release(lock);
}

/// Ends with an error for a slave that is in ErrorStop or at rest.
template <class Block>
Step release_and_fail(BlockCall<Block>& call, uint16_t error)
{
    const AxisLock lock(&call.axis());
    if (!lock)
        return Step::wait;
    release_slave(call, lock);
    return call.fail_at_once(error);
}

/// A slave and a master that follows it would outrun each other, faster and faster. Returns how a start ends or waits for that
/// reason, or nothing.
template <class Block>
std::optional<Step> hindrance_by_ring(BlockCall<Block>& call, const MasterLink& link)
{
    switch (link.is_led_by_slave()) {
    case Followers::none: return std::nullopt;
    case Followers::starting: return Step::wait;
    default: return call.fail(error::master_axis_missing);
    }
}

constexpr bool has_stage(const CouplingKind& kind, Stage stage)
{
    return std::ranges::find(kind.stages, stage) != kind.stages.end();
}

inline bool moves(const DRX40AXIS_typ& slave) { return slave.movement.subject != movement::none; }

} // namespace motion_library::coupling
