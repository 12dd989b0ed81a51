/*
 * Converts the user's automat data into drive units and enters them in a parameter list through an
 * AutomatList. The conversions don't stop at a bad value but remember it in all_converted_, so a
 * caller fills the list first and asks all_converted() before sending. choose() has to come before
 * the parameters of a state, since it selects both the state and the master whose units apply. The
 * shadows kept for the slave tell what the drive holds, and decide the order of entries and what
 * can be left out. With runs_ set, parameters such as modes, masters and event types are not
 * entered.
 */
#include "cam/automat/data_writer.h"

#include "frame/unit_conversion.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cfloat>

namespace motion_library::automat
{

namespace
{

// Covers pool_size parameters from the first on: if the first were 1000, 1007 would belong to it
// and 1008 would not.
bool is_shift_generator(uint16_t par_id)
{
    constexpr uint16_t pool_size = 8;
    const uint16_t first = pool_parameter(dfx::mpgen::output_value_i4, 0);
    return par_id >= first && par_id < first + pool_size;
}

/// A place within the period stays one. Any other position is the master's own, as its drive counts it, and may be turns ahead.
int32_t drive_position_in_period(const ModuloRecord& units, int32_t position)
{
    const auto period = static_cast<int32_t>(units.period);
    // Without a period there is nothing to reduce.
    if (period == 0 || (position >= 0 && position < period))
        return position;
    const PeriodicPosition now = position_of(units);
    const int32_t from_base = position - now.base; // wraps
    // With period 1000, base 5000 and the master at 300 inside, position 6200 gives 1200, which is
    // 900 ahead and is reduced to 200. Position 6500 gives 1500, which is 1200 ahead, and stays
    // 1500 so that the full turn is kept.
    const bool is_turns_ahead = from_base - now.inside >= period;
    return is_turns_ahead ? from_base : split_position(from_base, units.period).inside;
}

} // namespace

bool has_user_data(const McObj& slave)
{
    // The 0 lets a slave pass for which no writer is noted. A block outside this list that has
    // noted itself makes a start fail with automat_data_not_initialized.
    constexpr uint16_t writers[] = {0,
                                    fb_id::MC_KQ_AutControl,
                                    fb_id::MC_KQ_InitAutEvent,
                                    fb_id::MC_KQ_InitAutPar,
                                    fb_id::MC_KQ_InitAutState,
                                    fb_id::MC_KQ_InitAutData};
    return std::ranges::find(writers, slave.autParFbId) != std::end(writers);
}

// Unlike has_user_data() this leaves out 0: there must be a known writer whose data are now being
// changed.
bool changes_parts(const McObj& slave) { return slave.autParFbId != 0 && has_user_data(slave); }

uint16_t take_common_part(CamAutCommon_typ& common, DRX40AXIS_typ* slave, DRX40AXIS_typ*& master)
{
    // Also sets the caller's master, which the MasterLink is built from afterwards.
    if (const uint16_t error = choose_master(common.Master, common.MasterParID, slave, master))
        return error;
    common.StartInterval = std::max(common.StartInterval, 1.0F);
    // The first relative start position has to be 0, because intervals() enters positions only
    // from number 1 on. NaN fails the comparison too and is refused.
    return std::abs(common.RelStartPosition[0]) <= FLT_EPSILON ? 0 : error::input_parameter_invalid;
}

void publish(const MasterLink& master, int32_t start_in_period, float max_speed)
{
    master.publish(max_speed);
    object_of(master.slave).coupling.autStartPosInPeriod = start_in_period;
}

// ---- Conversions

int32_t DataWriter::of_master(float position)
{
    // Uses master_, which choose() may have pointed at the state's own master. On failure the list
    // is still filled, but all_converted() tells the caller not to send it.
    int32_t drive = 0;
    all_converted_ &= master_.to_position(position, drive);
    return drive;
}

int32_t DataWriter::of_slave(float distance)
{
    int32_t drive = 0;
    all_converted_ &= to_drive_position(object_of(link_.slave).modulo, distance, drive);
    return drive;
}

float DataWriter::finite(float value)
{
    // Catches infinity and NaN, which a speed conversion can pass on from the user's value.
    all_converted_ &= std::isfinite(value);
    return value;
}

// ---- The common part

int32_t DataWriter::start_in_period(const CamAutCommon_typ& common)
{
    if ((common.StartMode & start_position_in_drive_units) != 0)
        return drive_position_in_period(link_.units(), common.StartPositionDrive);
    int32_t drive = 0;
    // Uses the common master even when a state with another one is chosen, since the start
    // position belongs to the whole automat.
    all_converted_ &= link_.to_position(common.StartPosition, drive);
    return drive;
}

void DataWriter::start_position(int32_t in_period)
{
    automat_.set(aut::start_position, link_.start_position(in_period));
}

void DataWriter::start_mode(const CamAutCommon_typ& common)
{
    // The flag for drive units only tells start_in_period() how to read the position; it is
    // removed before the mode goes to the drive.
    if (!runs_)
        automat_.set(aut::start_mode, common.StartMode & ~start_position_in_drive_units);
}

/// At no time may the drive have a place beyond its interval.
void DataWriter::intervals(const CamAutCommon_typ& common)
{
    // Going from 1000 to 400, the relative positions are entered first and the interval last; from
    // 400 to 1000 the interval comes first. In the wrong order a position of 700 would for a
    // moment lie beyond an interval of 400.
    const int32_t interval = of_master(common.StartInterval);
    const int32_t before = object_of(link_.slave).automat.startInterval;
    const bool shrinks = interval < before;
    for (uint8_t number = 1; number < std::size(common.RelStartPosition) && before < 1; ++number)
        automat_.relative_start(number, 0); // somebody else has written the interval
    if (!shrinks)
        automat_.set(aut::start_interval, interval);
    for (uint8_t number = 1; number < std::size(common.RelStartPosition); ++number)
        automat_.relative_start(number, of_master(common.RelStartPosition[number]));
    if (shrinks)
        automat_.set(aut::start_interval, interval);
}

void DataWriter::start_distance_and_speed(const CamAutCommon_typ& common)
{
    automat_.set(aut::start_distance, of_master(common.StartDistance));
    automat_.set_in_force(aut::max_master_speed, finite(link_.to_speed(common.MaxMasterSpeed)));
}

void DataWriter::additive_axes(uint16_t master, uint16_t slave, Entering entering)
{
    const CamAutParShadow& drive = object_of(link_.slave).automat;
    // A 0 from the user does not remove a shift generator that is connected there, which would cut
    // off its shift. Any other source is replaced by 0, and a value other than 0 is entered in
    // either case.
    if (master != 0 || !is_shift_generator(drive.addMasterParId))
        automat_.set(aut::additive_master, master, entering);
    if (slave != 0 || !is_shift_generator(drive.addSlaveParId))
        automat_.set(aut::additive_slave, slave, entering);
}

void DataWriter::sources(const CamAutCommon_typ& common)
{
    automat_.set(aut::slave_factor_source, common.SlaveFactorParID);
    int number = 1;
    for (const uint16_t source : common.EventParID)
        automat_.event_source(number++, source);
    automat_.set(aut::slave_latch_source, common.SlaveLatchParID);
}

// ---- A state

CamAutStateShadow* DataWriter::shadow() const
{
    // Null for an index outside the automat's states; the functions for the limits check for it.
    return state_ < automat_states ? &object_of(link_.slave).automat.state[state_] : nullptr;
}

void DataWriter::choose(uint8_t index, const CamAutState_typ& state)
{
    state_ = index;
    // A state without a master of its own uses the common one. Later of_master() calls count in
    // the units of that master.
    master_.parId = state.MasterParID != 0 ? state.MasterParID : link_.parId;
    automat_.state(index);
}

void DataWriter::release_state_masters(const CamAutData_typ& data)
{
    // Clears the masters that the new data replace before the states themselves are written. If
    // the drive holds 500 and the data ask for 600, 0 is entered here and 600 later by
    // state_master(); if both are 500, nothing is entered. Skipped states keep theirs.
    const CamAutStateShadow* const drive = object_of(link_.slave).automat.state;
    for (uint8_t index = 1; index < automat_states && !runs_; ++index) {
        const CamAutState_typ& state = data.State[index];
        const uint16_t next = state.CamDataIndex != cam_index::none ? state.MasterParID : 0;
        if (state.Skip == 0 && drive[index].masterParId != 0 && drive[index].masterParId != next)
            automat_.state(index).set(aut::state_master, 0);
    }
}

void DataWriter::parameters(const CamAutState_typ& state, PlainEntry plain)
{
    if (state.CamDataIndex == cam_index::none) { // the drive would refuse what else an unused state may hold
        automat_.set(aut::cam, cam_index::none);
        return;
    }
    state_master(state);
    cam(state);
    initial_repetitions(state);
    automat_.set(aut::repetitions, state.Repetitions);

    constexpr uint8_t none = compensation_mode::none;
    const uint8_t drive_mode = shadow()->compMode;
    // The mode is entered when the data or the drive have one, so an old compensation is also
    // taken back to none.
    if (state.CompMode != none || drive_mode != none)
        compensation(state);
    // A running automat doesn't get a new mode from compensation(). If the drive has none, it
    // stays so, and an entry distance meant for the new mode would not fit.
    const bool keeps_none = runs_ && drive_mode == none;
    if (plain == PlainEntry::as_written || (state.CompMode != none && !keeps_none))
        entry_distance(state);
    else if (!runs_)
        automat_.set(aut::entry_distance, 0);
    // Distances and limits have no use without a compensation.
    if (state.CompMode == none)
        return;
    distances(state);
    if (state.CompLimits != 0)
        own_limits(state);
    else
        default_limits();
}

void DataWriter::state_master(const CamAutState_typ& state)
{
    if (!runs_)
        automat_.set(aut::state_master, state.MasterParID);
}

void DataWriter::cam(const CamAutState_typ& state)
{
    automat_.set(aut::cam, state.CamDataIndex);
    automat_.set_in_force(aut::master_factor, state.MasterFactor)
        .set_in_force(aut::slave_factor, state.SlaveFactor);
}

/// The drive refuses 0.
void DataWriter::initial_repetitions(const CamAutState_typ& state)
{
    // So 0 means that the drive keeps the value it has.
    if (state.InitialRepetitions != 0)
        automat_.set_in_force(aut::initial_repetitions, state.InitialRepetitions);
}

void DataWriter::compensation(const CamAutState_typ& state)
{
    if (!runs_)
        automat_.set(aut::compensation, state.CompMode);
}

void DataWriter::distances(const CamAutState_typ& state)
{
    // The two distances have different units: one goes through the state's master, the other
    // through the slave.
    automat_.set_in_force(aut::master_distance, of_master(state.CompMasterDistance));
    automat_.set_in_force(aut::slave_distance, of_slave(state.CompSlaveDistance));
}

void DataWriter::entry_distance(const CamAutState_typ& state)
{
    automat_.set(aut::entry_distance, of_master(state.MasterEntryDistance));
}

void DataWriter::own_limits(const CamAutState_typ& state)
{
    // The accelerations use the same conversion as the speeds. The jolt time is not converted,
    // only checked.
    const auto speed = [this](float user) {
        return finite(to_drive_speed(object_of(link_.slave).modulo, user));
    };
    automat_.set(aut::min_master_distance, of_master(state.CompMinMasterDistance))
        .set(aut::min_slave_distance, of_slave(state.CompMinSlaveDistance))
        .set(aut::max_slave_distance, of_slave(state.CompMaxSlaveDistance))
        .set(aut::min_slave_speed, speed(state.CompMinSlaveVelocity))
        .set(aut::max_slave_speed, speed(state.CompMaxSlaveVelocity))
        .set(aut::max_acceleration_1, speed(state.CompMaxAccel1))
        .set(aut::max_acceleration_2, speed(state.CompMaxAccel2))
        .set(aut::jolt_time, finite(state.CompJoltTime));
    // Remembers that the drive may now differ from its defaults, so that default_limits() has
    // something to take back when CompLimits returns to 0.
    if (CamAutStateShadow* drive = shadow())
        drive->limitsSent = 1;
}

/// The mark goes only when the drive has the defaults, since the list may have to be built again.
void DataWriter::default_limits()
{
    CamAutStateShadow* drive = shadow();
    if (drive == nullptr || drive->limitsSent == 0)
        return;
    // Built from the slave's stored defaults, so that each limit can be compared with what the
    // drive has.
    CamAutStateShadow fresh;
    reload_state_shadow(fresh, object_of(link_.slave).autParDefaults->state[state_], *link_.slave);
    const uint16_t before = automat_.list().count();
    for (const auto limit : {aut::min_master_distance, aut::min_slave_distance, aut::max_slave_distance})
        automat_.set(limit, fresh.*limit.shadow, Entering::changes);
    for (const auto limit : {aut::min_slave_speed, aut::max_slave_speed, aut::max_acceleration_1,
                             aut::max_acceleration_2, aut::jolt_time})
        automat_.set(limit, fresh.*limit.shadow, Entering::changes);
    // Entering::changes adds only limits that differ. If some were added the mark stays at 1 and a
    // later pass checks again; when the count no longer grows, the drive has the defaults and the
    // mark becomes 0.
    drive->limitsSent = automat_.list().count() != before;
}

void DataWriter::event(uint8_t index, const CamAutEvent_typ& event)
{
    automat_.event(index);
    if (!runs_)
        automat_.set(aut::type, event.Type);
    // An unused event needs its type at most; attribute, action and next state are not looked at.
    if (event.Type == automat_event::none)
        return;
    if (!runs_)
        automat_.set(aut::attribute, event.Attribute);
    // Unlike type and attribute, these two are entered in a running automat as well.
    automat_.set(aut::action, event.Action).set(aut::next_state, event.NextState);
}

} // namespace motion_library::automat
