// MC_KQ_AutCommand: shows the automat's state and passes the edges of its inputs on as commands.

#include "cam/automat/automat_run.h"
#include "cam/automat/data_writer.h"
#include "frame/drive_block_modes.h"
#include "frame/unit_conversion.h"
#include "single_axis/moves/limits.h"

namespace motion_library::automat
{

namespace
{

using Block = MC_KQ_AutCommand_typ;
using Call = BlockCall<Block>;

// These values share block.State with the states of automat_run.h, such as watching and halting,
// so a new one must not collide with a state that step() also handles.
enum : uint8_t
{
    creating = 30,
    create_answer
};

/// The word that the drive packs, one byte for each value.
struct StatusWord
{
    // The order of the members follows the second operands 0, 8 and 16 in status_bytes. The four
    // bytes are also the size that set_up_values() asks for, so the struct, the wires and the
    // cyclic read have to change together.
    uint8_t status, state, cam_type, unused;
};

// clang-format off
constexpr Wire status_bytes[] = {
    {dfx::bit::parid_input1, Slot::automat_status}, {dfx::bit::parid_input2, Slot::automat_actual_state},
    {dfx::bit::parid_input3, Slot::automat_actual_cam_type},
    {dfx::bit::operand_a1, 0xFF}, {dfx::bit::operand_b1, 0}, {dfx::bit::operand_a2, 0xFF}, {dfx::bit::operand_b2, 8},
    {dfx::bit::operand_a3, 0xFF}, {dfx::bit::operand_b3, 16}, {dfx::bit::mode, wiring::pack_inputs}};
// clang-format on
constexpr DriveBlockRow status_block[] = {{DriveBlockKind::bit, 1, status_bytes}};

// Pairs each command latch with its input, and serves three uses: noting edges, dropping commands
// and filtering latches while the block is idle. A new command has to be added here, or it would
// miss all three.
template <class Visit>
void for_each_command(Block& block, Visit visit)
{
    visit(block.StartLatch, block.Start);
    visit(block.HaltLatch, block.Halt);
    visit(block.RestartLatch, block.Restart);
    visit(block.StopLatch, block.Stop);
    visit(block.LockLatch, block.SetLock);
    const bool set[] = {block.SetSignal1, block.SetSignal2, block.SetSignal3, block.SetSignal4};
    const bool reset[] = {block.ResetSignal1, block.ResetSignal2, block.ResetSignal3, block.ResetSignal4};
    for (size_t i = 0; i < std::size(set); ++i) {
        visit(block.SetLatch[i], set[i]);
        visit(block.ResetLatch[i], reset[i]);
    }
}

void drop_commands(Block& block)
{
    for_each_command(block, [](uint8_t& latch, bool) { edge::take(latch); });
}

uint8_t waiting_signals(const uint8_t (&latches)[4])
{
    uint8_t signals = 0;
    // Bit i stands for signal i + 1. With the first and third latch waiting the result is 1 | 4 =
    // 5.
    for (size_t i = 0; i < std::size(latches); ++i)
        signals |= edge::waits(latches[i]) << i;
    return signals;
}

// ---- From `Enable` to `Valid`

Step begin(Call& call, Block& block)
{
    if (!call.axis_initialised())
        return Step::wait;
    // watch() takes a token other than 0 as a movement of this block. One left from an earlier
    // `Enable` would make it report an abort or a drive error for a movement that this run never
    // started.
    block.StartToken = 0;
    block.LockSent = false;
    // The deceleration is converted once for each `Enable`. A later change of the input has no
    // effect on starts and halts until the block is enabled again.
    block.DriveDeceleration = to_drive_speed(call.object().modulo, block.Deceleration);
    CopyDecelLimit(block.SlaveLatch, block.DriveDeceleration);
    return call.go(creating);
}

// Books a drive block that packs three byte values into one parameter, so that they share one
// cyclic entry. Until both the list and the booking are there it waits and tries again with the
// next call.
Step create_status_block(Call& call, Block& block)
{
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    DriveBlocks blocks(block.SlaveLatch, call.fb_id(), status_block);
    // A failed booking without an error code only means "not yet"; with a code it ends the block.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? call.fail(booking.error) : Step::wait;
    block.StatusParID = blocks(dfx::bit::result_value1);
    blocks.create_all(list);
    // With nothing to create there is no answer to wait for, so the state that takes the answer is
    // left out.
    if (list.count() == 0)
        return call.go(cyclic_setup::read);
    return call.send(list, ListKind::setup_no_shadows, create_answer, with_drive_blocks);
}

// Asks for two cyclic values: the packed word at StatusParID and the 16-bit cam index, which does
// not fit into that word. The mark taken here is what the state fresh_values compares with before
// watch() may run, so that `Valid` does not come with values from before this setup.
Step set_up_values(Call& call, Block& block)
{
    CyclicReadRequest request = read_request(call);
    request.entry[0] = {
        .parId = block.StatusParID, .size = sizeof(StatusWord), .valueOffset = &block.StatusOffset};
    request.entry[1] =
        automat_read<uint16_t>(block.SlaveLatch, Slot::automat_actual_cam_index, block.CamIndexOffset);
    block.CyclicMark = cyclic_mark(block.SlaveLatch);
    return set_up_reading(call, request, fresh_values);
}

/// Returns false when the drive has been restarted since the block was last called.
bool show_values(Block& block)
{
    // A missing value makes step() end the block with connection_lost, before the outputs are
    // touched.
    const auto word = cyclic_value<StatusWord>(block.SlaveLatch, block.StatusParID, block.StatusOffset);
    if (!word)
        return false;
    // A stopped automat shows neither InCam nor InCompensation, and both indices become 0,
    // whatever the drive still holds in the other bytes.
    const bool exists = word->status != automat_status::stopped;
    block.AutStatus1 = word->status == automat_status::standby;
    block.AutStatus3 = word->status == automat_status::running;
    block.InCam = exists && word->cam_type == 0;
    block.InCompensation = exists && word->cam_type != 0;
    block.ActualStateIndex = exists ? word->state : 0;
    block.ActualCamDataIndex =
        exists
            ? automat_value<uint16_t>(block.SlaveLatch, Slot::automat_actual_cam_index, block.CamIndexOffset)
            : 0;
    return true;
}

// ---- Commands

/// Returns 0, or why the commands that wait can't be sent.
uint16_t refusal(const Block& block, bool has_signals)
{
    // Checks the axis state first, then the data, then the lock mode; with several reasons the
    // first one is reported. Commands that don't wait are not checked, so a wrong LockMode does no
    // harm until SetLock rises.
    const McObj& slave = object_of(block.SlaveLatch);
    const bool starts = edge::waits(block.StartLatch);
    const bool restarts = edge::waits(block.RestartLatch);
    const bool coupled = is_coupled_by_block(slave.axisState) || slave.axisState == state_cam_approach;
    // Only the high byte of axisState is compared, so this covers every state that shares it. When
    // the automat has the axis, watch() has already sent the stop to halt(); here the axis is
    // synchronised by something else.
    const bool synchronised = slave.axisState >> 8 == plcopen_state::synchronized_motion;
    if ((starts && !may_start(slave)) ||
        (restarts && (slave.axisState != state_standstill || slave.automatOfCoupling)) ||
        ((has_signals || edge::waits(block.LockLatch)) && coupled) ||
        (edge::waits(block.StopLatch) && synchronised))
        return error::axis_state_not_allowed;
    if ((starts || restarts) && !has_user_data(slave))
        return error::automat_data_not_initialized;
    return edge::waits(block.LockLatch) && block.LockMode > automat_lock::until_action
               ? error::input_parameter_invalid
               : 0;
}

// Puts all waiting commands except a halt into one list. Each early Step::wait leaves the latches
// as they are, so the next call builds the list afresh from the same commands.
Step send_pending_commands(Call& call, Block& block)
{
    const bool starts = edge::waits(block.StartLatch);
    const bool restarts = edge::waits(block.RestartLatch);
    if (starts || restarts) {
        if (const auto step = hindrance_by_master(call))
            return *step;
    }
    ParameterList list = call.list();
    if (!list)
        return Step::wait;
    const uint8_t set = waiting_signals(block.SetLatch);
    const uint8_t reset = waiting_signals(block.ResetLatch);
    if (const uint16_t error = refusal(block, (set | reset) != 0))
        return call.fail(error);

    const bool locks = edge::waits(block.LockLatch);
    AutomatList automat(list, call.axis());
    if (locks)
        add_lock(automat, call.axis(), block.LockMode, starts || restarts);
    std::optional<ShiftReset> shifts;
    // An empty result means that the shifts can't be reset yet, and the start has to wait with
    // them. A restart leaves the shifts alone.
    if (starts && !(shifts = ResetPhaseAndOffsetShift(&call.axis(), list)))
        return Step::wait;
    if (starts || restarts)
        add_start(automat, call.axis(), starts ? ncSTART : automat_restart, block.DriveDeceleration);
    if (edge::waits(block.StopLatch))
        automat.command(ncSTOP);
    if (set != 0)
        automat.set_signals(set);
    if (reset != 0)
        automat.reset_signals(reset);

    // The stop of an automat that the axis does not follow is no movement: it is taken in every state.
    const Step step = send_commands(call, list, starts || restarts ? ListKind::movement : ListKind::setup,
                                    starts || restarts);
    // The latches may be dropped only once the list is really on its way. Dropping them earlier
    // would lose the commands when the list has to be built again.
    if (!was_sent(block))
        return step;
    if (shifts)
        note_shift_reset(&call.axis(), *shifts);
    // watch() turns this into LockDone when it runs again, that is after the answer to the list
    // has been taken.
    block.LockSent = locks;
    drop_commands(block);
    return step;
}

// Runs while no list is under way and decides what the waiting edges lead to: an error, a halt, or
// a common list. Losing `Enable` comes before everything else.
Step watch(Call& call, Block& block)
{
    McObj& slave = call.object();
    if (!call.enabled())
        return shut_down(call);
    block.Valid = true;
    // The exchange makes the mark count once. If SetLock has risen again in the meantime, LockDone
    // stays false until that newer lock has been sent.
    if (std::exchange(block.LockSent, false))
        block.LockDone = !edge::waits(block.LockLatch);
    if (block.StartToken != 0 && slave.axisState == state_error_stop)
        return call.fail(error::drive_error);
    if (block.StartToken != 0 && !is_commanded(slave, call.fb_id(), block.StartToken))
        return call.aborted();

    const bool halts = edge::waits(block.HaltLatch);
    const bool stops = edge::waits(block.StopLatch);
    // Adds four truth values. Start and Halt in the same call give 2 and are refused, while
    // signals and the lock may accompany one movement.
    const int movements = edge::waits(block.StartLatch) + edge::waits(block.RestartLatch) + halts + stops;
    const uint8_t set = waiting_signals(block.SetLatch);
    const uint8_t reset = waiting_signals(block.ResetLatch);
    // Setting signal 2 and resetting signal 2 gives 2 & 2 = 2 and is refused; setting signal 1 and
    // resetting signal 2 gives 1 & 2 = 0 and is allowed.
    if (movements > 1 || (set & reset) != 0)
        return call.fail(error::multiple_commands_not_possible);
    if ((halts || stops) && automat_has_axis(slave))
        return call.go(halting);
    if (halts)
        return call.fail(error::axis_state_not_allowed);
    // Only the stop is taken here. A lock or signal that waits beside it keeps its latch and is
    // sent with the next call.
    if (stops && !is_real(call.axis()) && slave.axisState >> 8 != plcopen_state::synchronized_motion) {
        edge::take(block.StopLatch); // nothing to stop
        return Step::wait;
    }
    const bool has_entries = movements != 0 || (set | reset) != 0 || edge::waits(block.LockLatch);
    return has_entries ? send_pending_commands(call, block) : Step::wait;
}

// Brings the axis out of the automat. Halt and Stop share this way, but a stop on a real axis also
// sends ncSTOP to the automat in the same list.
Step halt(Call& call, Block& block)
{
    const Step step = send_halt(call, [&](ParameterList& list) {
        add_halt(list, call.axis(), block.DriveDeceleration);
        if (edge::waits(block.StopLatch) && is_real(call.axis()))
            AutomatList(list, call.axis()).command(ncSTOP);
    });
    // While the state is still halting the list may be built again, and the lambda then needs
    // StopLatch once more. So the latches are taken only after send_halt() has moved on.
    if (block.State != halting) {
        edge::take(block.HaltLatch);
        edge::take(block.StopLatch);
    }
    return step;
}

Step step(Call& call, Block& block)
{
    // Once `Valid` is set the values are refreshed in the answer and halting states too, not just
    // in watching.
    if ((block.Valid || block.State == watching) && !show_values(block))
        return call.fail_at_once(error::connection_lost);
    switch (block.State) {
    case idle_state: return begin(call, block);
    case creating: return create_status_block(call, block);
    case create_answer: return call.after_list(cyclic_setup::read, error::input_parameter_invalid);
    case fresh_values:
        return every_record_served(block.SlaveLatch, block.CyclicMark) ? call.go(watching) : Step::wait;
    case watching: return watch(call, block);
    case command_answer:
    case start_answer: return take_command_answer(call);
    case halting: return halt(call, block);
    case halt_answer: return take_halt_answer(call);
    case coming_to_rest: return come_to_rest(call);
    // The remaining states are those of the cyclic setup, which create_status_block() and
    // create_answer lead into.
    default: return set_up_values(call, block);
    }
}

} // namespace
} // namespace motion_library::automat

void MC_KQ_AutCommand(MC_KQ_AutCommand_typ* block)
{
    using namespace motion_library;
    using automat::drop_commands, automat::for_each_command;
    if (is_idle(*block)) {
        // An input that rises while the block is idle counts at the next `Enable`; one that has stayed set does not.
        for_each_command(*block, [](uint8_t& latch, bool input) { latch = input ? latch : 0; });
        return;
    }
    // The lock and the start pair are treated on their own first; the loop below then visits the
    // same latches again with the inputs already noted.
    edge::note_request(block->LockLatch, block->SetLock, block->LockDone);
    note_start(*block, block->Start, block->Restart);
    for_each_command(*block, edge::note);
    run_block(*block, automat::run_rules<MC_KQ_AutCommand_typ>(fb_id::MC_KQ_AutCommand), automat::step,
              block->AutStatus3, block->AutStatus1, block->LockDone, block->InCam, block->InCompensation);
    // show_values() writes the indices only while it runs, so without this line the last ones
    // would stay visible after an error or a lost `Enable`.
    if (!block->Valid)
        block->ActualStateIndex = block->ActualCamDataIndex = 0;
    if (has_ended(*block)) // no command outlives the block
        drop_commands(*block);
}
