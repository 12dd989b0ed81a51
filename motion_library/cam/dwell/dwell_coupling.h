/// What the two dwell couplings share. Their automat waits in state 0, leads in in state 1, then dwells in 2 and moves in 3
/// by turns, and leads out in 4. Start and end requests wait in variables of the drive, which its drive blocks turn into
/// events and clear again.
#pragma once

#include "coupling/coupling.h"
#include "frame/unit_conversion.h"

#include "parameter_ids.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace motion_library::dwell
{

enum AutomatState : uint8_t
{
    waiting,
    leading_in,
    dwelling,
    moving,
    leading_out,
    state_count
};

enum Request : uint8_t
{
    update = 1,
    commands
};

inline constexpr auto start_request = dfx::var::variable0_i2;
inline constexpr auto end_request = dfx::var::variable0_i4;
inline constexpr auto end_request_by_parameter = dfx::var::variable1_i4;
inline constexpr auto never_set = dfx::var::variable2_i4;

inline constexpr uint16_t one = parid::function_block_constant_one;
inline constexpr uint16_t zero = parid::function_block_constant_zero;

// Modes of the drive blocks. That of LOGIC is its truth table.
inline constexpr uint16_t above = 4;
inline constexpr uint16_t at_or_above = 6;
inline constexpr uint16_t difference = 2;
inline constexpr uint16_t select_input = 1;
inline constexpr uint16_t while_event_lasts = 2;
inline constexpr uint16_t first_or_second = 0x000E;

/// Is 1 in the states in which the slave moves.
inline constexpr Wire in_motion[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                     {dfx::mux::max_selector_value, moving},
                                     {dfx::mux::parid_input1, one},
                                     {dfx::mux::parid_input3, one},
                                     {dfx::mux::mode, select_input}};

/// The event writers. The first notes an end request of a parameter, the next two clear both end requests when one is
/// served, and the last clears the start request while the automat is not waiting.
constexpr std::array<Wire, 13> request_writers(BlockParameter end_parameter_set, BlockParameter end_served,
                                               BlockParameter not_waiting)
{
    using namespace dfx::evwr;
    // clang-format off
    return {{{parid_event_input[0], end_parameter_set}, {parid_input[0], one},  {parid_output_value[0], end_request_by_parameter},
             {parid_event_input[1], end_served},        {parid_input[1], zero}, {parid_output_value[1], end_request},
             {parid_event_input[2], end_served},        {parid_input[2], zero}, {parid_output_value[2], end_request_by_parameter},
             {parid_event_input[3], not_waiting},       {parid_input[3], zero}, {parid_output_value[3], start_request},
             {mode[3], while_event_lasts}}};
    // clang-format on
}

constexpr CouplingKind kind_of(uint16_t fb_id, std::span<const uint16_t> start_states,
                               std::span<const Stage> stages)
{
    return {.fb_id = fb_id,
            .axis_state = state_cam_coupling,
            .start_states = start_states,
            .stages = stages,
            .automat_states = state_count,
            .errors = {.error_stop_at_answer = error::drive_error,
                       .start_at_rest = error::input_parameter_invalid,
                       .halt = error::drive_error}};
}

/// `Own` is the block. It has these, beside `kind`, `reads`, `drive_blocks` and `application`:
///
///     static uint16_t convert(Block&);                            // the inputs that only it has, or rounds its own way
///     static DwellShadow& shadow(const Block&);
///     static void add_event_sources(const Block&, AutomatList&);
///     static void add_states(const Block&, AutomatList&);         // from state 1 on
///     static void add_update(const Block&, AutomatList&);         // what may change of them, under the lock
///     static bool in_cam(const Block&, uint8_t state);
template <class Record, class Own>
struct Hooks : CouplingHooks<Record>
{
    using Block = Record;

    static constexpr uint16_t start_states[] = {state_standstill};
    static constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::application,
                                       Stage::program};

    // ---- Inputs

    static uint16_t convert_all(Block& block)
    {
        const MasterLink link = master_of(block);
        const ModuloRecord& slave = object_of(link.slave).modulo;
        block.DriveMasterSpeed = link.to_speed(block.MaxMasterSpeed);
        const bool valid = link.to_distance(block.LeadOutMasterDistance, block.DriveLeadOutMaster) &&
                           link.to_distance(block.DwellMasterDistance, block.DriveDwell) &&
                           to_drive_position(slave, block.LeadInSlaveDistance, block.DriveLeadInSlave) &&
                           to_drive_position(slave, block.LeadOutSlaveDistance, block.DriveLeadOutSlave) &&
                           std::isfinite(block.DriveMasterSpeed);
        if (const uint16_t error = Own::convert(block))
            return error;
        return valid ? 0 : error::input_parameter_invalid;
    }

    /// A command input that is set at `Enable` counts as an edge.
    static uint16_t take_inputs(Block& block)
    {
        block.UpdateLatch = 0;
        block.StartLatch = 0;
        block.EndLatch = 0;
        block.StartParIDLatch = block.StartCouplingParID;
        block.EndParIDLatch = block.EndCouplingParID;
        return convert_all(block);
    }

    static void notice(Block& block)
    {
        edge::note(block.UpdateLatch, block.UpdateParameters);
        edge::note(block.StartLatch, block.StartCoupling);
        edge::note(block.EndLatch, block.EndCoupling);
        if (!block.UpdateParameters || edge::waits(block.UpdateLatch))
            block.ParametersUpdated = false;
    }

    static float max_master_speed(const Block& block) { return block.DriveMasterSpeed; }

    // ---- Lists

    /// Wires the two parameters that may stand in for the command inputs.
    static void add_request_sources(const Block& block, const DriveBlocks& blocks, ParameterList& list,
                                    BlockParameter end_input, BlockParameter start_input)
    {
        const auto or_none = [&](uint16_t parameter) {
            return parameter != 0 ? parameter : blocks(never_set);
        };
        list.set_changed(blocks(end_input), or_none(block.EndParIDLatch), Own::shadow(block).endParId);
        list.set_changed(blocks(start_input), or_none(block.StartParIDLatch), Own::shadow(block).startParId);
    }

    static uint8_t after_motion(const Block& block) { return block.DriveDwell != 0 ? dwelling : moving; }

    static AutomatList& add_dwell_length(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::master_factor, std::max(block.DriveDwell, 1));
    }

    static AutomatList& add_lead_out_distances(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::master_distance, block.DriveLeadOutMaster)
            .set(aut::slave_distance, block.DriveLeadOutSlave);
    }

    static void add_lead_out(const Block& block, AutomatList& automat)
    {
        automat.state(leading_out).set(aut::cam, cam_index::point).set(aut::slave_factor, 0);
        add_lead_out_distances(block, automat.set(aut::compensation, compensation_mode::distances))
            .events({{automat_event::state_end, event_attribute::at_state_end, waiting}});
    }

    static void clear_requests(const DriveBlocks& blocks, ParameterList& list)
    {
        blocks.set(list, start_request, 0);
        blocks.set(list, end_request, 0);
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const MasterLink link = master_of(block);

        automat.lock(automat_lock::none).master(link.source());
        automat.set(aut::start_position,
                    link.start_position(block.DriveStartPosition - block.DriveLeadInMaster));
        automat.set(aut::start_mode, automat_start_mode::keep_grid)
            .set(aut::start_interval, link.start_interval());
        automat.set(aut::max_master_speed, link.max_speed(block.DriveMasterSpeed));
        Own::add_event_sources(block, automat);

        // The request only counts at the end of the state, which never comes: so it waits for the start position.
        automat.state(waiting).events({{both_next, at_once, leading_in, event_action::take_parameters},
                                       {start_position, at_once, waiting},
                                       {parameter_1, at_state_end, waiting}});
        Own::add_states(block, automat);

        if (Own::shadow(block).used != 0) { // a coupling that was aborted has sent no halt
            const DriveBlocks blocks = Own::drive_blocks(block);
            clear_requests(blocks, automat.list());
            blocks.set(automat.list(), end_request_by_parameter, 0);
        }
        automat.command(ncSTART);
        return 0;
    }

    static Wish watch(Block& block)
    {
        if (edge::waits(block.UpdateLatch)) {
            const uint16_t error = convert_all(block);
            return error != 0 ? Wish::halt(error) : Wish::list(update);
        }
        if (edge::waits(block.StartLatch) || edge::waits(block.EndLatch))
            return Wish::list(commands, ListKind::movement_no_shadows);
        return {};
    }

    /// Enters what follows the lock of an update.
    static void add_unlocked_update(const Block&, ParameterList&) {}

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        if (wanted == commands) {
            const DriveBlocks blocks = Own::drive_blocks(block);
            if (edge::waits(block.StartLatch))
                blocks.set(automat.list(), start_request, 1);
            if (edge::waits(block.EndLatch))
                blocks.set(automat.list(), end_request, 1);
            return 0;
        }
        // With a dwell, the new values begin after the next one.
        automat.begin_change(block.ConfirmedDwell > 0 ? automat_lock::until_action
                                                      : automat_lock::until_next_state);
        automat.set(aut::max_master_speed, master_of(block).max_speed(block.DriveMasterSpeed));
        Own::add_update(block, automat);
        add_lead_out_distances(block, automat.state(leading_out)).end_change();
        Own::add_unlocked_update(block, automat.list());
        return 0;
    }

    static void sent(Block& block, uint8_t wanted)
    {
        Own::shadow(block).used = 1;
        if (wanted == update)
            edge::take(block.UpdateLatch);
        if (wanted == commands) {
            edge::take(block.StartLatch);
            edge::take(block.EndLatch);
        }
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        if (wanted != commands)
            block.ConfirmedDwell = block.DriveDwell;
        if (wanted == update)
            block.ParametersUpdated = !edge::waits(block.UpdateLatch);
        return {};
    }

    static void halt(Block& block, AutomatList& automat)
    {
        CouplingHooks<Record>::halt(block, automat);
        clear_requests(Own::drive_blocks(block), automat.list());
    }

    // ---- Outputs

    static void show(Block& block, Phase phase)
    {
        const uint8_t state =
            phase == Phase::coupled
                ? automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset)
                : uint8_t{waiting};
        block.Active = phase == Phase::starting || phase == Phase::coupled;
        block.ParametersUpdated = block.ParametersUpdated && block.Active;
        block.InCam = state != waiting && Own::in_cam(block, state);
        block.InDwell = state == dwelling;
        block.InSync = block.InCam || block.InDwell;
    }
};

} // namespace motion_library::dwell
