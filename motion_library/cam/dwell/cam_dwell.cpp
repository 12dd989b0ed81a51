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

struct CamDwell : WithCamExit<Hooks<MC_KQ_CamDwell_typ, CamDwell>, exit_events>
{
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_CamDwell, stages, state_count);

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

    static AutomatList& add_lead_in(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::entry_distance, block.DriveLeadInEntry)
            .set(aut::master_distance, block.DriveLeadInMaster)
            .set(aut::slave_distance, block.DriveLeadInSlave);
    }

    static constexpr uint8_t end_of_pass = 2; ///< index of that event in both states with the cam

    static void add_states(const Block& block, AutomatList& automat)
    {
        using namespace automat_event;
        using namespace event_attribute;
        const uint8_t next = after_motion(block);

        add_cam(block, automat.state(leading_in)).set(aut::compensation, compensation_mode::distances);
        add_lead_in(block, automat)
            .events({{parameter_3, at_state_end, leading_out},
                     {parameter_2, at_once, leading_out},
                     {state_end, at_state_end, next}});

        automat.state(dwelling).set(aut::cam, cam_index::line);
        add_dwell_length(block, automat)
            .set(aut::slave_factor, 0)
            .events({{state_end, at_state_end, moving, event_action::take_parameters},
                     {before_state, at_once, moving}});

        add_cam(block, automat.state(moving))
            .events({{parameter_3, at_state_end, leading_out},
                     {parameter_2, at_once, leading_out},
                     {state_end, at_state_end, next},
                     {before_state, at_once, next}});

        add_lead_out(block, automat);
    }

    static void add_update(const Block& block, AutomatList& automat)
    {
        const uint8_t next = after_motion(block);
        add_lead_in(block, add_cam(block, automat.state(leading_in)))
            .event(end_of_pass)
            .set(aut::next_state, next);
        add_dwell_length(block, automat.state(dwelling));
        add_cam(block, automat.state(moving)).event(end_of_pass).set(aut::next_state, next);
    }

    static void add_unlocked_update(const Block& block, ParameterList& list)
    {
        add_exit_position(block, drive_blocks(block), list);
    }

    static bool in_cam(const Block& block, uint8_t state)
    {
        return (state == leading_in || state == moving) && !compensates(block);
    }
};

} // namespace
} // namespace motion_library::dwell

void MC_KQ_CamDwell(MC_KQ_CamDwell_typ* block)
{
    motion_library::run_coupling<motion_library::dwell::CamDwell>(*block);
}
