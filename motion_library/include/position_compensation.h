/// Lets a drive correct the pitch error and the backlash of its mechanics. The drive adds one value to its position for each
/// direction of movement: a constant backlash, or a curve through a table of measured deviations.
#pragma once

#include "cam_profile_records.h"
#include "kept_period.h"
#include "motion_block.h"

/// `MechPosDevCompPar::Mode`: what is corrected, and how.
namespace deviation_mode
{
// These take the tables of both directions, or `Backlash`. They differ in how the drive changes from flank to flank.
/// This mode uses `MaxFlangeChangeSpeed`.
inline constexpr uint16_t backlash_by_speed = 1;
/// This mode uses `CompensationTime`, `NoiseLimit` and `BacklashInertia`.
inline constexpr uint16_t backlash_by_inertia = 2;
/// This mode uses `MaxFlangeChangeSpeed`, `CompensationTime` and `NoiseLimit`.
inline constexpr uint16_t backlash_by_speed_and_time = 5;
// These take one table for both directions.
inline constexpr uint16_t pitch_error = 3;
inline constexpr uint16_t pitch_error_with_time = 4; ///< with `Time`
/// With this added to a mode, each deviation is taken to occur at its position plus the deviation. No effect on the
/// points with `deviation_source::encoder_position`.
inline constexpr uint16_t shifted = 256;
} // namespace deviation_mode

/// The position at which the drive reads the curves.
namespace deviation_source
{
inline constexpr uint16_t set_position = 0;
inline constexpr uint16_t load_position = 1;
inline constexpr uint16_t encoder_position = 2;
} // namespace deviation_source

/// A table of deviations has so many points at most.
inline constexpr uint16_t most_deviation_points = 1000;

/// The settings of a compensation. Tables have 3 to 1000 points, in user units and with rising positions.
struct MechPosDevCompPar
{
    uint16_t Mode;           ///< one of `deviation_mode`
    uint16_t PositionSource; ///< one of `deviation_source`
    const float* Positions;
    const float* Deviations;
    uint16_t NumberOfPoints;
    float Time; ///< s
    const float* PositivePositions;
    const float* PositiveDeviations;
    uint16_t PositiveNumberOfPoints;
    const float* NegativePositions;
    const float* NegativeDeviations;
    uint16_t NegativeNumberOfPoints;
    uint8_t reserved_42[2];
    /// This is added to the drive's number for a backlash mode. If it is not 0, a constant backlash lies on the
    /// positive flank.
    uint16_t ModeOffset;
    float MaxFlangeChangeSpeed; ///< user units/s
    float CompensationTime;     ///< s
    float NoiseLimit;
    float BacklashInertia;
    float Backlash; ///< user units; 0 = the tables are used
    bool Cyclic;    ///< the tables cover one period of the axis, also after it has been homed
};

/// What the block tells of the curves that it has computed.
struct MechPosDevCompInfo
{
    uint32_t Ident;              ///< the data object that was saved for the positive or the only curve
    uint32_t NegativeIdent;      ///< the data object that was saved for the negative curve
    float StartPosition;         ///< user units; keep it for the next time that the data object is used
    float NegativeStartPosition; ///< the same for the negative curve
    bool Calculated;             ///< the work of `CalculateOnly` is done
    float MasterPeriod;          ///< user units, of a cyclic curve
};

/// Keeps the compensation on as long as `Enable`, and switches it off before it shows an error. It needs a real axis
/// whose drive is not emulated, and one instance at a time may be enabled on it. Inputs are taken when `Enable` rises.
///
/// A curve with a name, of at most 10 characters, is saved as a cam data object. If that object exists already, it is used
/// and the table is not looked at, however it has changed; so the two curves need different names. They take up to two of
/// the cam indices 16 to 20. Computing one is one long call.
struct MC_KQ_MechPosDeviationComp_typ
{
    static constexpr auto exported_name = "MC_KQ_MechPosDeviationComp";

    DRX40AXIS_typ* Axis;             ///< in
    MechPosDevCompPar Parameters;    ///< in
    char DataObjectName[13];         ///< in, name of the positive or only curve; empty = not saved
    char NegativeDataObjectName[13]; ///< in, name of the negative curve
    float StartPosition;             ///< in, user units, where the curve of an existing data object begins
    float NegativeStartPosition;     ///< in, the same for the negative curve in a shifted mode
    bool CalculateOnly;              ///< in, compute and save the curves, and leave the drive alone
    uint8_t reserved_113[3];
    uint16_t ErrorID;        ///< out
    MechPosDevCompInfo Info; ///< out

    /// The curve of one direction.
    struct Curve
    {
        char name[13];
        uint8_t camIndex;
        float givenStart; ///< user units
        int32_t start;    ///< drive units
    };
    struct
    {
        DRX40AXIS_typ* AxisLatch;
        MechPosDevCompPar Parameters;
        Curve Curves[2]; ///< positive, negative
        uint16_t ErrorNumber;
        uint16_t DeferredError;
        uint16_t EncoderParID;
        uint16_t StatusOffset;
        uint8_t State;
        uint8_t CurveInWork;
        uint8_t CyclicMark;
        bool CalculateOnly;
        bool SwitchedOn; ///< the drive may have the compensation on
        uint8_t CompensationLockKey;
        uint8_t ListLockKey;
        uint8_t CyclicLockKey;
        uint8_t DataObjectLockKey;
        uint8_t DataModuleLockKey;
        CamProfile_typ Profile;
        float Masters[most_deviation_points]; ///< drive units
        float Values[most_deviation_points];
        bool EnableFell;
        uint8_t reserved_12909[3];
        KeptPeriod Period; ///< with which a cyclic curve begins
        uint8_t reserved[60];
    } Internal;

    bool Enable; ///< in
    bool Active; ///< out, the drive reports the compensation running
    bool Busy;   ///< out
    bool Error;  ///< out
};
MOTION_BLOCK(MC_KQ_MechPosDeviationComp);
