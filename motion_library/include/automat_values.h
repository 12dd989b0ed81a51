/// The named values of a drive's cam automat. The automat is a state machine in the slave's drive: each of its states
/// couples the slave to the master by a cam or a gear, may enter it through a compensation, and is left by events.
#pragma once

#include <cstdint>

/// What makes the automat leave a state.
namespace automat_event
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t start_position = 10;   ///< the master passes the start position or a later interval
inline constexpr uint8_t repetitions_done = 11; ///< the state has run `InitialRepetitions` times
inline constexpr uint8_t state_end = 12;        ///< the master has run through the state
/// The master has moved back before the start of the state. The next state is entered at its end, so that one has to lead here
/// again: else a master that trembles displaces all that follows. Without this event, the slave waits at the start.
inline constexpr uint8_t before_state = 13;
/// The next two events of the state have both occurred. Each of them also acts by itself, so lead both back to this state. A
/// signal that has to be kept until a start position comes gets `event_attribute::at_state_end`. Never give that to the start
/// position: the slave would jump into its cam.
inline constexpr uint8_t both_next = 15;
inline constexpr uint8_t parameter_1 = 16; ///< the value of event ParID 1 has changed from 0
inline constexpr uint8_t parameter_2 = 17;
inline constexpr uint8_t parameter_3 = 18;
inline constexpr uint8_t parameter_4 = 19;
inline constexpr uint8_t trigger_1_rising = 20;
inline constexpr uint8_t trigger_1_falling = 21;
inline constexpr uint8_t trigger_2_rising = 22;
inline constexpr uint8_t trigger_2_falling = 23;
/// The master passes relative start position 1 of an interval.
inline constexpr uint8_t relative_start_1 = 41;
inline constexpr uint8_t relative_start_2 = 42;
inline constexpr uint8_t relative_start_3 = 43;
inline constexpr uint8_t relative_start_4 = 44;
inline constexpr uint8_t signal_1 = 91;
inline constexpr uint8_t signal_2 = 92;
inline constexpr uint8_t signal_3 = 93;
inline constexpr uint8_t signal_4 = 94;
} // namespace automat_event

/// When an event that has occurred takes effect.
namespace event_attribute
{
inline constexpr uint8_t at_once = 0;
inline constexpr uint8_t at_state_end = 12;
} // namespace event_attribute

/// What an event does beside changing the state.
namespace event_action
{
inline constexpr uint32_t none = 0;
inline constexpr uint32_t take_parameters = 1; ///< see `automat_lock::until_action`
} // namespace event_action

/// State numbers beside 0 to 14.
namespace automat_state
{
inline constexpr uint8_t end = 255; ///< as next state it ends the automat; as actual state it does not run
} // namespace automat_state

/// Cams that every drive has, beside those that are loaded under the indices 1 to 14.
namespace cam_index
{
inline constexpr uint16_t none = 0;
inline constexpr uint16_t last_loaded = 14;
/// Master and slave length 1: the state's factors make a gear of it. Choose them so great that the master needs more than a
/// cycle of the drive for a length, 300 and 200 in place of 3 and 2: else the drive stops the slave with its error 5102.
inline constexpr uint16_t line = 0xFFFF;
inline constexpr uint16_t point = 0xFFFE; ///< length 0: the state consists of its compensation
} // namespace cam_index

/// How a state is entered: `CompMode`.
namespace compensation_mode
{
inline constexpr uint8_t none = 0;
inline constexpr uint8_t distances = 30;    ///< over the compensation distances, then the cam
inline constexpr uint8_t with_cams = 31;    ///< the distances include half of the cams on both sides
inline constexpr uint8_t master_latch = 32; ///< the master distance counts from a latched position
/// The slave distance is a position of the drive, which counts on over all turns of a periodic slave.
inline constexpr uint8_t slave_absolute = 33;
inline constexpr uint8_t slave_latch = 34;      ///< the slave distance counts from a latched position
inline constexpr uint8_t distances_direct = 35; ///< as `distances`, also out of the middle of a cam
/// The next three modes only bring the slave to the speed of the cam. The first does so at `CompMaxAccel1`, the second
/// over the master distance, the third over the slave distance.
inline constexpr uint8_t speed_by_acceleration = 36;
inline constexpr uint8_t speed_by_master_distance = 37;
inline constexpr uint8_t speed_by_slave_distance = 38;
inline constexpr uint8_t online_speed = 39;    ///< the slave catches up with the speed that the master has
inline constexpr uint8_t both_absolute = 40;   ///< both distances are positions
inline constexpr uint8_t master_interval = 41; ///< as `both_absolute`, the master's within the start interval
} // namespace compensation_mode

/// `LockMode`: when the factors, distances and master speed that are written while the automat runs take effect. They wait as long
/// as a lock is set. Once it is released, the next start of the automat takes them in any case.
///
/// Only the first pass of a `StartState` other than 0 may have old ones among them, if anybody has written parameters of the drive by
/// number or by a sequence before they took effect. Then write the data once more before the start.
namespace automat_lock
{
inline constexpr uint8_t none = 0;             ///< each by itself, when its state is entered next
inline constexpr uint8_t until_next_state = 1; ///< together, at the next change of state
inline constexpr uint8_t until_action = 2;     ///< together, at an event with `event_action::take_parameters`
} // namespace automat_lock

/// Bits of the four signals.
namespace automat_signal
{
inline constexpr uint8_t signal_1 = 0x1;
inline constexpr uint8_t signal_2 = 0x2;
inline constexpr uint8_t signal_3 = 0x4;
inline constexpr uint8_t signal_4 = 0x8;
inline constexpr uint8_t all = 0xF;
} // namespace automat_signal

/// Where the start intervals lie after the automat has come back to its state 0.
namespace automat_start_mode
{
inline constexpr uint8_t grid_anew = 0; ///< they are laid out again from the start position
inline constexpr uint8_t keep_grid = 1; ///< they run on as since the start
} // namespace automat_start_mode

/// `CamTableID` of the extended cam couplings: 1 to 14 for a cam in the slave's drive, or this.
namespace cam_table_id
{
inline constexpr uint8_t line = 253; ///< a straight line of master and slave length 1, see `cam_index::line`
} // namespace cam_table_id
