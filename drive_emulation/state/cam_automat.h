#pragma once
// The cam automat: a state machine that couples a slave to a master. Each state runs a cam or a gear, may lead
// into it by a compensation, and is left by its events. An axis has one automat, and its virtual axis another.
//
// cam/automat_parameters fills this record; cam/automat_cycle runs it, with the help of automat_events,
// automat_transitions and compensation_modes; set_values/automat_movement makes an axis follow it.

#include <cstddef>
#include <cstdint>

#include "state/parameters.h"
#include "state/running_curve.h"

namespace drive_emulation
{

inline constexpr uint32_t last_cam_index = 20;

/// The cams behind this one are only for the block CURVE.
inline constexpr uint32_t last_automat_cam_index = 14;

struct cam_data_slot
{
    CamProfileData* data; ///< from the module's heap, null = empty
    int32_t use_count;    ///< so many blocks CURVE hold the cam
};

/// The cams of one axis. Index 0 of the tables is not used.
struct cam_data_store
{
    uint32_t cam_updown_index; ///< the cam that uploads, downloads and the check of a polynomial mean
    uint32_t cam_pending_len;  ///< bytes that the running download has announced
    const CamProfileData* cam_data_tab[last_cam_index + 1]; ///< the newest cam, null = none
    uint32_t cam_data_len[last_cam_index + 1];
    cam_data_slot cam_slot[last_cam_index + 1][3];
    const CamProfileData* uploaded; ///< by the last upload, which may still run
};

struct spf_rec;

struct camaut_rec;

struct state_change;

namespace automat_state
{
inline constexpr uint8_t base = 0; ///< has no cam: the slave stands and waits
inline constexpr uint8_t last = 14;
inline constexpr uint8_t terminate = 15;
inline constexpr uint8_t count = 16;
inline constexpr uint8_t none = 255; ///< shown by a stopped automat; as a next state it means `terminate`
} // namespace automat_state

/// Bits of the status.
namespace automat_status
{
inline constexpr uint32_t started = 1; ///< it computes set positions, so the axis can come back to them
inline constexpr uint32_t active = 2;  ///< the axis follows them
} // namespace automat_status

namespace function_mode
{
/// A master behind the start of a cam does not hold the slave.
inline constexpr uint32_t runs_before_start = 1;
/// The limits of the axis do not overwrite those of the states.
inline constexpr uint32_t keeps_own_limits = 2;
/// An event enters the next cam at its start also when the master runs backwards.
inline constexpr uint32_t enters_at_start = 4;
inline constexpr uint32_t all = 7;
} // namespace function_mode

namespace message_mode
{
inline constexpr uint32_t also_while_inactive = 1;
inline constexpr uint32_t compensation_warns = 2; ///< exceeded limits are no error
inline constexpr uint32_t all = 3;
} // namespace message_mode

/// When the values that were written under the lock take effect, once it is released.
namespace parameter_lock
{
inline constexpr uint32_t until_transition = 1;
inline constexpr uint32_t until_action = 2; ///< a transition whose event has the action
} // namespace parameter_lock

/// Each is the number of a bit in the event status.
enum class event_type : uint8_t
{
    signal1 = 0, // to 3
    state_end = 4,
    count = 5,
    interval_start = 6,
    trigger1 = 7,
    trigger2 = 8,
    backwards = 9,
    conjunction = 10,
    parameter1 = 11,      // to 14
    interval_start1 = 15, // to 18
    none = 31,
};

constexpr uint32_t event_bit(event_type type) { return 1U << static_cast<uint32_t>(type); }

/// Returns the type that stands `index` places behind the first of its kind.
constexpr event_type nth(event_type first, uint32_t index)
{
    return static_cast<event_type>(static_cast<uint32_t>(first) + index);
}

inline constexpr uint32_t signal_bits = 0xF;
inline constexpr uint32_t events_per_state = 5;
inline constexpr uint32_t parameter_events = 4;
inline constexpr uint32_t relative_starts = 4;

struct camaut_event
{
    event_type type;
    uint8_t next_state;
    bool waits_for_state_end;
    bool action; ///< see parameter_lock::until_action
};

/// The values of a state that can be changed consistently while the automat runs.
struct camaut_factors
{
    int32_t master_factor;
    int32_t slave_factor;
    int32_t master_compensation; ///< a distance or a position, as the compensation mode says
    int32_t slave_compensation;
    uint16_t initial_count;
};

struct parameter_block
{
    float max_master_speed; ///< units/s
    camaut_factors states[automat_state::count];
};

/// Leads from the running curve into a new state.
using change_function = void (*)(pxc_axis& axis, camaut_rec& automat, const state_change& change);

struct camaut_state
{
    uint16_t master_par_id; ///< 0 = the common master
    uint8_t master_slot;
    position_source master;
    uint16_t cam_index;  ///< 0 = the state has not been given a cam
    uint16_t data_index; ///< the cam that it runs: the last index other than 0
    uint16_t repetitions_left;
    int32_t lead_in; ///< master distance at which the cam is entered

    change_function change;
    compensation_limits limits;
    int32_t min_master_compensation;
    int32_t min_slave_compensation;
    int32_t max_slave_compensation;

    camaut_event events[events_per_state];
    const uint32_t* trigger_stamp[2];
    uint32_t event_mask;       ///< bits of all its events
    uint32_t transition_mask;  ///< bits that end the state at once
    uint32_t conjunction_mask; ///< bits that together are the event `conjunction`

    bool has_event(event_type type) const { return (event_mask & event_bit(type)) != 0; }
};

/// A source whose last value stands in for one that is no number.
struct followed_source
{
    position_source source;
    axis_position last;

    long_position read();
    /// Returns a position with this source added. Most automats have no additive source, and pay nothing for it.
    long_position added_to(const long_position& position)
    {
        return source.units == &zero_i4 && source.fraction == &zero_r4 ? position : position + read();
    }
};

struct master_slot
{
    uint16_t par_id;
    followed_source input;
    long_position position; ///< with the additive master, counted on where the source wraps
    double travel;          ///< in the last cycle
};

inline constexpr size_t master_slots = 4;

/// The master positions at which a state may start: one in each interval, and up to four behind each of them.
struct interval_grid
{
    int32_t start_position;
    /// Record 0 holds the interval, the others the relative start positions.
    struct record
    {
        int32_t threshold;
        uint8_t next;
    } records[1 + relative_starts];
    uint8_t current;
    uint8_t edited;
    bool is_new;               ///< no point has been reached since the grid was laid
    long_position start;       ///< start of the interval that the master is in
    long_position last_tested; ///< the master at the last test of record 0

    int32_t interval() const { return records[0].threshold; }
};

struct trigger_latch
{
    uint32_t last_stamp;
    int32_t delay; ///< us
    int32_t master;
    int32_t slave;
};

struct parameter_event
{
    const int32_t* source;
    int32_t last_value;
    long_position master; ///< at the event
    cycfct_el node;
};

enum class abort_reason
{
    end,
    error,
};

struct camaut_rec
{
    const spf_rec* owner; ///< the profile record of the axis that follows
    void (*abort)(pxc_axis& axis, abort_reason reason);

    // The program
    camaut_state states[automat_state::count];
    parameter_block active;
    parameter_block inactive; ///< differs only by what has been written under the lock
    uint32_t lock;            ///< 0 or a parameter_lock
    uint32_t pending_switch;  ///< the last lock, until its values have taken effect
    uint8_t edited_state;
    uint8_t edited_event;
    uint8_t start_state;
    int32_t start_distance; ///< of the master within the first cam; negative: the slave starts at its speed
    uint32_t keeps_grid;    ///< 1: the base state does not lay the grid anew
    uint32_t function_mode;
    uint32_t message_mode;
    const CamProfileData* cams[last_automat_cam_index + 1]; ///< the store, as of the last start or transition
    bool cams_changed;

    // Inputs
    master_slot masters[master_slots]; ///< the common master, and those of single states
    followed_source additive_master;
    followed_source additive_slave;
    followed_source slave_scale;
    bool has_slave_scale;
    interval_grid grid;
    trigger_latch triggers[2];
    const int32_t* slave_latch;
    int32_t last_slave_latch;
    parameter_event parameter_inputs[parameter_events];

    // The run
    camaut_state* state; ///< null while it is stopped
    uint8_t slot;        ///< the slot of the actual master
    running_curve curve;
    long_position additive_slave_at_start;
    bool first_cycle;
    int32_t overruns;  ///< cycles in a row with the master beyond the curve; negative: behind it
    uint32_t reported; ///< one bit for each automat_report since the start

    // What parameters show
    uint32_t status;
    uint32_t state_index;
    uint32_t cam_type; ///< 1 while a compensation runs
    uint32_t cam_index;
    uint32_t event_status;
    uint32_t transition_count;
    int32_t master_offset;
    int32_t slave_offset;
    int32_t start_shift; ///< set position of the axis minus that of the automat, at the last start
    float relative_master;
    axis_position slave_position;
    axis_position set_position; ///< with the additive slave

    const master_slot& master() const { return masters[slot]; }
    /// Returns the way of the master since the beginning of the running curve.
    double master_way() const { return as_double(master().position - curve.master_offset); }
    bool is_in(uint8_t index) const { return state == &states[index]; }
};

} // namespace drive_emulation
