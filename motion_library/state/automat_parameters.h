/// The parameters of a drive's cam automat, as the drive has them: a list then carries only what changes.
#pragma once

#include "state/parid_table.h"

#include <cstdint>
#include <cstring>

struct DRX40AXIS_typ;

namespace motion_library
{

inline constexpr int automat_states = 15;
inline constexpr int automat_events = 5;

/// One event of a state, as the drive has it.
struct CamAutEventShadow
{
    uint8_t type;
    uint8_t attribute;
    uint8_t nextState;
    uint32_t action;
};

/// One state of the automat as the drive has it, in drive units.
struct CamAutStateShadow
{
    uint16_t camDataIndex;
    uint8_t compMode;
    int32_t masterFactor;
    int32_t slaveFactor;
    int32_t compMasterDistance;
    int32_t compSlaveDistance;
    uint16_t initialRepetitions;
    uint16_t repetitions;
    int32_t masterEntryDistance;
    uint16_t masterParId;
    uint16_t limitsSent; ///< the limits below come from user values
    int32_t compMinMasterDistance;
    int32_t compMinSlaveDistance;
    int32_t compMaxSlaveDistance;
    float compMinSlaveVelocity;
    float compMaxSlaveVelocity;
    float compMaxAccel1;
    float compMaxAccel2;
    float compJoltTime;
    CamAutEventShadow event[automat_events];
};

/// The whole automat as the drive has it: what all states have in common, then the states.
struct CamAutParShadow
{
    int32_t startPosition;
    int32_t startInterval;
    int32_t relStartPosition[5]; ///< [0] is never written
    int32_t startDistance;
    float maxMasterSpeed;
    uint8_t startState;
    uint8_t startMode;
    uint16_t masterParId;
    uint16_t addMasterParId;
    uint16_t addSlaveParId;
    uint16_t slaveFactorParId;
    uint16_t eventParId[4];
    uint16_t slaveLatchParId;
    uint8_t lock;   ///< one of `automat_lock`, as it is now
    bool wasLocked; ///< since the last reset, so written values may still wait in the drive
    /// The lock is that of a writer whose lists belong together. If the next one finds this, nobody will release it any more.
    bool writerLock;
    bool wasStarted; ///< by the user since the last reset, so a halted pass may wait for its restart
    CamAutStateShadow state[automat_states];
};

/// A parameter of the automat, with its place in the common part, a state or an event of the shadow.
template <class Record, class Value>
struct AutomatParameter
{
    Slot slot;
    Value Record::*shadow;
};

namespace aut
{
template <class Value>
using Common = AutomatParameter<CamAutParShadow, Value>;
template <class Value>
using OfState = AutomatParameter<CamAutStateShadow, Value>;
template <class Value>
using OfEvent = AutomatParameter<CamAutEventShadow, Value>;

// clang-format off
inline constexpr Common<uint16_t> master              = {Slot::automat_master,              &CamAutParShadow::masterParId};
inline constexpr Common<uint16_t> additive_master     = {Slot::automat_additive_master,     &CamAutParShadow::addMasterParId};
inline constexpr Common<uint16_t> additive_slave      = {Slot::automat_additive_slave,      &CamAutParShadow::addSlaveParId};
inline constexpr Common<int32_t>  start_position      = {Slot::automat_start_position,      &CamAutParShadow::startPosition};
inline constexpr Common<uint8_t>  start_mode          = {Slot::automat_start_mode,          &CamAutParShadow::startMode};
inline constexpr Common<int32_t>  start_interval      = {Slot::automat_start_interval,      &CamAutParShadow::startInterval};
inline constexpr Common<uint8_t>  start_state         = {Slot::automat_start_state,         &CamAutParShadow::startState};
inline constexpr Common<int32_t>  start_distance      = {Slot::automat_start_distance,      &CamAutParShadow::startDistance};
inline constexpr Common<float>    max_master_speed    = {Slot::automat_max_master_speed,    &CamAutParShadow::maxMasterSpeed};
inline constexpr Common<uint16_t> slave_factor_source = {Slot::automat_slave_factor_source, &CamAutParShadow::slaveFactorParId};
inline constexpr Common<uint16_t> slave_latch_source  = {Slot::automat_slave_latch_source,  &CamAutParShadow::slaveLatchParId};

inline constexpr OfState<uint16_t> state_master        = {Slot::automat_state_master,             &CamAutStateShadow::masterParId};
inline constexpr OfState<uint16_t> cam                 = {Slot::automat_cam_index,                &CamAutStateShadow::camDataIndex};
inline constexpr OfState<int32_t>  master_factor       = {Slot::automat_master_factor,            &CamAutStateShadow::masterFactor};
inline constexpr OfState<int32_t>  slave_factor        = {Slot::automat_slave_factor,             &CamAutStateShadow::slaveFactor};
inline constexpr OfState<uint16_t> initial_repetitions = {Slot::automat_initial_repetitions,      &CamAutStateShadow::initialRepetitions};
inline constexpr OfState<uint16_t> repetitions         = {Slot::automat_repetitions,              &CamAutStateShadow::repetitions};
inline constexpr OfState<uint8_t>  compensation        = {Slot::automat_comp_mode,                &CamAutStateShadow::compMode};
inline constexpr OfState<int32_t>  master_distance     = {Slot::automat_comp_master_distance,     &CamAutStateShadow::compMasterDistance};
inline constexpr OfState<int32_t>  slave_distance      = {Slot::automat_comp_slave_distance,      &CamAutStateShadow::compSlaveDistance};
inline constexpr OfState<int32_t>  entry_distance      = {Slot::automat_master_entry_distance,    &CamAutStateShadow::masterEntryDistance};
inline constexpr OfState<int32_t>  min_master_distance = {Slot::automat_comp_min_master_distance, &CamAutStateShadow::compMinMasterDistance};
inline constexpr OfState<int32_t>  min_slave_distance  = {Slot::automat_comp_min_slave_distance,  &CamAutStateShadow::compMinSlaveDistance};
inline constexpr OfState<int32_t>  max_slave_distance  = {Slot::automat_comp_max_slave_distance,  &CamAutStateShadow::compMaxSlaveDistance};
inline constexpr OfState<float>    min_slave_speed     = {Slot::automat_comp_min_slave_speed,     &CamAutStateShadow::compMinSlaveVelocity};
inline constexpr OfState<float>    max_slave_speed     = {Slot::automat_comp_max_slave_speed,     &CamAutStateShadow::compMaxSlaveVelocity};
inline constexpr OfState<float>    max_acceleration_1  = {Slot::automat_comp_max_accel_1,         &CamAutStateShadow::compMaxAccel1};
inline constexpr OfState<float>    max_acceleration_2  = {Slot::automat_comp_max_accel_2,         &CamAutStateShadow::compMaxAccel2};
inline constexpr OfState<float>    jolt_time           = {Slot::automat_comp_jolt_time,           &CamAutStateShadow::compJoltTime};

inline constexpr OfEvent<uint8_t>  type       = {Slot::automat_event_type,      &CamAutEventShadow::type};
inline constexpr OfEvent<uint8_t>  attribute  = {Slot::automat_event_attribute, &CamAutEventShadow::attribute};
inline constexpr OfEvent<uint32_t> action     = {Slot::automat_event_action,    &CamAutEventShadow::action};
inline constexpr OfEvent<uint8_t>  next_state = {Slot::automat_next_state,      &CamAutEventShadow::nextState};
// clang-format on
} // namespace aut

/// Returns whether it is a setting of the automat, and no command or choice that every list makes anew.
bool sets_automat(Slot);

/// Sets a shadow to the automat of a drive that has just started, without the axis's limits.
void set_automat_defaults(CamAutParShadow&);

/// These set the common part, one state, or all of them to what a reset leaves in the drive: the defaults, with the
/// limits of the axis.
void reload_common_shadow(CamAutParShadow&, const CamAutParShadow& defaults);
void reload_state_shadow(CamAutStateShadow&, const CamAutStateShadow& defaults, const DRX40AXIS_typ&);
void reload_automat_shadow(CamAutParShadow&, const CamAutParShadow& defaults, const DRX40AXIS_typ&);

/// Makes a shadow unlike whatever is written next: it gives no event type, mode or parameter that exists, and no likely number.
template <class Value>
void distrust(Value& shadow)
{
    std::memset(&shadow, 0xEE, sizeof(shadow));
}

/// Returns whether the drive has the value of a shadow. Any other value means nothing, and must not be sent.
template <class Value>
bool is_known(const Value& shadow)
{
    Value unknown;
    distrust(unknown);
    return std::memcmp(&shadow, &unknown, sizeof(shadow)) != 0;
}

/// These distrust the shadow of one parameter, in all states; those of the states, but for their cams; and all that somebody else
/// may have changed. They are for an automat with data of the user's. A coupling reads in the shadows what its program is.
void distrust_value(CamAutParShadow&, Slot);
/// Does so for the limits that the user has given to states.
void distrust_limits(CamAutParShadow&);
void distrust_states(CamAutParShadow&);
/// The additive sources stay: they tell whether a shift is connected.
void distrust_common(CamAutParShadow&);
void distrust_all(CamAutParShadow&);

} // namespace motion_library
