/// What the two cam switches share: the master value and its period, the windows of a track, the stop, and the requests
/// of a running switch. Both run the drive's CAMCON; they differ in how its signal gets to an output.
///
/// The frame knows the axis that a block sends its lists to as `Slave`. In these records `Axis` is the master, so the frame
/// is given a view of them.
#pragma once

#include "cam_switches.h"

#include "data_services/digital_io/pins.h"
#include "frame/block_frame.h"
#include "frame/cyclic_data/setup.h"

#include <optional>
#include <span>

namespace motion_library::cam_switch
{

struct View
{
    DRX40AXIS_typ* Slave;
    DRX40AXIS_typ* Master;
    uint16_t MasterParID;
    bool Enable;
    bool& Busy;
    bool& Error;
    uint16_t& ErrorID;
    CamSwitchState_typ& Internal;
};
using Call = BlockCall<View>;

/// The states of a cam switch. Their numbers lie behind those of `channel_setup` and `cyclic_setup`.
enum State : uint8_t
{
    booking = 10,
    setting_up,
    waiting_for_download,
    waiting_for_setup,
    waiting_for_values,
    running,
    loading,
    waiting_for_update,
    stopping,
    waiting_for_stop
};

inline constexpr uint8_t tracks = 5;

/// Modes of CAMCON.
namespace mode
{
inline constexpr uint16_t off = 0;
inline constexpr uint16_t on = 2;
inline constexpr uint16_t on_forwards_only = 18;
} // namespace mode

/// When CAMCON changes to the selected track.
namespace track_command
{
inline constexpr uint8_t never = 0;
inline constexpr uint8_t at_once = 2;
inline constexpr uint8_t with_next_period = 4;
} // namespace track_command

inline BlockRules<View> rules(uint16_t fb_id)
{
    return {.fb_id = fb_id,
            .on_disable = OnDisable::own_way,
            .halt_state = stopping,
            .must_halt = [](const View& view) { return view.Internal.Switching; }};
}

inline Pin output_of(const Call& call) { return {call.kept.SlotLatch, call.kept.NumberLatch}; }

/// The windows of a track, in the master's user units.
struct Windows
{
    std::span<const float> on;
    std::span<const float> off;

    /// Returns how many stand before the first one that ends at 0.
    uint8_t count() const;
};

/// One instance of a drive block, and a list for it.
struct BlockWriter
{
    ParameterList& list;
    uint16_t index; ///< in the pool

    uint16_t operator()(BlockParameter parameter) const { return pool_parameter(parameter, index); }

    template <class Value>
    void set(dfx::Parameter<Value> parameter, std::type_identity_t<Value> value) const
    {
        list.set((*this)(parameter), value);
    }
};

/// Converts a position or distance of the master into the REAL that CAMCON takes.
float in_drive_units(const Call& call, float user);

/// Adds the entries that stop CAMCON and give it its master and period, and notes the track command that suits the period.
/// Returns false when the period or its offset has no whole number of drive units.
bool add_master(Call& call, const BlockWriter& camcon, float period, float offset);
/// Returns whether the master has been given another position since the drive was told where a period starts.
bool has_new_position(const Call& call);
/// Returns whether the master has got another period or unit since: then nothing that the drive has is right.
bool has_new_units(const Call& call);
/// Adds one window, counted from 0, of the track that is being written.
void add_window(const Call& call, const BlockWriter& camcon, const Windows& windows, uint8_t window);
/// Adds the entries that stop CAMCON and clear its signal.
void add_stop(const BlockWriter& camcon);

// ---- States

/// Checks and latches what both blocks begin with. Returns false when the block has to wait, or has failed.
bool begin(Call& call, std::optional<Pin> output);
/// Brings the master value to the output's drive, and goes on to `booking`.
Step link_master(Call& call);
/// Sends a list whose last entry waits for all others. Returns whether the manager has accepted it.
bool send(Call& call, ParameterList& list, uint8_t waiting_state);
/// Sets up the cyclic values of the request, and goes on to `waiting_for_values`.
Step read_cyclically(Call& call, CyclicReadRequest& request);
/// Goes to `waiting_for_values`: what the drive has sent before this moment tells nothing of the switch as it is now.
Step await_values(Call& call);
/// Starts CAMCON anew, with its periods where those of the master are now. Goes on to `waiting_for_update`.
Step take_new_position(Call& call, ParameterList& list, const BlockWriter& camcon, float offset,
                       uint16_t running_mode);
Step send_stop(Call& call, ParameterList& list);
Step wait_for_stop(Call& call, uint16_t error);

/// Returns whether `Enable` has fallen in a state that can be left for that; `leave` is the step then.
bool is_disabled(const Call& call);
Step leave(Call& call);

/// Notes a request input, in every call before the states run. Its answer goes when the input has fallen or rises again.
void note_request(const View& view, uint8_t& request, bool input, bool& answer);

} // namespace motion_library::cam_switch
