/// Blocks that switch, configure and test the holding brake of the motor of a real axis. The brake stays as it was switched
/// and configured when a block ends. Of commands that follow each other closely the last one counts; a running test ends first.
#pragma once

#include "motion_block.h"

/// `Command` of the brake blocks. `MC_KQ_BrakeOperation` takes the first two.
namespace brake_command
{
inline constexpr uint8_t engage = 0;  ///< in Disabled, with `MC_KQ_BrakeControl` also in StandStill
inline constexpr uint8_t release = 1; ///< as `engage`; a hanging load then falls
inline constexpr uint8_t set_up_test = 2;
inline constexpr uint8_t test = 4; ///< in StandStill; with the values that the drive has
inline constexpr uint8_t set_up_and_test = set_up_test | test;
inline constexpr uint8_t configure = 8; ///< in Disabled
inline constexpr uint8_t configure_and_set_up_test = configure | set_up_test;
inline constexpr uint8_t read_status = 16;
} // namespace brake_command

/// How the drive handles its brake. An emulated drive takes only the first two flags, and no filter time. On an emulated axis
/// without I/O variables the controller does not release the brake: it shows engaged while the axis moves.
struct BrakeConfig_typ
{
    /// F0 to F7. F0, F6, F7 and F5 set the bits 0, 4, 5 and 7 of the drive's mode word; F1, F2, F3 and F4 clear its
    /// bits 1, 2, 3 and 6. With F0 the brake follows the controller; with F1 no command moves it while that is on.
    bool Flag[8];
    int32_t FilterTime;   ///< filter time of the drive's monitoring of the brake
    uint8_t HighModeBits; ///< bits 8 to 15 of the mode word
    uint8_t reserved_13[3];
};

/// Engages or releases the brake while the controller is off: in Disabled, or in ErrorStop. When the drive has been lost, or comes up
/// with errors, it is not released before `MC_Reset` has acknowledged them.
struct MC_KQ_BrakeOperation_typ
{
    static constexpr auto exported_name = "MC_KQ_BrakeOperation";

    DRX40AXIS_typ* Axis; ///< in
    uint8_t Command;     ///< in, `brake_command::engage` or `release`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t CommandLatch;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out: the drive has the command; the brake takes its time
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_22[2];
};
MOTION_BLOCK(MC_KQ_BrakeOperation);

/// Switches, configures or tests the brake, or reads its status. All inputs, also `Axis`, are taken at the edge.
///
/// In a test the drive loads the engaged brake with a torque and watches the position; an emulated drive has no test. The
/// axis shows Homing meanwhile. A stop, switching off or an error of the axis ends the block with an error.
struct MC_KQ_BrakeControl_typ
{
    static constexpr auto exported_name = "MC_KQ_BrakeControl";

    DRX40AXIS_typ* Axis;      ///< in
    uint8_t Command;          ///< in, one of `brake_command`
    float TestTorque;         ///< in, Nm; not negative
    float TestDuration;       ///< in, s; at least 0.0008, or 0 for 0.1
    float PositionErrorLimit; ///< in, units that the brake may slip in the test; not negative
    uint32_t TestModeFlag; ///< in; a low byte of 1 sets bit 9 of the drive's mode word, any other clears it
    BrakeConfig_typ BrakeConfig; ///< in
    uint16_t ErrorID;            ///< out
    float MaxPositionError;      ///< out, beside `Done`: units that the brake has slipped in the test
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t CommandLatch;
    uint8_t Token;
    uint8_t reserved_55;
    float DriveTorque;
    float DriveDuration;
    float DriveErrorLimit; ///< revolutions
    uint32_t TestModeLatch;
    BrakeConfig_typ ConfigLatch;
    uint8_t reserved_88;
    uint8_t ListLockKey;
    uint16_t ErrorNumber;
    int32_t DrivePositionError;
    uint16_t ModeWord;
    uint8_t DriveStatus[4]; ///< low byte first
    uint8_t AbortLatch;
    uint8_t State;
    uint32_t TimeStamp;
    bool Execute;     ///< in
    bool Done;        ///< out
    bool Busy;        ///< out
    bool Error;       ///< out
    bool BrakeStatus; ///< out, beside `Done` of `read_status`: the brake is released
};
MOTION_BLOCK(MC_KQ_BrakeControl);
