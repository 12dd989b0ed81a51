/// What the request couplings with a cam share. Their drive blocks watch where the master is within the cam, so that an end
/// request leaves it at the lead-out position, or at the end of a pass that does not reach that.
#pragma once

#include "cam/requests/request_coupling.h"

namespace motion_library::requests
{

// What the drive blocks compute.
inline constexpr auto place_in_cam = dfx::arith::result_value_i4;
inline constexpr auto past_exit = dfx::cmp::result_value[0];
inline constexpr auto end_parameter_set = dfx::cmp::result_value[1];

inline constexpr Wire cam_place[] = {{dfx::arith::parid_input2, Slot::automat_cam_offset},
                                     {dfx::arith::mode, difference}};

inline constexpr auto cam_comparators = std::to_array<Wire>({{dfx::cmp::parid_input[0], place_in_cam},
                                                             {dfx::cmp::mode[0], at_or_above},
                                                             {dfx::cmp::threshold[1], 0},
                                                             {dfx::cmp::mode[1], above}});

/// Returns the event writers, with the end request cleared when `unserved` falls to 0. The event that leaves the cam at
/// once would not do for that: it never comes for a request that is served at the end of a pass.
constexpr auto exit_writers(BlockParameter unserved, BlockParameter in_a_pass)
{
    return joined(request_writers(end_parameter_set, unserved, in_a_pass),
                  std::to_array<Wire>({{dfx::evwr::event_level[2], 0}}));
}

/// The three LOGIC blocks that give the automat its events, from the coupling's instance `first` on.
struct ExitEvents
{
    uint8_t first;
    /// The automat forgets an event when the master runs back into the pass before. So the event for the end of the cam
    /// negates its own result: it rises in every second cycle for as long as the request waits.
    bool runs_backwards = false;

    constexpr BlockParameter leave_at_cam_end() const { return dfx::logic::result_value[first]; }
    constexpr BlockParameter leave_now() const { return dfx::logic::result_value[first + 1]; }
    constexpr BlockParameter start_wanted() const { return dfx::logic::result_value[first + 2]; }
    constexpr BlockParameter start_parameter_input() const { return dfx::logic::parid_input1[first + 2]; }

    /// `may_leave` is 1 while an end request is to be served.
    constexpr auto wires(BlockParameter may_leave) const
    {
        using namespace dfx::logic;
        return joined(
            std::to_array<Wire>({{parid_input1[first], end_request},
                                 {parid_input2[first], runs_backwards ? leave_at_cam_end() : past_exit},
                                 {parid_input3[first], may_leave},
                                 {mode[first], first_not_second_and_third},
                                 {parid_input1[first + 1], end_request},
                                 {parid_input2[first + 1], past_exit},
                                 {parid_input3[first + 1], may_leave},
                                 {mode[first + 1], first_three}}),
            start_event(first + 2));
    }
};

/// Adds to `Base`, which is `Hooks` or derives from it.
template <class Base, ExitEvents events>
struct WithCamExit : Base
{
    using typename Base::Block;
    using Own = typename Base::Coupling;

    static void reads(Block& block, CyclicReadRequest& request)
    {
        request.entry[0] = read_of_state(block);
        request.entry[1] =
            automat_read<uint8_t>(block.SlaveLatch, Slot::automat_actual_cam_type, block.CamTypeOffset);
    }

    /// Returns whether the automat's state is in the compensation in front of its cam.
    static bool compensates(const Block& block)
    {
        return automat_value<uint8_t>(block.SlaveLatch, Slot::automat_actual_cam_type, block.CamTypeOffset) !=
               0;
    }

    static void add_exit_position(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        list.set_changed(blocks(dfx::cmp::threshold[0]), static_cast<float>(block.DriveLeadOutPosition),
                         Own::shadow(block).exitPosition);
    }

    /// The drive runs its blocks in the order of their creation, and each reads only earlier ones. The coupling's MUX and
    /// its LOGIC blocks in front of `events` tell when it may be left.
    static void create_exit_blocks(const DriveBlocks& blocks, ParameterList& list)
    {
        const auto create = [&](std::initializer_list<BlockParameter> instances) {
            for (const BlockParameter instance : instances)
                blocks.create(list, instance);
        };
        create({end_request, place_in_cam, past_exit, dfx::mux::mode});
        for (int own = 0; own < events.first; ++own)
            create({dfx::logic::mode[own]});
        create({end_parameter_set, dfx::evwr::mode[0], dfx::evwr::mode[1]});
        create({events.leave_at_cam_end(), events.leave_now()});
        create({dfx::evwr::mode[2], dfx::evwr::mode[3], events.start_wanted()});
    }

    /// Enters what the drive blocks need to know of the block's inputs.
    static void add_exit_inputs(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        list.set_changed(blocks(dfx::arith::parid_input1), master_of(block).source(),
                         Own::shadow(block).masterParId);
        add_exit_position(block, blocks, list);
        Base::add_request_sources(block, blocks, list, dfx::cmp::parid_input[1],
                                  events.start_parameter_input());
    }

    static void add_event_sources(const Block& block, AutomatList& automat)
    {
        const DriveBlocks blocks = Own::drive_blocks(block);
        automat.event_source(1, blocks(events.start_wanted()));
        automat.event_source(2, blocks(events.leave_now()));
        automat.event_source(3, blocks(events.leave_at_cam_end()));
    }
};

} // namespace motion_library::requests
