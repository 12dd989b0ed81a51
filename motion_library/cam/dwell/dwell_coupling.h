/// What the two dwell couplings share. Their automat waits in state 0, leads in in state 1, then dwells in 2 and moves in 3
/// by turns, and leads out in 4. States 5 to 7 are another set of the three for the next update: a pass and the dwell behind
/// it change together.
#pragma once

#include "cam/cam_pass.h"
#include "cam/requests/request_coupling.h"
#include "frame/unit_conversion.h"

#include <algorithm>
#include <cmath>

namespace motion_library::dwell
{

using namespace requests;

enum AutomatState : uint8_t
{
    leading_in = waiting + 1,
    dwelling,
    moving,
    leading_out,
    state_count
};

/// The states of a pass: the first has the lead-in in front of it.
enum Turn : uint8_t
{
    first,
    later,
    resting,
    turns
};
inline constexpr PassSets<turns> passes = {
    {{leading_in, moving, dwelling}, {state_count, state_count + 1, state_count + 2}}};
inline constexpr uint8_t all_states = passes.states[1][resting] + 1;

/// Is 1 in the states in which the slave moves.
inline constexpr Wire in_motion[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                     {dfx::mux::max_selector_value, passes.states[1][resting]},
                                     {dfx::mux::parid_input1, one},
                                     {dfx::mux::parid_input3, one},
                                     {dfx::mux::parid_input4, one},
                                     {dfx::mux::parid_input5, one},
                                     {dfx::mux::parid_input6, one},
                                     {dfx::mux::mode, select_input}};

inline constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::application,
                                   Stage::program};

/// `Own` is the block. It has these, beside `kind`, `reads`, `drive_blocks` and `application`:
///
///     static uint16_t convert(Block&);                            // the inputs that only it has, or rounds its own way
///     static RequestShadow& shadow(const Block&);
///     static void add_event_sources(const Block&, AutomatList&);
///     static constexpr Turn last_compensated;                     // the turns up to that begin with a compensation
///     static CamPass pass_with(const Block&, Turn);               // by the inputs; not for the dwell
///     static void add_events(AutomatList&, Turn, uint8_t next, uint8_t before); // of the chosen state
///     static void add_exit(const Block&, ParameterList&);         // what an update changes in the drive blocks
///     static bool in_cam(const Block&, uint8_t state);
template <class Record, class Own>
struct Hooks : requests::Hooks<Record, Own>
{
    using Block = Record;
    using Base = requests::Hooks<Record, Own>;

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

    static uint16_t take_inputs(Block& block)
    {
        Base::latch_request_inputs(block, block.StartCouplingParID, block.EndCouplingParID);
        return convert_all(block);
    }

    static void notice(Block& block) { Base::notice_requests(block, block.StartCoupling, block.EndCoupling); }

    // ---- Lists

    static int32_t start_interval(const Block& block) { return master_of(block).start_interval(); }

    // ---- The passes

    using Sets = TwoSets<Own, passes, waiting>;

    static uint8_t state_of(uint8_t set, Turn turn) { return passes.states[set][turn]; }

    static bool has_dwell(const Block& block, uint8_t set)
    {
        return std::ranges::any_of(
            program_of(block).state[state_of(set, later)].event,
            [&](const auto& event) { return event.nextState == state_of(set, resting); });
    }
    static int32_t dwell_length(const Block& block) { return std::max(block.DriveDwell, 1); }

    static bool holds_inputs(const Block& block, uint8_t set)
    {
        const auto& states = program_of(block).state;
        return has_dwell(block, set) == (block.DriveDwell != 0) &&
               states[state_of(set, resting)].masterFactor == dwell_length(block) &&
               pass_in(states[state_of(set, first)]) == Own::pass_with(block, first) &&
               pass_in(states[state_of(set, later)]) == Own::pass_with(block, later);
    }

    static void add_set(const Block& block, AutomatList& automat, uint8_t set)
    {
        add_pass(automat, state_of(set, first), Own::pass_with(block, first));
        add_pass(automat, state_of(set, later), Own::pass_with(block, later));
        automat.state(state_of(set, resting)).set(aut::master_factor, dwell_length(block));
    }

    static void lead_to(const Block& block, AutomatList& automat, uint8_t set, bool stays)
    {
        for (const uint8_t each : {set, other_set(set)}) {
            const uint8_t next_pass = state_of(stays ? each : set, later);
            const bool dwells = each == set && !stays ? block.DriveDwell != 0 : has_dwell(block, each);
            const uint8_t after_pass = dwells ? state_of(each, resting) : next_pass;
            Own::add_events(automat.state(state_of(each, later)), later, after_pass, after_pass);
            Own::add_events(automat.state(state_of(each, first)), first, after_pass, after_pass);
            // A master that runs back finds the pass that belongs to its dwell, also behind an update.
            Own::add_events(automat.state(state_of(each, resting)), resting, next_pass,
                            state_of(each, later));
        }
        Base::add_entry(automat, state_of(set, first));
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        for (const auto& states : passes.states) {
            for (uint8_t turn = first; turn <= Own::last_compensated; ++turn)
                automat.state(states[turn]).set(aut::compensation, compensation_mode::distances);
            automat.state(states[resting]).set(aut::cam, cam_index::line).set(aut::slave_factor, 0);
        }
        Base::add_lead_out_curve(block, automat.state(leading_out))
            .events({{automat_event::state_end, event_attribute::at_state_end, waiting}});
        const uint8_t set = Sets::next_set(block);
        add_set(block, automat, set);
        lead_to(block, automat, set, false);
    }

    // ---- Changes while it runs

    /// The passes have no need of the lock: it is for the lead-out, which a pass keeps until the dwell behind it has ended.
    /// Without a dwell no action would release it.
    static void add_update(const Block& block, AutomatList& automat)
    {
        const bool dwells = block.ConfirmedDwell > 0 && block.DriveDwell != 0;
        automat.begin_change(dwells ? automat_lock::until_action : automat_lock::until_next_state);
        automat.set(aut::max_master_speed, master_of(block).max_speed(block.DriveMasterSpeed));
        Base::add_lead_out_distances(block, automat.state(leading_out)).end_change();
        Sets::update(block, automat);
        Own::add_exit(block, automat.list());
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        if (wanted == update || wanted == list_id::program)
            block.ConfirmedDwell = block.DriveDwell;
        return Base::taken(block, wanted);
    }

    // ---- Outputs

    static bool moves_in(uint8_t state)
    {
        const auto place = passes.find(state);
        return place && place->turn != resting;
    }

    static void show(Block& block, Phase phase)
    {
        const uint8_t state = Base::show_activity(block, phase);
        block.InCam = Own::in_cam(block, state);
        block.InDwell = passes.find(state) && !moves_in(state);
        block.InSync = block.InCam || block.InDwell;
    }
};

} // namespace motion_library::dwell
