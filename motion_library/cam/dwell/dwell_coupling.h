/// What the two dwell couplings share. Their automat waits in state 0, leads in in state 1, then dwells in 2 and moves in 3
/// by turns, and leads out in 4.
#pragma once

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

/// Is 1 in the states in which the slave moves.
inline constexpr Wire in_motion[] = {{dfx::mux::parid_selector_input, Slot::automat_actual_state},
                                     {dfx::mux::max_selector_value, moving},
                                     {dfx::mux::parid_input1, one},
                                     {dfx::mux::parid_input3, one},
                                     {dfx::mux::mode, select_input}};

inline constexpr Stage stages[] = {Stage::claim, Stage::link, Stage::reads, Stage::application,
                                   Stage::program};

/// `Own` is the block. It has these, beside `kind`, `reads`, `drive_blocks` and `application`:
///
///     static uint16_t convert(Block&);                            // the inputs that only it has, or rounds its own way
///     static RequestShadow& shadow(const Block&);
///     static void add_event_sources(const Block&, AutomatList&);
///     static void add_states(const Block&, AutomatList&);         // from state 1 on
///     static void add_update(const Block&, AutomatList&);         // what may change of them, under the lock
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
    static uint8_t after_motion(const Block& block) { return block.DriveDwell != 0 ? dwelling : moving; }

    static AutomatList& add_dwell_length(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::master_factor, std::max(block.DriveDwell, 1));
    }

    static void add_lead_out(const Block& block, AutomatList& automat)
    {
        Base::add_lead_out_curve(block, automat.state(leading_out))
            .events({{automat_event::state_end, event_attribute::at_state_end, waiting}});
    }

    /// Enters what follows the lock of an update.
    static void add_unlocked_update(const Block&, AutomatList&) {}

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        if (wanted == commands) {
            Base::add_commands(block, automat.list());
            return 0;
        }
        // With a dwell, the new values begin after the next one. The lock holds no next state back, so there is no next
        // one when this update takes the dwell away.
        const bool dwells = block.ConfirmedDwell > 0 && block.DriveDwell != 0;
        automat.begin_change(dwells ? automat_lock::until_action : automat_lock::until_next_state);
        automat.set(aut::max_master_speed, master_of(block).max_speed(block.DriveMasterSpeed));
        Own::add_update(block, automat);
        Base::add_lead_out_distances(block, automat.state(leading_out)).end_change();
        Own::add_unlocked_update(block, automat);
        return 0;
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        if (wanted != commands)
            block.ConfirmedDwell = block.DriveDwell;
        if (wanted == update)
            block.ParametersUpdated = !edge::waits(block.UpdateLatch);
        return {};
    }

    // ---- Outputs

    static void show(Block& block, Phase phase)
    {
        const uint8_t state = Base::show_activity(block, phase);
        block.InCam = state != waiting && Own::in_cam(block, state);
        block.InDwell = state == dwelling;
        block.InSync = block.InCam || block.InDwell;
    }
};

} // namespace motion_library::dwell
