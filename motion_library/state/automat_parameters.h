/// The parameters of a drive's cam automat, as the drive has them: a list then carries only what changes.
#pragma once

#include <cstdint>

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
    CamAutStateShadow state[automat_states];
};

/// Sets a shadow to the automat of a drive that has just started, without the axis's limits.
void set_automat_defaults(CamAutParShadow&);

/// These set the common part, one state, or all of them to what a reset leaves in the drive: the defaults, with the
/// limits of the axis.
void reload_common_shadow(CamAutParShadow&, const CamAutParShadow& defaults);
void reload_state_shadow(CamAutStateShadow&, const CamAutStateShadow& defaults, const DRX40AXIS_typ&);
void reload_automat_shadow(CamAutParShadow&, const CamAutParShadow& defaults, const DRX40AXIS_typ&);

} // namespace motion_library
