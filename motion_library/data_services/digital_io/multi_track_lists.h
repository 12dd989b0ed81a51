/// What `MC_KQ_DigitalCamSwitch` tells the drive, as parts of parameter lists: the tracks with their windows, the options,
/// and the routes of the signal. The tracks may need several lists.
#pragma once

#include "data_services/digital_io/cam_switch.h"
#include "data_services/digital_io/shared_switches.h"
#include "frame/drive_block_modes.h"

namespace motion_library::cam_switch::multi_track
{

using Block = MC_KQ_DigitalCamSwitch_typ;
namespace camcon = dfx::camcon;
namespace bit = dfx::bit;

inline constexpr uint16_t room_for_setup = 39; ///< entries of `add_setup`

// The first router packs the signals of all switches, the next one serves the target parameter.
inline constexpr uint8_t signal_router = 0;
inline constexpr uint8_t target_router = 1;

/// Where a download goes on.
struct Progress
{
    uint8_t track;
    uint8_t window;
};

/// The block with its drive blocks, for one state.
class SwitchLists
{
protected:
    SwitchLists(Call& call, Block& block) : call(call), block(block), kept(call.kept), shared(&call.axis()) {}

    bool has_target() const { return block.TargetParIDLatch != 0; }
    uint16_t running_mode() const
    {
        return block.StartOptionLatch != cam_switch_direction::both ? mode::on_forwards_only : mode::on;
    }
    bool has_output() const { return kept.SlotLatch != 0; }
    bool holds_slot() const { return shared.holds(block.SwitchSlot, kept.OwnerId); }
    uint8_t routers() const { return 1 + has_target() + has_output(); }
    uint8_t output_router() const { return routers() - 1; }
    uint8_t input(uint8_t router) const { return shared.input(router, block.SwitchSlot); }

    uint16_t of_switch(BlockParameter parameter) const
    {
        return pool_parameter(parameter, shared.camcon(block.SwitchSlot));
    }
    uint16_t signals() const { return pool_parameter(bit::result_value1_ui1, shared.router(signal_router)); }
    BlockWriter switch_writer(ParameterList& list) const { return {list, shared.camcon(block.SwitchSlot)}; }
    BlockWriter router_writer(ParameterList& list, uint8_t router) const
    {
        return {list, shared.router(router)};
    }

    Windows windows_of(uint8_t track) const
    {
        return {block.TracksLatch[track].FirstOnPosition, block.TracksLatch[track].LastOnPosition};
    }
    /// The drive can't tell: it keeps the windows that the track had before.
    bool is_usable(uint8_t track) const { return track < tracks && windows_of(track).count() != 0; }

    void latch_options();
    void add_options(const BlockWriter& writer) const;
    /// Adds as much of the download as the list has room for, and returns how far that is.
    Progress add_tracks(ParameterList& list, Progress from) const;
    void note_progress(Progress reached);
    void add_route_switch(ParameterList& list, uint8_t router, bool enabled) const;
    /// Returns false when the period is not valid.
    bool add_setup(ParameterList& list);

private:
    void add_route_input(ParameterList& list, uint8_t router, uint32_t shift) const;
    void add_routes(ParameterList& list);

protected:
    Call& call;
    Block& block;
    CamSwitchState_typ& kept;
    SharedSwitches shared;
};

} // namespace motion_library::cam_switch::multi_track
