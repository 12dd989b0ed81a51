/// Blocks that give an axis, or a further encoder of its drive, its position.
#pragma once

#include "motion_block.h"

/// The values of `HomingMode`. Speeds, directions and edges of a search stand in the axis structure. A speed or acceleration
/// that is changed there counts after `MC_KQ_InitAxisSubjectPar` with `axis_subject::homing`, or with `as_it_is`.
namespace home_mode
{
inline constexpr uint8_t from_axis_structure = 0; ///< the method that the axis started with
inline constexpr uint8_t direct = 1;              ///< the axis stands at the given position
inline constexpr uint8_t switch_gate = 2;         ///< at either edge of the reference switch
inline constexpr uint8_t limit_switch = 3;
inline constexpr uint8_t absolute_encoder = 4; ///< the position is an offset to that of the encoder
inline constexpr uint8_t reference_pulse = 5;
inline constexpr uint8_t absolute_encoder_in_range = 6; ///< brings the position between the software ends
/// Only for periodic axes, and without the drive's homing. On others the block is `Done` and changes nothing.
inline constexpr uint8_t set_position = 7;
inline constexpr uint8_t reference_switch = 8; ///< at its edge of one side
inline constexpr uint8_t distance_coded = 9;
inline constexpr uint8_t distance_coded_in_range = 10;
inline constexpr uint8_t restore = 11;  ///< from the record of the user program, see `position_records.h`
inline constexpr uint8_t as_it_is = 12; ///< with what stands in the axis structure now, the position too
inline constexpr uint8_t restore_in_drive = 13; ///< the drive's own method to restore a position
inline constexpr uint8_t block = 14;            ///< against a mechanical stop
} // namespace home_mode

/// Homes an axis, or sets or restores its position. The axis is Disabled or in StandStill; a mode that moves it needs
/// power, and a virtual axis has no search. A new edge during a search is refused: the search goes on, and the axis
/// stays in Homing until it stands. `MC_Stop` ends a search. An emulated axis without I/O variables has no switches, so a
/// search runs on until it is stopped: use `home_mode::direct`.
///
/// A slave would jump along with its master. So an axis that a slave follows is refused with 29207, unless it gets the very
/// position that it has; `home_mode::set_position` is allowed then, too, and leaves a coupling that runs as it is. One that
/// waits for its start position does so in the new period, but for an automat of the user program. Slaves that follow the
/// axis by a `MasterParID` are not looked for: uncouple them before.
struct MC_Home_typ
{
    static constexpr auto exported_name = "MC_Home";

    DRX40AXIS_typ* Axis; ///< in
    float Position;      ///< in, the home position, in units
    uint8_t HomingMode;  ///< in, `home_mode`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t DrivePosition;
    uint8_t ModeLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t Token;
    float PositionLatch;
    uint32_t StatusData;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    bool DoneLatch;
    uint8_t AbortLatch;
    bool ErrorLatch;
};
MOTION_BLOCK(MC_Home);

/// Homes a further encoder of a drive, or its virtual encoder. It needs no power and moves nothing: a reference pulse
/// has to come by itself. It takes one drive block and one place in the cyclic data for good. Another homing of the
/// same encoder aborts it.
struct MC_KQ_HomeDrxEncoder_typ
{
    static constexpr auto exported_name = "MC_KQ_HomeDrxEncoder";

    DRX40AXIS_typ* Axis; ///< in, real axis of the drive
    /// in: 0 = the virtual encoder. Further ones are 2 to 4 on drive types 0 and 1, 1 on types 4 to 12, 2 on an emulated drive.
    uint8_t Encoder;
    uint8_t reserved_5[3];
    uint8_t HomingMode;       ///< in, `home_mode`: direct, absolute_encoder, reference_pulse or restore
    uint8_t ReadHomingOffset; ///< in, 1 = show the homing offset
    float Position;           ///< in, the home position in encoder units; for `direct` and `reference_pulse`
    int32_t ReferenceOffset;  ///< in, for `absolute_encoder`
    uint16_t ErrorID;         ///< out
    int32_t HomingOffset;     ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    bool DoneLatch;
    bool BusyLatch;
    bool AbortLatch;
    bool ErrorLatch;
    uint8_t CyclicLockKey;
    uint16_t ErrorNumber;
    int32_t HomingOffsetLatch;
    uint8_t ModeLatch;
    uint8_t ModeBits;
    uint8_t ReadOffsetLatch;
    uint8_t EncoderIndex;
    uint8_t State;
    uint8_t ListLockKey;
    uint16_t DfxIndex;
    int32_t DrivePosition;
    int32_t OffsetLatch;
    uint16_t ValueOffset;
    uint8_t reserved_62;
    uint8_t HomingNumber;
    uint32_t TimeStamp;
    uint8_t ModeCode;
    uint8_t reserved_69[3];
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
};
MOTION_BLOCK(MC_KQ_HomeDrxEncoder);
