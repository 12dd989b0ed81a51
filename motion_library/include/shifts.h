/// Shifts of a slave that a gear or a cam couples to its master. An offset is added to the slave's position, a phase to
/// the master position that it follows. A generator in the slave's drive makes the shift, so it needs no cyclic values of
/// the controller. Speeds in units/s, accelerations in units/s².
///
/// An axis has one offset and one phase. A second block for the same shift fails with 29277 or 29276. No shift block
/// ever halts the axis: one that is disabled, or has an error, switches its generator off at once, without a ramp, and
/// the slave keeps the shift that it has reached. The blocks with `Enable` may be enabled before the coupling. They wait
/// for it with `Valid` cleared, and an edge of a command input is lost meanwhile.
#pragma once

#include "kept_period.h"
#include "motion_block.h"

/// `Mode` of `MC_KQ_Offset` and `MC_KQ_Phasing`: how their generator moves.
namespace shift_mode
{
inline constexpr uint16_t in_time = 1;
/// The shift runs as with `in_time` when the master has its maximum speed, else slower.
inline constexpr uint16_t with_master = 2;
inline constexpr uint16_t over_master_distance = 3;
inline constexpr uint16_t at_velocity = 4; ///< for as long as `VelocityShift` is set

/// The master of an offset's generator is the slave's own position without the offset, in the slave's units. With this
/// added to `with_master` or `over_master_distance`, it is the master of the coupling, as it always is for a phase.
inline constexpr uint16_t by_coupling_master = 0x100;
inline constexpr uint16_t by_slave = 0; ///< `MC_KQ_OffsetZone` takes this or `by_coupling_master`
} // namespace shift_mode

/// `ShiftKind`: what `Shift` means, and what becomes of it when the coupling ends. The first coupling after an `Enable` of an
/// uncoupled slave always begins at 0.
namespace shift_kind
{
inline constexpr uint16_t absolute = 0; ///< the shift to reach; each coupling begins at 0
inline constexpr uint16_t additive = 1; ///< added to the last target; each coupling begins at 0
/// The next coupling goes on counting, if the block stays enabled, also when its program is left for a while or loaded anew. Its
/// slave begins as without a shift all the same. A shift that was under way when its coupling ended needs a new start.
inline constexpr uint16_t absolute_kept = 2;
inline constexpr uint16_t additive_kept = 3;
} // namespace shift_kind

/// `RelativeOutput`: what `ActualShift` shows.
namespace shift_output
{
inline constexpr uint8_t whole = 0;
inline constexpr uint8_t since_start = 1; ///< only the present shift; not with a `ShiftParID`
} // namespace shift_output

/// Tells the record of `MC_KQ_Offset` from that of `MC_KQ_Phasing`.
enum class ShiftOf : uint8_t
{
    offset,
    phase
};

/// Shifts a coupled slave at each edge of `StartShift`. `MC_KQ_Offset` shifts its position, in its own units;
/// `MC_KQ_Phasing` the master position that it follows, in the master's units. With a `ShiftParID`, and for the phase
/// of a master that is a parameter, they are drive units. A shift that is started while another runs begins when that
/// has ended. `Mode`, `ShiftKind` and `ShiftParID` must not change while the block is enabled.
///
/// `Velocity` and `Acceleration` go to the drive when the coupling begins and at each start, and must not be 0 then. A shift
/// that moves with a master keeps them only up to `MasterMaxVelocity`. If that is 0, the speed counts that the master has or
/// is commanded to at the start. For a master that stands it is the speed limit, or the greater `MasterMaxVelocity` of the
/// coupling, and the shift is accordingly slow. Give `MasterMaxVelocity` where that limit is raised before the master sets off, as
/// behind set-up mode: else the slave jumps.
template <ShiftOf shift>
struct Shift_typ
{
    static constexpr auto exported_name = shift == ShiftOf::offset ? "MC_KQ_Offset" : "MC_KQ_Phasing";

    DRX40AXIS_typ* Axis;     ///< in, the slave
    float Shift;             ///< in, taken at the edge of `StartShift`
    float Velocity;          ///< in; its sign counts only in `shift_mode::at_velocity`
    float Acceleration;      ///< in
    float MasterDistance;    ///< in, for `shift_mode::over_master_distance`
    uint16_t Mode;           ///< in, one of `shift_mode`
    uint16_t ShiftKind;      ///< in, one of `shift_kind`
    uint16_t ShiftParID;     ///< in, parameter of the drive that the shift or its speed follows; 0 = none
    float MasterMaxVelocity; ///< in; 0 = the speed that the master has at the start of the shift, see above
    uint8_t RelativeOutput;  ///< in, one of `shift_output`
    uint16_t ErrorID;        ///< out
    float ActualShift;       ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t Target;     ///< drive units
    int32_t Step;       ///< `Shift` of the start that waits, in drive units
    int32_t NextTarget; ///< the target in the list that is being built
    bool StepRefused;
    uint8_t reserved_57[3];
    uint16_t ModeLatch;
    uint16_t reserved_62;
    uint16_t KindLatch;
    uint16_t ParIDLatch;
    uint8_t reserved_68[4];
    uint8_t RelativeLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t reserved_78;
    uint8_t Request;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t reserved_84[4];
    bool EnableFell;
    uint8_t reserved_89[3];
    int32_t OutputReference;
    uint16_t reserved_96;
    uint16_t GeneratorIndex;
    uint8_t GeneratorPhase;
    uint16_t StatusOffset; ///< this and the next: places in the cyclic values
    uint16_t OutputOffset;
    uint8_t CyclicMark;
    bool CouplingEnded;
    uint8_t ShiftLockKey;
    bool Enable;        ///< in
    bool StartShift;    ///< in, a rising edge starts a shift; with a `ShiftParID` it only renews the limits
    bool VelocityShift; ///< in, see `shift_mode::at_velocity`; `Velocity` is taken at its rising edge
    bool Valid;         ///< out: the slave is coupled, and `ActualShift` counts
    bool Busy;          ///< out
    bool Error;         ///< out
    bool ShiftDone;     ///< out: the shift has come to rest at its target
    /// out: the drive has the start; shown while `StartShift` is set, and for one call at least
    bool ShiftStarted;
    uint8_t StartLatch;
    uint8_t VelocityLatch;
    bool RunsAtVelocity;
    uint8_t reserved_120[8];
};
using MC_KQ_Offset_typ = Shift_typ<ShiftOf::offset>;
using MC_KQ_Phasing_typ = Shift_typ<ShiftOf::phase>;
MOTION_BLOCK(MC_KQ_Offset);
MOTION_BLOCK(MC_KQ_Phasing);

/// Shifts the phase of a slave that a gear or a cam couples, once for each edge. A new edge during a shift sets the next
/// target, and `Done` waits for that one.
///
/// The block has a generator of its own, which is never stopped or set back. After an error its shift runs to the target,
/// and `PhaseShift` counts from the last target also in a new coupling, after an emergency stop for example: the same value
/// shifts nothing then. `MC_KQ_Phasing` begins at 0 there and shifts again.
struct MC_Phasing_typ
{
    static constexpr auto exported_name = "MC_Phasing";

    DRX40AXIS_typ* Master; ///< in; all values are in its units
    DRX40AXIS_typ* Slave;  ///< in
    float PhaseShift;      ///< in, the phase to reach
    float Velocity;        ///< in, above 0
    float Acceleration;    ///< in, above 0
    uint16_t ErrorID;      ///< out
    DRX40AXIS_typ* MasterLatch;
    DRX40AXIS_typ* SlaveLatch;
    int32_t Target;
    float DriveSpeed;
    float DriveAcceleration;
    uint16_t ErrorNumber;
    uint16_t StatusParID;
    uint16_t StatusOffset; ///< place of the generator's status in the cyclic values
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    uint8_t CyclicMark;
    uint8_t State;
    uint8_t ShiftLockKey;
    bool Execute;        ///< in
    bool Done;           ///< out
    bool Busy;           ///< out
    bool CommandAborted; ///< out, never set
    bool Error;          ///< out
    uint8_t ExecuteLatch;
    uint8_t reserved_61[7];
};
MOTION_BLOCK(MC_Phasing);

/// Lets the offset of a coupled slave grow at a speed. With `PositiveParID` or `NegativeParID` it moves only while exactly
/// one of these parameters, inputs of the drive for example, is not 0. The offset is that of `MC_KQ_Offset`, and each
/// coupling begins at 0. `VelocityParID` must not change while the block is enabled; the other two count from `Enable`, and
/// so does the slave's speed limit: enable the block anew when that has changed.
struct MC_KQ_OffsetVelocity_typ
{
    static constexpr auto exported_name = "MC_KQ_OffsetVelocity";

    DRX40AXIS_typ* Axis;    ///< in, the slave
    float Velocity;         ///< in, with its sign; may change at any time
    float Acceleration;     ///< in, above 0; may change at any time
    uint16_t VelocityParID; ///< in, REAL parameter of the drive that stands in for `Velocity`, in drive units
    uint16_t PositiveParID; ///< in, the offset moves at the speed while this parameter is not 0
    uint16_t NegativeParID; ///< in, the offset moves the other way while this parameter is not 0
    uint16_t ErrorID;       ///< out
    float ActualOffset;     ///< out
    DRX40AXIS_typ* AxisLatch;
    float DriveSpeed;        ///< as last written
    float DriveAcceleration; ///< as last sent
    uint16_t ParIDLatch;
    uint16_t PositiveLatch;
    uint16_t NegativeLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t GeneratorIndex;
    uint16_t StatusOffset; ///< this and the next: places in the cyclic values
    uint16_t OutputOffset;
    uint8_t SpeedSlot;
    uint8_t SpeedMark;
    bool SpeedOnItsWay;
    uint8_t GeneratorPhase;
    bool CouplingEnded;
    uint8_t CyclicMark;
    uint8_t Request;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    bool EnableFell;
    uint8_t ShiftLockKey;
    bool Enable;     ///< in
    bool Valid;      ///< out: the slave is coupled, and `ActualOffset` counts
    bool Busy;       ///< out
    bool Error;      ///< out
    bool InVelocity; ///< out: the offset has the speed; never at a speed of 0
};
MOTION_BLOCK(MC_KQ_OffsetVelocity);

/// Shifts the offset of a coupled slave as `MC_KQ_Offset` does, but only while the master is inside a zone of each of its
/// intervals. A shift that does not fit into one pass of the zone goes on in the next. The intervals begin with the
/// master's period; a zone whose end is not above its start reaches into the next interval. A zone that is longer than the
/// interval is error 29217. `MasterMaxVelocity` counts as it does there.
///
/// With `shift_mode::by_slave` the master is the slave's own position without the offset: the zone does not move along with
/// the slave. With a `ShiftParID` the slave's values are drive units, and it counts as having no period.
struct MC_KQ_OffsetZone_typ
{
    static constexpr auto exported_name = "MC_KQ_OffsetZone";

    DRX40AXIS_typ* Axis;     ///< in, the slave
    float Shift;             ///< in, taken at the edge of `StartShift`
    float Velocity;          ///< in, not 0; reached when the master has its maximum speed
    float Acceleration;      ///< in, above 0
    float ZoneStart;         ///< in, within the interval
    float ZoneEnd;           ///< in
    uint16_t ShiftParID;     ///< in, parameter of the drive that the offset follows; 0 = none
    float MasterMaxVelocity; ///< in; 0 = the speed that the master has at the start of the shift
    float MasterInterval;    ///< in; 0 = the master's period
    uint16_t Mode;           ///< in, `shift_mode::by_slave` or `shift_mode::by_coupling_master`
    uint16_t ShiftKind;      ///< in, one of `shift_kind`
    uint16_t ErrorID;        ///< out
    float ActualShift;       ///< out
    DRX40AXIS_typ* AxisLatch;
    int32_t Target;      ///< drive units
    int32_t Step;        ///< `Shift` of the start that waits, in drive units
    int32_t NextTarget;  ///< the target in the list that is being built
    PeriodMark ZoneMark; ///< of the master, when the generator was told where an interval begins
    /// What the generator has got since `Enable`.
    struct
    {
        float masterSpeed;
        float acceleration;
        float speed;
        float zoneStart;
        float zoneEnd;
        int32_t interval;
    } Shadow;
    uint16_t ModeLatch;
    uint16_t KindLatch;
    uint16_t ParIDLatch;
    uint16_t ErrorNumber;
    uint16_t DeferredError;
    uint16_t GeneratorIndex;
    uint16_t StatusOffset; ///< this and the next: places in the cyclic values
    uint16_t OutputOffset;
    uint8_t GeneratorPhase;
    bool CouplingEnded;
    uint8_t CyclicMark;
    uint8_t Request;
    uint8_t State;
    uint8_t CyclicLockKey;
    uint8_t ListLockKey;
    bool EnableFell;
    uint8_t ShiftLockKey;
    uint8_t StartLatch;
    bool StepRefused;
    bool Enable;     ///< in
    bool StartShift; ///< in, a rising edge starts a shift; with a `ShiftParID` it only renews zone and limits
    bool Valid;      ///< out: the slave is coupled, and `ActualShift` counts
    bool Busy;       ///< out
    bool Error;      ///< out
    bool ShiftDone;  ///< out: the shift has come to rest at its target
    /// out: the drive has the start; shown while `StartShift` is set, and for one call at least
    bool ShiftStarted;
};
MOTION_BLOCK(MC_KQ_OffsetZone);
