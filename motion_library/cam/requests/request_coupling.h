/// What the couplings share that are entered and left on request: the two dwell couplings and `MC_KQ_CamTransition`. Their
/// automat starts at `Enable` and waits in state 0. Start and end requests wait in variables of the drive, which its drive
/// blocks turn into events and clear again. So only the drive has to know where its automat is when a request comes: one
/// that it can't serve yet stays, and the next one takes it back.
#pragma once

#include "cam/cam_pass.h"
#include "coupling/coupling.h"
#include "frame/drive_block_modes.h"

#include <array>
#include <tuple>

namespace motion_library::requests
{

using namespace wiring;

inline constexpr uint8_t waiting = 0; ///< state of the automat

enum OwnList : uint8_t
{
    update = 1,
    commands,
    stay, ///< leads the automat back to the pass that it runs
    first_further_list
};

inline constexpr auto start_request = dfx::var::variable0_i2;
inline constexpr auto end_request = dfx::var::variable0_i4;
inline constexpr auto never_set = dfx::var::variable2_i4;

/// Returns the wires of both tables.
template <size_t first_count, size_t second_count>
constexpr auto joined(const std::array<Wire, first_count>& first,
                      const std::array<Wire, second_count>& second)
{
    return std::apply([](auto... wires) { return std::array{wires...}; }, std::tuple_cat(first, second));
}

/// The event writers. The first two do for a parameter what an end request of the block does; the others clear a request that
/// has been served. A start request has been when a pass begins, and not before: one that comes in the lead-out stays.
constexpr std::array<Wire, 12> request_writers(BlockParameter end_parameter_set, BlockParameter end_served,
                                               BlockParameter in_a_pass)
{
    using namespace dfx::evwr;
    // clang-format off
    return {{{parid_event_input[0], end_parameter_set}, {parid_input[0], zero}, {parid_output_value[0], start_request},
             {parid_event_input[1], end_parameter_set}, {parid_input[1], one},  {parid_output_value[1], end_request},
             {parid_event_input[2], end_served},        {parid_input[2], zero}, {parid_output_value[2], end_request},
             {parid_event_input[3], in_a_pass},         {parid_input[3], zero}, {parid_output_value[3], start_request}}};
    // clang-format on
}

/// Returns the wires of the LOGIC block that gives the automat its start event; its first input is for a parameter. The automat
/// forgets an event at each change of state. So the block negates its own result while a start request waits: that rises in
/// every second cycle.
constexpr std::array<Wire, 3> start_event(uint8_t instance)
{
    using namespace dfx::logic;
    return {{{parid_input2[instance], start_request},
             {parid_input3[instance], result_value[instance]},
             {mode[instance], first_or_with_second_not_third}}};
}

inline constexpr uint16_t start_states[] = {state_standstill};

constexpr CouplingKind kind_of(uint16_t fb_id, std::span<const Stage> stages, uint8_t automat_states,
                               std::span<const uint8_t> further_states = {})
{
    return {.fb_id = fb_id,
            .axis_state = state_cam_coupling,
            .start_states = start_states,
            .stages = stages,
            .automat_states = automat_states,
            .further_states = further_states,
            .errors = {.error_stop_at_answer = error::drive_error,
                       .start_at_rest = error::input_parameter_invalid,
                       .halt = error::drive_error}};
}

/// `Own` is the block. It has these, beside `kind`, `take_inputs`, `notice`, `reads`, `drive_blocks`, `application` and
/// `show`:
///
///     using Sets = TwoSets<...>;                                  // of its passes
///     static uint16_t convert_all(Block&);                        // the inputs that an update takes over
///     static RequestShadow& shadow(const Block&);
///     static int32_t start_interval(const Block&);
///     static void add_event_sources(const Block&, AutomatList&);
///     static void add_states(const Block&, AutomatList&);         // with `add_entry`
///     static void add_update(const Block&, AutomatList&);         // with `Sets::update`
template <class Record, class Own>
struct Hooks : CouplingHooks<Record>
{
    using Block = Record;
    using Coupling = Own;

    // ---- Inputs

    /// A command input that is set at `Enable` counts as an edge.
    static void latch_request_inputs(Block& block, uint16_t start_par_id, uint16_t end_par_id)
    {
        block.UpdateLatch = 0;
        block.StartLatch = 0;
        block.EndLatch = 0;
        block.StartParIDLatch = start_par_id;
        block.EndParIDLatch = end_par_id;
    }

    static void notice_requests(Block& block, bool start, bool end)
    {
        edge::note_request(block.UpdateLatch, block.UpdateParameters, block.ParametersUpdated);
        if (edge::note(block.StartLatch, start))
            edge::take(block.EndLatch); // it takes back an end that has not gone out yet
        edge::note(block.EndLatch, end);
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

    static AutomatList& add_lead_out_distances(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::master_distance, block.DriveLeadOutMaster)
            .set(aut::slave_distance, block.DriveLeadOutSlave);
    }

    /// Makes the chosen state the lead-out.
    static AutomatList& add_lead_out_curve(const Block& block, AutomatList& automat)
    {
        automat.set(aut::cam, cam_index::point).set(aut::slave_factor, 0);
        return add_lead_out_distances(block, automat.set(aut::compensation, compensation_mode::distances));
    }

    /// Enters state 0, which the start position leaves for `next` after a request. The request only counts at the end of
    /// the state, which never comes: so it waits for the start position.
    static void add_entry(AutomatList& automat, uint8_t next)
    {
        using namespace automat_event;
        using namespace event_attribute;
        automat.state(waiting).events({{both_next, at_once, next, event_action::take_parameters},
                                       {start_position, at_once, waiting},
                                       {parameter_1, at_state_end, waiting}});
    }

    static void clear_requests(const DriveBlocks& blocks, ParameterList& list)
    {
        blocks.set(list, start_request, 0);
        blocks.set(list, end_request, 0);
    }

    static bool awaits_start(const Block& block) { return actual_state(block) == waiting; }
    static void place_start(const Block& block, AutomatList& automat)
    {
        add_start_position(automat, master_of(block), block.DriveStartPosition - block.DriveLeadInMaster);
        automat.set(aut::start_interval, Own::start_interval(block));
    }

    static uint16_t program(Block& block, AutomatList& automat)
    {
        const MasterLink link = master_of(block);

        automat.master(link.source());
        automat.set(aut::start_mode, automat_start_mode::keep_grid);
        place_start(block, automat);
        automat.set(aut::max_master_speed, link.max_speed(block.DriveMasterSpeed));
        Own::add_event_sources(block, automat);

        Own::add_states(block, automat);

        if (Own::shadow(block).used != 0) // a coupling that was aborted has sent no halt
            clear_requests(Own::drive_blocks(block), automat.list());
        automat.command(ncSTART);
        return 0;
    }

    static Wish watch(Block& block)
    {
        if (edge::waits(block.UpdateLatch)) {
            if (const uint16_t error = Own::convert_all(block))
                return Wish::halt(error);
            return Wish::list(Own::Sets::has_to_follow(block, actual_state(block)) ? stay : update);
        }
        if (edge::waits(block.StartLatch) || edge::waits(block.EndLatch))
            return Wish::list(commands, ListKind::movement_no_shadows);
        return {};
    }

    /// Each request takes back the one before it, so an end behind a start gets a list of its own.
    static void add_commands(const Block& block, ParameterList& list)
    {
        const DriveBlocks blocks = Own::drive_blocks(block);
        if (edge::waits(block.StartLatch)) {
            blocks.set(list, end_request, 0);
            blocks.set(list, start_request, 1);
        } else {
            blocks.set(list, start_request, 0);
            blocks.set(list, end_request, 1);
        }
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        switch (wanted) {
        case commands: add_commands(block, automat.list()); break;
        case stay: Own::Sets::stay(block, automat); break;
        default: Own::add_update(block, automat); break;
        }
        return 0;
    }

    static void sent(Block& block, uint8_t wanted)
    {
        Own::shadow(block).used = 1;
        if (wanted == update)
            edge::take(block.UpdateLatch);
        if (wanted == commands && !edge::take(block.StartLatch))
            edge::take(block.EndLatch);
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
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

    /// Writes `Active` and `ParametersUpdated`, and returns the state of the automat that the other outputs show.
    static uint8_t show_activity(Block& block, Phase phase)
    {
        block.Active = phase == Phase::starting || phase == Phase::coupled;
        block.ParametersUpdated = block.ParametersUpdated && block.Active;
        return phase == Phase::coupled ? actual_state(block) : waiting;
    }
};

} // namespace motion_library::requests
