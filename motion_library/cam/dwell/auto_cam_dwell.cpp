// MC_KQ_AutoCamDwell: the dwell coupling whose sections are compensations into a cam of no length.

#include "cam_dwell.h"

#include "cam/dwell/dwell_coupling.h"

#include "function_block_ids.h"

#include <utility>

namespace motion_library::dwell
{

namespace
{

/// What the drive blocks compute.
namespace section
{
constexpr auto end_parameter_set = dfx::cmp::result_value;
constexpr auto slave_moves = dfx::mux::output_value_i4;
constexpr auto leave_now = dfx::logic::result_value[0];
constexpr auto start_wanted = dfx::logic::result_value[1];

// Is 1 once the end parameter reads above 0; its input is wired in `application`.
constexpr Wire comparator[] = {{dfx::cmp::threshold, 0}, {dfx::cmp::mode, above}};

// An end request counts only while the slave moves. One that comes in state 2, the dwell, leaves
// leave_now at 0 until the automat reaches state 3.
constexpr auto events = joined(std::to_array<Wire>({{dfx::logic::parid_input1[0], slave_moves},
                                                    {dfx::logic::parid_input2[0], end_request},
                                                    {dfx::logic::mode[0], first_and_second}}),
                               start_event(1));

constexpr auto writers = request_writers(end_parameter_set, leave_now, slave_moves);

// These rows book nine instances and `order` creates nine, among them end_request as the variable;
// an instance that is added needs a place in both.
constexpr DriveBlockRow blocks[] = {{DriveBlockKind::cmp, 1, comparator},
                                    {DriveBlockKind::mux, 1, in_motion},
                                    {DriveBlockKind::evwr, 4, writers},
                                    {DriveBlockKind::var},
                                    {DriveBlockKind::logic, 2, events}};

/// The drive runs its blocks in the order of their creation, and each reads only earlier ones.
constexpr BlockParameter order[] = {end_request,        end_parameter_set,  slave_moves,
                                    dfx::evwr::mode[0], dfx::evwr::mode[1], leave_now,
                                    dfx::evwr::mode[2], dfx::evwr::mode[3], start_wanted};
} // namespace section

struct AutoCamDwell : Hooks<MC_KQ_AutoCamDwell_typ, AutoCamDwell>
{
    static constexpr CouplingKind kind = kind_of(fb_id::MC_KQ_AutoCamDwell, stages, all_states);

    static constexpr float shortest_section = 2; ///< drive units of the master

    static uint16_t convert(Block& block)
    {
        const MasterLink link = master_of(block);
        // convert_all has dealt with DriveLeadInSlave before it calls this. The chain stops at the
        // first failure, so the sums are formed only after the conversions here. They are added in
        // 64 bits: 2000000000 + 500000000 does not fit into the 32 bits of a pass and is refused.
        // A NaN distance already fails the first comparison.
        const bool valid =
            block.CamMasterDistance * static_cast<float>(link.units().units) >= shortest_section &&
            link.to_position(block.LeadInMasterDistance, block.DriveLeadInMaster) &&
            link.to_position(block.MasterStartPosition, block.DriveStartPosition) &&
            link.to_distance(block.CamMasterDistance, block.DriveCamMaster) &&
            to_drive_position(object_of(link.slave).modulo, block.CamSlaveDistance, block.DriveCamSlave) &&
            std::in_range<int32_t>(int64_t{block.DriveLeadInMaster} + block.DriveCamMaster) &&
            std::in_range<int32_t>(int64_t{block.DriveLeadInSlave} + block.DriveCamSlave);
        return valid ? 0 : error::input_parameter_invalid;
    }

    static void reads(Block& block, CyclicReadRequest& request) { request.entry[0] = read_of_state(block); }

    static RequestShadow& shadow(const Block& block)
    {
        return object_of(block.SlaveLatch).camCouplings.autoCamDwell;
    }
    static DriveBlocks drive_blocks(const Block& block)
    {
        return {block.SlaveLatch, kind.fb_id, section::blocks};
    }

    static void application(Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        for (const BlockParameter instance : section::order)
            blocks.create(list, instance);
        add_request_sources(block, blocks, list, dfx::cmp::parid_input, dfx::logic::parid_input1[1]);
    }

    static void add_event_sources(const Block& block, AutomatList& automat)
    {
        const DriveBlocks blocks = drive_blocks(block);
        // The numbers tie in with the events: add_events leaves a pass on parameter_2, which is
        // leave_now.
        automat.event_source(1, blocks(section::start_wanted)).event_source(2, blocks(section::leave_now));
    }

    // Each pass is a compensation, not only the one with the lead-in, because the cam itself gives
    // no movement.
    static constexpr Turn last_compensated = later;

    /// The first section is longer by the lead-in.
    static CamPass pass_with(const Block& block, Turn turn)
    {
        // The slave factor is 0, so the whole way of the slave comes from slaveDistance. With a
        // cam of 3000 and a lead-in of 1000 for the master, the first pass is 4000 long and later
        // ones 3000.
        return {.cam = cam_index::point,
                .masterFactor = 1,
                .slaveFactor = 0,
                .masterDistance = block.DriveCamMaster + (turn == first ? block.DriveLeadInMaster : 0),
                .slaveDistance = block.DriveCamSlave + (turn == first ? block.DriveLeadInSlave : 0)};
    }

    static void add_events(AutomatList& automat, Turn turn, uint8_t next, uint8_t)
    {
        using namespace automat_event;
        using namespace event_attribute;
        // The end of the dwell carries the action that an update's lock on the lead-out waits for;
        // the passes carry none.
        if (turn == resting)
            automat.events({{state_end, at_state_end, next, event_action::take_parameters}});
        else
            automat.events({{parameter_2, at_once, leading_out}, {state_end, at_state_end, next}});
    }

    // The cam's distances stand in the automat's states alone, so an update has nothing to change
    // in the drive blocks.
    static void add_exit(const Block&, ParameterList&) {}

    // The lead-out is not one of the passes, so it is added here; InSync therefore stays set
    // through it as well.
    static bool in_cam(const Block&, uint8_t state) { return moves_in(state) || state == leading_out; }
};

} // namespace
} // namespace motion_library::dwell

void MC_KQ_AutoCamDwell(MC_KQ_AutoCamDwell_typ* block)
{
    motion_library::run_coupling<motion_library::dwell::AutoCamDwell>(*block);
}
