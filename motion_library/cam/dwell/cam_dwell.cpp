// MC_KQ_CamDwell: the dwell coupling with a cam.

#include "cam_dwell.h"

#include "cam/cam_inputs.h"
#include "cam/cam_pass.h"
#include "cam/dwell/dwell_coupling.h"
#include "cam/requests/cam_exit.h"

#include "function_block_ids.h"

#include <utility>

namespace motion_library::dwell
{

namespace
{

constexpr auto slave_moves = dfx::mux::output_value_i4;
constexpr ExitEvents exit_events = {.first = 0, .runs_backwards = true};

constexpr auto cam_events = exit_events.wires(slave_moves);
constexpr auto cam_writers = exit_writers(not_waiting);

constexpr DriveBlockRow cam_dwell_blocks[] = {
    {DriveBlockKind::arith, 1, cam_place},
    {DriveBlockKind::cmp, 3, cam_comparators},
    {DriveBlockKind::mux, 1, in_motion},
    {DriveBlockKind::evwr, 4, cam_writers},
    {DriveBlockKind::var},
    {DriveBlockKind::logic, 3, cam_events},
};

/// The states of a pass: the first has the lead-in in front of it.
enum Turn : uint8_t
{
    first,
    later,
    turns
};
constexpr PassSets<turns> passes = {{{leading_in, moving}, {state_count, state_count + 1}}};

/// Leads the automat back to the pass that it runs.
constexpr uint8_t stay = first_further_list;

struct CamDwell : WithCamExit<Hooks<MC_KQ_CamDwell_typ, CamDwell>, exit_events>
{
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_CamDwell, stages, state_count + 2);
    using Sets = TwoSets<CamDwell, passes>;

    static uint16_t convert(Block& block)
    {
        const std::optional<uint16_t> cam = cam_index_of(block.CamTableID);
        if (!cam)
            return error::cam_table_id_invalid;
        block.CamIndex = *cam;
        const MasterLink link = master_of(block);
        const bool valid = link.to_distance(block.LeadInMasterDistance, block.DriveLeadInMaster) &&
                           link.to_distance(block.LeadInEntryDistance, block.DriveLeadInEntry) &&
                           link.to_distance(block.LeadOutMasterPosition, block.DriveLeadOutPosition) &&
                           link.to_distance(block.MasterStartPosition, block.DriveStartPosition) &&
                           to_master_factor(block.MasterFactor, block.DriveMasterFactor) &&
                           to_slave_factor(block.SlaveFactor, block.DriveSlaveFactor);
        return valid ? 0 : error::input_parameter_invalid;
    }

    static RequestShadow& shadow(const Block& block)
    {
        return object_of(block.SlaveLatch).camCouplings.camDwell;
    }
    static DriveBlocks drive_blocks(const Block& block)
    {
        return {block.SlaveLatch, kind.fb_id, cam_dwell_blocks};
    }

    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        create_exit_blocks(blocks, list);
        add_exit_inputs(block, blocks, list);
    }

    // ---- The passes

    static const CamAutParShadow& drive_of(const Block& block) { return object_of(block.SlaveLatch).automat; }
    static uint8_t state_of(uint8_t set, Turn turn) { return passes.states[set][turn]; }

    static uint8_t next_set(const Block& block)
    {
        return passes.set_of(drive_of(block).state[waiting].event[0].nextState);
    }

    static CamPass pass_with(const Block& block, Turn turn)
    {
        CamPass pass = {block.CamIndex, block.DriveMasterFactor, block.DriveSlaveFactor};
        if (turn == first) {
            pass.masterDistance = block.DriveLeadInMaster;
            pass.slaveDistance = block.DriveLeadInSlave;
            pass.entryDistance = block.DriveLeadInEntry;
        }
        return pass;
    }

    static bool holds_inputs(const Block& block, uint8_t set)
    {
        const auto& states = drive_of(block).state;
        return pass_in(states[state_of(set, first)]) == pass_with(block, first) &&
               pass_in(states[state_of(set, later)]) == pass_with(block, later);
    }

    static void add_set(const Block& block, AutomatList& automat, uint8_t set)
    {
        add_pass(automat, state_of(set, first), pass_with(block, first));
        add_pass(automat, state_of(set, later), pass_with(block, later));
    }

    /// The table of what leads where.
    static void lead_to(const Block& block, AutomatList& automat, uint8_t set, bool stays)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const uint8_t next_pass = state_of(set, later);
        const AutomatEvent on_request_at_end = {parameter_3, at_state_end, leading_out};
        const AutomatEvent on_request = {parameter_2, at_once, leading_out};
        for (const uint8_t each : {set, other_set(set)}) {
            const uint8_t after_pass =
                block.DriveDwell != 0 ? uint8_t{dwelling} : state_of(stays ? each : set, later);
            const AutomatEvent at_end = {state_end, at_state_end, after_pass};
            automat.state(state_of(each, later))
                .events({on_request_at_end, on_request, at_end, {before_state, at_once, after_pass}});
            automat.state(state_of(each, first)).events({on_request_at_end, on_request, at_end});
        }
        automat.state(dwelling).events({{state_end, at_state_end, next_pass, event_action::take_parameters},
                                        {before_state, at_once, next_pass}});
        add_entry(automat, state_of(set, first));
    }

    static void add_states(const Block& block, AutomatList& automat)
    {
        for (const auto& states : passes.states)
            automat.state(states[first]).set(aut::compensation, compensation_mode::distances);
        automat.state(dwelling).set(aut::cam, cam_index::line).set(aut::slave_factor, 0);
        add_dwell_length(block, automat);
        add_lead_out(block, automat);
        const uint8_t set = next_set(block);
        add_set(block, automat, set);
        lead_to(block, automat, set, false);
    }

    // ---- Changes while it runs

    static Wish watch(Block& block)
    {
        const Wish wish = Hooks::watch(block);
        return wish.id == update && Sets::has_to_follow(block) ? Wish::list(stay) : wish;
    }

    static uint16_t change(Block& block, AutomatList& automat, uint8_t wanted)
    {
        if (wanted != stay)
            return Hooks::change(block, automat, wanted);
        const int32_t new_dwell = std::exchange(block.DriveDwell, block.ConfirmedDwell);
        Sets::stay(block, automat);
        block.DriveDwell = new_dwell;
        return 0;
    }

    static Wish taken(Block& block, uint8_t wanted)
    {
        return wanted == stay ? Wish{} : Hooks::taken(block, wanted);
    }

    /// A new dwell counts after the next one, as the passes do: they have no lock of their own.
    static void add_update(const Block& block, AutomatList& automat)
    {
        add_dwell_length(block, automat.state(dwelling));
    }

    static void add_unlocked_update(const Block& block, AutomatList& automat)
    {
        Sets::update(block, automat);
        add_exit_position(block, drive_blocks(block), automat.list());
    }

    static bool in_cam(const Block& block, uint8_t state)
    {
        return passes.find(state) && !compensates(block);
    }
};

} // namespace
} // namespace motion_library::dwell

void MC_KQ_CamDwell(MC_KQ_CamDwell_typ* block)
{
    motion_library::run_coupling<motion_library::dwell::CamDwell>(*block);
}
