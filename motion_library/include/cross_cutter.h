/// A rotary cutter. The slave is a drum with a knife that cuts a material once in each product length. It runs with the
/// material while it cuts, and makes up the rest of its turn in between. All of that runs in the slave's drive.
#pragma once

#include "motion_block.h"

/// `CutMode`: how the cutting begins.
namespace cut_mode
{
inline constexpr uint16_t at_once = 0;
/// The first cut lies at `StartPosition`, or some intervals later. Once a periodic master has passed the start for that, the
/// knife waits for its next period, not for the next interval: on a web with a long period, give a position ahead of it.
inline constexpr uint16_t at_start_position = 0x100;
/// Goes on where the knife was halted, at its old offset. If the knife has moved since by more than a 360th of its period, or
/// the master by more than a 360th of `ProductLength`, every cut would be displaced: that is refused with 29217. With a
/// `MasterParID` nobody looks at the master.
inline constexpr uint16_t restart = 0x111;
/// With this added to one of the three, `LengthCorrection` moves the coming cut, not the one after it.
inline constexpr uint16_t correct_at_once = 0x8000;
} // namespace cut_mode

/// Cuts while `Enable` and `Signal` are set. The slave has a period, is switched on, homed and in StandStill; the middle of a
/// cut lies at its position `CutOffset`. When `Signal` falls the knife makes the cut that it is heading for, and parks half a
/// turn behind it. When `Enable` falls, and before an error shows, it is halted wherever it is.
///
/// Master values are in the units of `Master`, also with a `MasterParID`; without a `Master`, in those of the slave. They may miss
/// the nearest drive unit by one: a `CutOffset` of -10 drive units becomes -9. If the material runs backwards, the knife goes
/// back no further than to the begin of its present cut or compensation.
///
/// An edge of `Update` takes all inputs again but `CutMode`, and while the knife runs not the three of the start. A new
/// length holds from the next product that the drive begins. A `LengthCorrection` counts once for each `Update`, unless the
/// next `Update` replaces it before its product begins. One that comes late may hold a product later: in the last 12 cycles of a
/// cut, with `correct_at_once` in the last 40 cycles before one. Inside a cut, `DataUpdated` may wait for the cut's end.
///
/// The block has to be called at least once in each cut and once between two cuts. A cut that it does not see is not
/// counted, and a correction then holds for a further product.
///
/// `InCut` and `OutOfCut` are named after the drive's cam type: `InCut` is TRUE *between* the cuts, `OutOfCut` in the material.
struct MC_KQ_CrossCutterControl_typ
{
    static constexpr auto exported_name = "MC_KQ_CrossCutterControl";

    DRX40AXIS_typ* Master;    ///< in; may be 0 with a `MasterParID`
    DRX40AXIS_typ* Slave;     ///< in
    float SyncMasterDistance; ///< in, way of the material during a cut; 0 = computed from the knife's radius
    float SyncSlaveDistance;  ///< in, way of the knife during a cut; less than the period
    float ProductLength;      ///< in, longer than a cut
    float LengthCorrection;   ///< in, taken at `Update`
    int16_t SyncSpeedPercent; ///< in, the knife is so much faster than the material; from -50
    float KnifeRadius;        ///< in, drive units of the master
    uint8_t KnifeCount;       ///< in, knives on the drum; the period of `Slave` is a turn divided by them
    uint16_t CutMode;         ///< in, one of `cut_mode`
    float CutOffset;          ///< in, a period at most in either direction
    float StartPosition;      ///< in
    float StartInterval;      ///< in; 0 = the product length
    float FirstCutDistance;   ///< in, from the start to the first cut; 0 = half a product
    /// in, cam of a cut, 1 to 14; 0 or 253 = a straight line. The two distances stretch it, so its periods are 1
    uint8_t CamIndex;
    uint16_t MasterParID;    ///< in, 0 = the master's set position
    float MasterMaxVelocity; ///< in; 0 = the speed that the master has
    uint16_t ErrorID;        ///< out
    uint32_t CutCount;       ///< out, cuts since `Enable`
    int32_t LatchedPosition; ///< out, master position of the coming cut, in drive units

    /// The inputs in drive units.
    struct Cut
    {
        int32_t MasterDistance; ///< this and the next are the ways during a cut
        int32_t SlaveDistance;
        int32_t Length;
        int32_t Correction;
        int32_t Offset;
        int32_t StartPosition;
        int32_t StartInterval;
        int32_t FirstDistance;
        float MasterSpeed;
        uint16_t Cam;
    };

    struct
    {
        DRX40AXIS_typ* MasterLatch;
        DRX40AXIS_typ* SlaveLatch;
        Cut Values;
        int32_t FirstSlaveDistance; ///< from where the knife stands, or parks, to its first cut
        int32_t KnifeOffset;        ///< the offset that the knife has, or has begun to go to
        int32_t ProgrammedOffset;   ///< the offset that the drive was given last
        int32_t FirstReference;     ///< as the drive has it
        int32_t EndOfCut;           ///< where the knife leaves the material that it is in
        int32_t LastLatch;
        uint16_t Mode;
        uint16_t MasterParIDLatch;
        uint16_t ErrorNumber;
        uint16_t DeferredError;
        uint16_t StatusParID;
        uint16_t StatusOffset;
        uint16_t LatchParID;
        uint16_t LatchOffset;
        uint16_t LengthParID;
        uint8_t LengthSlot;
        uint8_t LengthMark;
        bool LengthOnItsWay;
        bool LengthWaits; ///< the length of an update is not given to the drive yet
        bool Watching;    ///< the cyclic values are those of this coupling
        bool Started;
        bool Cutting;         ///< `Signal`, as it was taken last
        bool ChangeSignalled; ///< the automat has the signal to park or to go on
        bool SignalledWhileCutting;
        bool OffsetSignalled; ///< the automat has the signal to go to a new offset, and has not used it yet
        bool UpdateWaits;     ///< the inputs of an update are taken, its list is not sent yet
        uint8_t LastState;    ///< of the automat
        uint8_t UpdateLatch;
        uint8_t State;
        uint8_t ListId;
        uint8_t Token;
        uint8_t AbortLatch;
        uint8_t CyclicMark;
        uint8_t SendChannel;
        uint8_t ReceiveChannel;
        uint8_t ListLockKey;
        bool EnableFell;
        uint8_t CyclicLockKey;
        uint8_t MasterListLockKey;
        uint8_t MasterSendLockKey;
        uint8_t ReceiveLockKey;
    } Internal;

    bool Enable;         ///< in
    bool Update;         ///< in
    bool Signal;         ///< in, taken between two cuts
    bool Active;         ///< out: the drive has the program
    bool Busy;           ///< out
    bool CommandAborted; ///< out
    bool Error;          ///< out
    bool DataUpdated;    ///< out: the drive has the update; shown while `Update` is set, one call at least
    bool StatusReady;    ///< out: a halted knife waits for `Signal`, and can be restarted
    bool InCut;          ///< out: TRUE between two cuts, see above
    bool OutOfCut;       ///< out: TRUE during a cut
};
MOTION_BLOCK(MC_KQ_CrossCutterControl);
