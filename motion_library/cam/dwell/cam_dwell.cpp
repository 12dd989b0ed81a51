// MC_KQ_CamDwell: the dwell coupling with a cam. Its drive blocks watch where the master is within the cam, so that an end
// request leaves it at the lead-out position.

#include "cam_dwell.h"

#include "cam/cam_inputs.h"
#include "cam/dwell/dwell_coupling.h"

#include "function_block_ids.h"

namespace motion_library::dwell
{

namespace
{

// What the drive blocks compute.
constexpr auto place_in_cam = dfx::arith::result_value_i4;
constexpr auto past_exit = dfx::cmp::result_value[0];
constexpr auto end_parameter_set = dfx::cmp::result_value[1];
constexpr auto not_waiting = dfx::cmp::result_value[2];
constexpr auto slave_moves = dfx::mux::output_value_i4;
constexpr auto leave_at_cam_end = dfx::logic::result_value[0];
constexpr auto leave_now = dfx::logic::result_value[1];
constexpr auto start_wanted = dfx::logic::result_value[2];

constexpr uint16_t first_or_second_not_third_and_fourth = 0x0E00;
constexpr uint16_t first_and_second_and_third_or_fourth = 0x8880;

constexpr Wire cam_place[] = {{dfx::arith::parid_input2, Slot::automat_cam_offset},
                              {dfx::arith::mode, difference}};

constexpr Wire cam_comparators[] = {
    {dfx::cmp::parid_input[0], place_in_cam},
    {dfx::cmp::mode[0], at_or_above},
    {dfx::cmp::threshold[1], 0},
    {dfx::cmp::mode[1], above},
    {dfx::cmp::parid_input[2], Slot::automat_actual_state},
    {dfx::cmp::threshold[2], 0},
    {dfx::cmp::mode[2], above},
};

constexpr Wire cam_events[] = {
    {dfx::logic::parid_input1[0], end_request},
    {dfx::logic::parid_input2[0], end_request_by_parameter},
    {dfx::logic::parid_input3[0], past_exit},
    {dfx::logic::parid_input4[0], slave_moves},
    {dfx::logic::mode[0], first_or_second_not_third_and_fourth},
    {dfx::logic::parid_input1[1], past_exit},
    {dfx::logic::parid_input2[1], slave_moves},
    {dfx::logic::parid_input3[1], end_request},
    {dfx::logic::parid_input4[1], end_request_by_parameter},
    {dfx::logic::mode[1], first_and_second_and_third_or_fourth},
    {dfx::logic::parid_input2[2], start_request},
    {dfx::logic::mode[2], first_or_second},
};

constexpr auto cam_writers = request_writers(end_parameter_set, leave_now, not_waiting);

constexpr DriveBlockRow cam_dwell_blocks[] = {
    {DriveBlockKind::arith, 1, cam_place},
    {DriveBlockKind::cmp, 3, cam_comparators},
    {DriveBlockKind::mux, 1, in_motion},
    {DriveBlockKind::evwr, 4, cam_writers},
    {DriveBlockKind::var},
    {DriveBlockKind::logic, 3, cam_events},
};

/// The drive runs its blocks in the order of their creation, and each reads only earlier ones.
constexpr BlockParameter cam_dwell_order[] = {
    end_request,        place_in_cam,     past_exit,         slave_moves,        end_parameter_set,
    dfx::evwr::mode[0], leave_at_cam_end, leave_now,         dfx::evwr::mode[1], dfx::evwr::mode[2],
    start_wanted,       not_waiting,      dfx::evwr::mode[3]};

struct CamDwell : Hooks<MC_KQ_CamDwell_typ, CamDwell>
{
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_CamDwell, start_states, stages);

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

    static void reads(Block& block, CyclicReadRequest& request)
    {
        request.entry[0] =
            automat_read<uint8_t>(block.SlaveLatch, Slot::automat_actual_state, block.StateOffset);
        request.entry[1] =
            automat_read<uint8_t>(block.SlaveLatch, Slot::automat_actual_cam_type, block.CamTypeOffset);
    }

    static DwellShadow& shadow(const Block& block) { return object_of(block.SlaveLatch).dwell.camDwell; }
    static DriveBlocks drive_blocks(const Block& block)
    {
        return {block.SlaveLatch, kind.fb_id, cam_dwell_blocks};
    }

    static void add_exit_position(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        list.set_changed(blocks(dfx::cmp::threshold[0]), static_cast<float>(block.DriveLeadOutPosition),
                         shadow(block).exitPosition);
    }

    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        for (const BlockParameter instance : cam_dwell_order)
            blocks.create(list, instance);
        list.set_changed(blocks(dfx::arith::parid_input1), master_of(block).source(),
                         shadow(block).masterParId);
        add_exit_position(block, blocks, list);
        add_request_sources(block, blocks, list, dfx::cmp::parid_input[1], dfx::logic::parid_input1[2]);
    }

    static void add_event_sources(const Block& block, AutomatList& automat)
    {
        const DriveBlocks blocks = drive_blocks(block);
        automat.event_source(1, blocks(start_wanted));
        automat.event_source(2, blocks(leave_now));
        automat.event_source(3, blocks(leave_at_cam_end));
    }

    static AutomatList& add_cam(const Block& block, AutomatList& automat)
    {
        return automat.set(aut::cam, block.CamIndex)
            .set(aut::master_factor, block.DriveMasterFactor)
            .set(aut::slave_factor, block.DriveSlaveFactor);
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
        return (state == leading_in || state == moving) &&
               automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_cam_type, block.CamTypeOffset) ==
                   0;
    }
};

} // namespace
} // namespace motion_library::dwell

void MC_KQ_CamDwell(MC_KQ_CamDwell_typ* block)
{
    motion_library::run_coupling<motion_library::dwell::CamDwell>(*block);
}
