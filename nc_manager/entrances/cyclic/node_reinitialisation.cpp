/*
 * Moves one node through the steps that bring it back into operation, one step per call. The usual
 * path is begin, look_for_drive, read_boot_state, choose_start, post_start, start_runs and back to
 * begin. Reading the boot state and the start itself run in the idle task; meanwhile the step
 * waits for idle_request to be answered or for startup_lock to be released. A new request sends
 * the node back to begin from whatever step it is in.
 */
#include "core/state/startup_steps.h"

#include "actions.h"
#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/state/network_trace.h"
#include "core/state/object_parts.h"
#include "entrances/cyclic/node_reinitialisation.h"

#include <cstdlib>

namespace nc_manager
{
namespace
{

// Five times the cycles per 100 ms: with a 2 ms cycle that is 50 cycles, hence 250.
uint16_t half_a_second(const drive_node& node) { return 5 * node.cycles_per_100ms; }

bool is_requested(const drive_node& node) { return node.reinit.request != reinit_request::none; }

bool drive_answers(drive_node& node)
{
    return plk_state::allows_acyclic(get_plState_and_write_change_into_net_trace(node));
}

void start_from(node_reinit& reinit, uint16_t kind)
{
    reinit.start_kind = kind;
    reinit.step = reinit_step::post_start;
}

void look_again_later(drive_node& node)
{
    node.reinit.countdown = half_a_second(node);
    node.reinit.step = reinit_step::look_for_drive;
}

void begin(global_block& manager, drive_node& node)
{
    node_reinit& reinit = node.reinit;
    // The step repeats until TestCommandNcMod reports nothing more; the commands may be forgotten
    // only then.
    if (TestCommandNcMod(manager, node))
        return;
    forget_commands(manager, node);
    if (!is_requested(node)) {
        look_again_later(node);
    } else if (reinit.action == ncINIT_WITHOUT_DOWNLOAD) {
        start_from(reinit, startup_step::boot_state);
    } else if (node.network_initialised) {
        start_from(reinit, startup_step::ready);
    } else {
        reinit.countdown = 0;
        reinit.step = reinit_step::look_for_drive;
    }
}

void look_for_drive(const global_block& manager, drive_node& node)
{
    node_reinit& reinit = node.reinit;
    // A countdown of 250 passes 250 cycles, and the next one looks for the drive. It then stays at
    // 0, so without a request a missing drive is looked for in each further cycle.
    if (reinit.countdown != 0) {
        --reinit.countdown;
        return;
    }
    if (drive_answers(node)) {
        if (postIdleMessage(manager, idle_job::read_boot_state, &node) != 0)
            return; // the FIFO is full: next cycle
        reinit.idle_request = idle_request::posted;
        reinit.step = reinit_step::read_boot_state;
        return;
    }
    node.burnt_boot_loader.burns = node.burnt_system.burns = 0; // another drive may come
    if (is_requested(node))
        start_from(reinit, startup_step::boot_state);
}

void drive_is_back(drive_node& node)
{
    if (!node.startup_lock) {
        node.node_ready = 1;
        // Without channels nobody else shows it in the axes.
        if (node.drive_channels == 0)
            for (unsigned channel = 0; channel < channels_per_node; ++channel)
                axis_structure(axis_of(node, channel)).network.ready = 1;
    }
    node.reinit.step = reinit_step::choose_start;
}

void take_boot_state(drive_node& node)
{
    if (node.reinit.idle_request != idle_request::answered)
        return;
    if (node.boot_state != 0) {
        drive_is_back(node);
        return;
    }
    // look_again_later sets the step first; for a requested start start_from then overrides it, so
    // this order matters.
    look_again_later(node);
    if (is_requested(node))
        start_from(node.reinit, startup_step::boot_state);
}

// A drive whose system runs is taken up where the manager got to with it: ready needs just the
// parameters, a step before cyclic_operation goes back to boot_loader, and any other repeats
// cyclic_operation.
uint16_t kind_for_running_drive(int16_t reached_step)
{
    if (reached_step == startup_step::ready)
        return startup_step::parameters_only;
    return reached_step < startup_step::cyclic_operation ? startup_step::boot_loader
                                                         : startup_step::cyclic_operation;
}

// The boot state selects the kind of start, which stays set even if the node is held back at the
// end. A held-back node leaves wait_for_request when its drive stops answering or a request is
// made.
void choose_start(drive_node& node)
{
    node_reinit& reinit = node.reinit;
    switch (node.boot_state) {
    case boot_state::operating_system: start_from(reinit, kind_for_running_drive(node.net_init_step)); break;
    case boot_state::boot_loader:
        node.net_init_step = startup_step::boot_loader;
        start_from(reinit, startup_step::identification);
        break;
    default:
        node.net_init_step = startup_step::boot_state;
        start_from(reinit, startup_step::boot_state);
        break;
    }
    // A drive that only lost its connection is taken back in any case.
    if (node.settings.automatic_startup_off && !is_requested(node) &&
        reinit.start_kind != startup_step::parameters_only)
        reinit.step = reinit_step::wait_for_request;
}

/// Whoever has requested the start holds the lock already. A request that comes just now has to begin anew.
void post_start(const global_block& manager, drive_node& node)
{
    node_reinit& reinit = node.reinit;
    // Only a lock taken here may be given back when posting fails; one held by the requester
    // stays. In both cases the step is kept and tried again in the next cycle.
    const bool requested = reinit.request == reinit_request::running;
    if (!requested && !sem_alloc(node.startup_lock, manager.command_locks))
        return;
    if (postIdleMessage(manager, idle_job::network_init, &node, reinit.start_kind) != 0) {
        if (!requested)
            node.startup_lock = 0;
        return;
    }
    if (reinit.start_kind != startup_step::ready && reinit.start_kind != startup_step::parameters_only)
        NetworkInit_ResetUserStatusNcMod(node);
    set_net_phase(node, net_phase::requested);
    reinit.step = reinit_step::start_runs;
}

/// The lock is free again when the idle task has ended the start, with or without success.
void await_start(drive_node& node)
{
    if (node.startup_lock)
        return;
    node.reinit.step = reinit_step::begin;
    node.reinit.countdown = half_a_second(node);
}

void wait_for_request(drive_node& node)
{
    if (drive_answers(node))
        return;
    node.node_ready = 0;
    node.reinit.countdown = 0;
    node.reinit.step = reinit_step::look_for_drive;
}

} // namespace

void TcNetInitFunction(global_block& manager, drive_node& node)
{
    node_reinit& reinit = node.reinit;
    // Checked before the switch, so whatever step was reached is abandoned and begin runs in the
    // same cycle. Turning made into running keeps this from happening again in the next one.
    if (reinit.request == reinit_request::made) {
        reinit.step = reinit_step::begin;
        take_out_of_operation(manager, node, net_phase::requested);
        reinit.request = reinit_request::running;
    }
    switch (reinit.step) {
    case reinit_step::begin: begin(manager, node); break;
    case reinit_step::look_for_drive: look_for_drive(manager, node); break;
    case reinit_step::read_boot_state: take_boot_state(node); break;
    case reinit_step::choose_start: choose_start(node); break;
    case reinit_step::post_start: post_start(manager, node); break;
    case reinit_step::start_runs: await_start(node); break;
    case reinit_step::wait_for_request: wait_for_request(node); break;
    // This branch ends in at_rest, which has no case here: the node then stays still until a
    // request is made or the step is set from elsewhere.
    case reinit_step::end_commands:
        take_out_of_operation(manager, node, net_phase::requested);
        reinit.step = reinit_step::commands_ending;
        break;
    case reinit_step::commands_ending:
        if (!TestCommandNcMod(manager, node)) {
            forget_commands(manager, node);
            reinit.step = reinit_step::at_rest;
        }
        break;
    default: break;
    }
}

void TK_begin_net_init(global_block& manager, drive_node& node)
{
    node_reinit& reinit = node.reinit;
    // Traces just jumps of more than 10, in either direction: 20 to 25 passes unrecorded, 20 to 40
    // is entered. The comparison comes before the step runs, so a change shows up one call later.
    if (std::abs(reinit.step - reinit.traced_step) > 10)
        write_info_net_trace_pardat4B(node, trace_scope::node, 0, 0, trace_info::reinit_step, reinit.step);
    reinit.traced_step = reinit.step;
    TcNetInitFunction(manager, node);
}

} // namespace nc_manager
