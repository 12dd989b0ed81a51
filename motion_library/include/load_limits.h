/// Load limits: while a block is enabled, the drive's torque limiter takes its limits from it instead of the axis's
/// parameters. They need a real axis on a servo drive or a simulated one, in any state; an emulated drive has no limiter.
/// Torques in Nm, never negative. Directions are those of the axis, also when its encoder counts inverted.
///
/// A block puts the limiter back when `Enable` falls and before it shows an error, and stays Busy until then. After a lost
/// connection the library does so when the drive is back. Nothing resumes by itself.
#pragma once

#include "motion_block.h"

/// `Direction` of `MC_LimitLoad`.
namespace load_direction
{
inline constexpr uint8_t positive = 0;
inline constexpr uint8_t negative = 1;
inline constexpr uint8_t both = 2;
} // namespace load_direction

/// `Mode` of `MC_KQ_LimitLoad` and `MC_KQ_LimitLoadCam`.
namespace load_limit_mode
{
inline constexpr uint8_t standard = 0;
inline constexpr uint8_t add_feed_forward = 1; ///< the feed-forward current is added behind the limiter
} // namespace load_limit_mode

/// What a block has of the torque limiter of its axis.
struct LimiterShare
{
    uint8_t flags;      ///< the block's bits among those that the axis keeps
    uint8_t bentLimits; ///< one bit for each limit that the block has wired anew
    uint8_t resetCount; ///< the axis's count of resets when the block took the bits
};

/// Limits the accelerating torque to `Load`, which goes to the drive in every cycle. An axis takes one instance for each
/// direction, or one for both. Each keeps four bytes of the cyclic data to the drive until the drive restarts.
struct MC_LimitLoad_typ
{
    static constexpr auto exported_name = "MC_LimitLoad";

    DRX40AXIS_typ* Axis; ///< in
    float Load;          ///< in; may change at any time
    uint8_t Direction;   ///< in, one of `load_direction`; taken when `Enable` rises
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t DirectionLatch;
    LimiterShare Share;
    uint16_t ErrorNumber;
    bool EnableFell;
    uint8_t State;
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t reserved_26;
    uint8_t CyclicMark;
    uint16_t ValueOffset;
    uint16_t LoadParID; ///< the variable in the drive that takes `Load`
    uint16_t DeferredError;
    uint8_t reserved_34[2];
    bool Enable;   ///< in
    bool Busy;     ///< out
    bool Active;   ///< out: the limit is in force
    bool Limiting; ///< out: the limit holds the torque back
    bool Error;    ///< out
};
MOTION_BLOCK(MC_LimitLoad);

/// Sets all four limits, each from a value or from a parameter of the drive. No other load limit can be enabled on the axis
/// meanwhile. Changed limits count from the next edge of `Update`.
struct MC_KQ_LimitLoad_typ
{
    static constexpr auto exported_name = "MC_KQ_LimitLoad";

    DRX40AXIS_typ* Axis;          ///< in
    float PosAccelTorque;         ///< in
    float PosDecelTorque;         ///< in
    float NegAccelTorque;         ///< in
    float NegDecelTorque;         ///< in
    uint8_t Mode;                 ///< in, one of `load_limit_mode`; taken when `Enable` rises
    uint16_t PosAccelTorqueParID; ///< in, gives the limit in place of the value; 0 = none
    uint16_t PosDecelTorqueParID; ///< in, as `PosAccelTorqueParID`
    uint16_t NegAccelTorqueParID; ///< in, as `PosAccelTorqueParID`
    uint16_t NegDecelTorqueParID; ///< in, as `PosAccelTorqueParID`
    uint16_t ErrorID;             ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ModeLatch;
    uint8_t UpdateLatch;
    LimiterShare Share;
    uint8_t reserved_41;
    uint16_t ErrorNumber;
    uint8_t reserved_44;
    uint8_t State;
    bool EnableFell;
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t reserved_49[3];
    uint16_t ValueOffset;
    uint8_t reserved_54[2];
    uint16_t DeferredError;
    uint8_t reserved_58[2];
    float SentTorque[4]; ///< in the order of the limiter
    uint16_t SentParID[4];
    bool Enable;     ///< in
    bool Update;     ///< in, a rising edge takes the limits anew
    bool Busy;       ///< out
    bool Active;     ///< out: the limits are in force
    bool Limiting;   ///< out: a limit holds the torque back
    bool Error;      ///< out
    bool UpdateDone; ///< out: the drive has the last update; shown while `Update` is set, one call at least
};
MOTION_BLOCK(MC_KQ_LimitLoad);

/// Takes the limit of the accelerating torque of each direction from a cam profile over the axis's position; on an axis with
/// a period the profile repeats. The profiles have been downloaded to the drive. No other load limit can be enabled on the
/// axis meanwhile. Changed profiles and factors count from the next edge of `Update`.
struct MC_KQ_LimitLoadCam_typ
{
    static constexpr auto exported_name = "MC_KQ_LimitLoadCam";

    DRX40AXIS_typ* Axis;  ///< in
    uint16_t PosCamIndex; ///< in, 1 to 20; 0 = the axis's own limit
    int32_t PosValueA;    ///< in, factor of the profile's positions; not negative
    int32_t PosValueB;    ///< in, factor of its torques
    uint16_t NegCamIndex; ///< in, as for the positive direction
    int32_t NegValueA;    ///< in
    int32_t NegValueB;    ///< in
    uint8_t Mode;         ///< in, one of `load_limit_mode`; taken when `Enable` rises
    uint16_t ErrorID;     ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ModeLatch;
    uint8_t UpdateLatch;
    uint8_t reserved_38;
    uint8_t State;
    uint16_t SentIndex[2]; ///< positive, negative
    int32_t SentFactors[2][2];
    LimiterShare Share;
    uint8_t reserved_63;
    uint16_t ErrorNumber;
    bool EnableFell;
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    uint8_t reserved_69[3];
    uint16_t ValueOffset;
    uint8_t reserved_74[2];
    uint16_t DeferredError;
    uint8_t reserved_78[2];
    bool Enable;     ///< in
    bool Update;     ///< in, a rising edge takes the profiles and factors anew
    bool Busy;       ///< out
    bool Active;     ///< out: the limits are in force
    bool Limiting;   ///< out: a limit holds the torque back
    bool Error;      ///< out
    bool UpdateDone; ///< out: the drive has the last update; shown while `Update` is set, one call at least
};
MOTION_BLOCK(MC_KQ_LimitLoadCam);
