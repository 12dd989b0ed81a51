/// Touch probes: the drive notes a position at the edge of a trigger signal, finer than its own cycle. The axis need not be
/// switched on. Each instance takes one of the eight latches of its drive channel and a place in the cyclic data, and keeps
/// both until the drive restarts.
#pragma once

#include "kept_period.h"
#include "motion_block.h"
#include "moves.h"

/// `PositionSource` of a touch probe.
namespace probe_position
{
inline constexpr uint8_t set = 10;
inline constexpr uint8_t actual = 11;
} // namespace probe_position

/// Which edge of which trigger input a touch probe waits for, and which position it records.
struct TouchProbeInput_typ
{
    uint8_t Source;         ///< `trigger_source`
    uint8_t Edge;           ///< `trigger_edge`
    uint8_t PositionSource; ///< `probe_position`
    uint8_t Slot;           ///< 1 to 8: names the probe among those of the drive channel
};
static_assert(sizeof(TouchProbeInput_typ) == 4);

/// `Mode` of `MC_KQ_TouchProbe`: which position of the signal is taken.
namespace probe_mode
{
inline constexpr uint8_t rising_edge = 0;
inline constexpr uint8_t falling_edge = 1;
inline constexpr uint8_t middle = 5; ///< needs limits for the signal's width
} // namespace probe_mode

/// `Flags` of `MC_KQ_TouchProbe`: one of the first three, and any of the others. Without a window no mark is missed: what a
/// missed one gives is refused then.
namespace probe_flag
{
/// The next mark is expected a period behind the last result.
inline constexpr uint16_t window_from_result = 0x1;
inline constexpr uint16_t window_from_expected = 0x2; ///< a period behind the last expected position
inline constexpr uint16_t without_window = 0x4;       ///< every mark counts, and no period is needed
/// A missed mark gives the last result, not the expected position.
inline constexpr uint16_t miss_repeats_result = 0x10;
inline constexpr uint16_t miss_gives_no_result = 0x20;
inline constexpr uint16_t first_mark_sets_window = 0x40; ///< in place of `ReferencePosition`
/// The period of the axis stands in for `Period`. `PositionParID` has to be a position of the axis.
inline constexpr uint16_t axis_period = 0x4000;
inline constexpr uint16_t follow_period = 0x8000; ///< the period may change while the block is enabled
} // namespace probe_flag

/// Records one position, inside the period of the axis. Another probe on the same slot and `MC_AbortTrigger` abort it. An
/// instance keeps to its slot, unless it has ended with an error; a new edge while it is `Busy` does nothing.
struct MC_TouchProbe_typ
{
    static constexpr auto exported_name = "MC_TouchProbe";

    DRX40AXIS_typ* Axis;              ///< in
    TouchProbeInput_typ TriggerInput; ///< in
    /// in: start of the window; above `LastPosition`, the window is what lies outside the two.
    float FirstPosition;
    float LastPosition;     ///< in: end of the window
    uint16_t ErrorID;       ///< out
    float RecordedPosition; ///< out, with `Done`
    DRX40AXIS_typ* AxisLatch;
    TouchProbeInput_typ TriggerInputLatch;
    int32_t WindowStart;
    int32_t WindowEnd;
    uint16_t ErrorNumber;
    uint8_t reserved_42[6];
    uint8_t CyclicMark;
    uint8_t reserved_49;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    int32_t LastResult; ///< the last result of the drive's latch
    /// The axis whose drive has got the latched inputs, but for those that are marked as changed.
    DRX40AXIS_typ* ConfiguredAxis;
    uint16_t ValueOffset;
    bool HoldsSlot;
    uint8_t OwnerId;
    bool Execute;        ///< in
    bool WindowOnly;     ///< in: positions outside the window are ignored
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    uint8_t reserved_74[2];
    uint8_t ExecuteLatch;
    bool WindowOnlyLatch;
    uint8_t reserved_78[2];
    bool SourceChanged;
    bool EdgeChanged;
    bool PositionSourceChanged;
};
MOTION_BLOCK(MC_TouchProbe);

/// Aborts the `MC_TouchProbe` that waits on a slot. Ends with 29271 when there is none.
struct MC_AbortTrigger_typ
{
    static constexpr auto exported_name = "MC_AbortTrigger";

    DRX40AXIS_typ* Axis;              ///< in
    TouchProbeInput_typ TriggerInput; ///< in: only `Slot` counts
    uint16_t ErrorID;                 ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t State;
    uint16_t ErrorNumber;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_25;
};
MOTION_BLOCK(MC_AbortTrigger);

/// Records marks for as long as it is enabled, usually one in each period and only near where it is expected. All positions
/// are in drive units. The inputs are taken when `Enable` rises, and anew when the axis has been homed or has got another
/// period or unit: `Valid` is FALSE for some cycles then, and the counts start at 0. Fetching a result takes a few cycles:
/// marks that come faster are all counted, but only the newest position is shown.
///
/// An emulated drive has no inputs. Its signal can be a user's variable, such as `TriggerParID` 584, written by `MC_KQ_CyclicWrite`
/// with `write_at_once`.
///
/// With a window, the next mark is expected forwards. An axis that runs backwards finds no further mark, and none counts as
/// missed: let its encoder count inverted, or use `probe_flag::without_window`.
struct MC_KQ_TouchProbe_typ
{
    static constexpr auto exported_name = "MC_KQ_TouchProbe";

    DRX40AXIS_typ* Axis;     ///< in
    uint16_t TriggerParID;   ///< in: parameter of the drive that has the signal
    uint16_t PositionParID;  ///< in: parameter of the drive that has the position
    uint32_t Mode;           ///< in, `probe_mode`
    float WindowStart;       ///< in: least width of the signal
    float WindowEnd;         ///< in: greatest width of the signal, 0 = any
    uint32_t Setting;        ///< in: µs that are added to the time of an edge, as a signed number
    uint32_t Option;         ///< in: not 0 = with a width, a signal that is there at the start does not count
    float Period;            ///< in: distance of the marks, 0 = none
    float Offset;            ///< in: lengthens the step of the window after a missed mark
    float ReferencePosition; ///< in: where the first mark is expected, inside the present period
    float Limit1;            ///< in: how far before the expected position a mark may lie
    float Limit2;            ///< in: how far behind the expected position a mark may lie
    uint16_t Flags;          ///< in, `probe_flag`
    uint16_t ErrorID;        ///< out
    float RecordedPosition;  ///< out: inside the period
    int32_t RecordedValue;   ///< out: as the drive has recorded it
    float SecondValue;       ///< out: expected minus recorded position
    uint32_t RecordedCount;  ///< out: results so far
    uint32_t TriggerCount;   ///< out: missed marks so far
    DRX40AXIS_typ* AxisLatch;
    uint16_t TriggerParIDLatch;
    uint16_t PositionParIDLatch;
    uint32_t EventType;
    int32_t LeastWidth;
    int32_t GreatestWidth;
    int32_t Delay;
    int32_t PeriodLatch;
    int32_t OffsetLatch;
    int32_t ReferenceLatch;
    int32_t Limit1Latch;
    int32_t Limit2Latch;
    uint8_t reserved_116[4];
    int32_t Result; ///< the manager writes this and the next
    int32_t Difference;
    uint16_t FlagsLatch;
    uint16_t ErrorNumber;
    KeptPeriod ExpectedPeriod; ///< of the next mark
    uint8_t reserved_140[16];
    uint8_t State;
    uint8_t reserved_157[3];
    uint8_t ListLockKey;
    uint8_t CyclicLockKey;
    bool EnableFell;
    uint8_t reserved_163[9];
    uint16_t ValueOffset;
    uint8_t CyclicMark;
    uint8_t OwnerId;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    uint8_t reserved_180[6];
};
MOTION_BLOCK(MC_KQ_TouchProbe);
