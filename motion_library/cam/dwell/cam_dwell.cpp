// MC_KQ_CamDwell: the dwell coupling with a cam.

#include "cam_dwell.h"

#include "cam/cam_inputs.h"
#include "cam/dwell/dwell_coupling.h"
#include "cam/requests/cam_exit.h"

#include "function_block_ids.h"

namespace motion_library::dwell
{

namespace
{

constexpr auto slave_moves = dfx::mux::output_value_i4;
// Is 1 in each state but the waiting one, which has number 0: the third comparator tests the state
// for above 0.
constexpr auto not_waiting = dfx::cmp::result_value[2];
constexpr ExitEvents exit_events = {.first = 0, .runs_backwards = true};

constexpr auto cam_events = exit_events.wires(slave_moves);
constexpr auto cam_writers = exit_writers(not_waiting, slave_moves);
// cam_comparators fills comparators 0 and 1, so the one added here takes index 2 and the row below
// books three.
constexpr auto comparators =
    joined(cam_comparators, std::to_array<Wire>({{dfx::cmp::parid_input[2], Slot::automat_actual_state},
                                                 {dfx::cmp::threshold[2], 0},
                                                 {dfx::cmp::mode[2], above}}));

constexpr DriveBlockRow cam_dwell_blocks[] = {
    {DriveBlockKind::arith, 1, cam_place},
    {DriveBlockKind::cmp, 3, comparators},
    {DriveBlockKind::mux, 1, in_motion},
    {DriveBlockKind::evwr, 4, cam_writers},
    {DriveBlockKind::var},
    {DriveBlockKind::logic, 3, cam_events},
};

struct CamDwell : WithCamExit<Hooks<MC_KQ_CamDwell_typ, CamDwell>, exit_events>
{
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_CamDwell, stages, all_states);

    static uint16_t convert(Block& block)
    {
        // The cam is looked up first because an unknown table has an error of its own; CamIndex is
        // written only if it is found.
        const std::optional<uint16_t> cam = cam_index_of(block.CamTableID);
        if (!cam)
            return error::cam_table_id_invalid;
        block.CamIndex = *cam;
        const MasterLink link = master_of(block);
        // The conversions stop at the first that fails. LeadInSlaveDistance and the dwell are not
        // among them, as convert_all has dealt with those already.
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
        // The drive runs its blocks in the order of their creation. The writers read not_waiting,
        // so its comparator has to come before the exit blocks.
        blocks.create(list, not_waiting);
        create_exit_blocks(blocks, list);
        add_exit_inputs(block, blocks, list);
    }

    static constexpr Turn last_compensated = first;

    static CamPass pass_with(const Block& block, Turn turn)
    {
        CamPass pass = {block.CamIndex, block.DriveMasterFactor, block.DriveSlaveFactor};
        // holds_inputs compares this result with the pass in the automat, so the distances that a
        // later pass does not use have to keep their defaults.
        if (turn == first) {
            pass.masterDistance = block.DriveLeadInMaster;
            pass.slaveDistance = block.DriveLeadInSlave;
            pass.entryDistance = block.DriveLeadInEntry;
        }
        return pass;
    }

    static void add_events(AutomatList& automat, Turn turn, uint8_t next, uint8_t before)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const AutomatEvent on_request_at_end = {parameter_3, at_state_end, leading_out};
        const AutomatEvent on_request = {parameter_2, at_once, leading_out};
        const AutomatEvent at_end = {state_end, at_state_end, next};
        const AutomatEvent run_back = {before_state, at_once, before};
        switch (turn) {
        case first: automat.events({on_request_at_end, on_request, at_end}); break;
        // The first pass has no way back, as nothing lies before it. Without a dwell, lead_to
        // gives a later pass as both `next` and `before`, so the cam repeats in either direction.
        case later: automat.events({on_request_at_end, on_request, at_end, run_back}); break;
        default: automat.events({{state_end, at_state_end, next, event_action::take_parameters}, run_back});
        }
    }

    static void add_exit(const Block& block, ParameterList& list)
    {
        // The exit position is kept in the drive blocks, not in the automat's states, so an update
        // has to send it from here.
        add_exit_position(block, drive_blocks(block), list);
    }

    // State 1 counts as in the cam only while no compensation runs. The lead-out does not count,
    // since moves_in knows only the passes.
    static bool in_cam(const Block& block, uint8_t state) { return moves_in(state) && !compensates(block); }
};

} // namespace
} // namespace motion_library::dwell

void MC_KQ_CamDwell(MC_KQ_CamDwell_typ* block)
{
    motion_library::run_coupling<motion_library::dwell::CamDwell>(*block);
}
