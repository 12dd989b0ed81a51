/// All that the library remembers: one block of memory, made at the start and freed at the end. It holds a record for
/// each drive node (`McNode`), each drive channel (`McMod`) and each axis (`McObj`: a real and a virtual axis for every
/// channel). The way from a user program's axis structure is `object_of(axis)`.
///
/// Blocks in user tasks and the two hooks in the manager's cyclic tasks share the records; what is changed in several
/// steps is guarded by the locks of `try_locks.h`.
#pragma once

#include "state/automat_parameters.h"
#include "state/cam_coupling_shadows.h"
#include "state/cam_switch_sharing.h"
#include "state/cam_tables.h"
#include "state/cyclic_data_area.h"
#include "state/cyclic_set_values.h"
#include "state/drive_block_pool.h"
#include "state/endless_records.h"
#include "state/list_line.h"
#include "state/movement_shadows.h"
#include "state/network_channels.h"
#include "state/parid_table.h"
#include "state/periodic_position.h"
#include "state/plcopen_parameters.h"
#include "state/try_locks.h"

#include "axis_structure.h"
#include "drive_node.h"
#include "kept_period.h"
#include "manager_object.h"
#include "nc_object.h"
#include "publish.h"
#include "requests.h"
#include "selectors.h"
#include "trace_records.h"

#include <atomic>
#include <cstdint>

namespace motion_library
{

struct McList;
struct McNode;
struct McMod;

/// PLCopen state of an axis: the high byte is the state, the low byte tells how the axis got there.
enum McAxisState : uint16_t
{
    state_none = 0, ///< not initialised yet
    state_disabled = 0x100,
    state_standstill = 0x200,
    state_homing = 0x300,
    state_homing_by_drive = 0x301, ///< also set-up functions of the drive
    state_brake_test = 0x302,
    state_error_stop = 0x400,
    state_stopping = 0x500,
    state_discrete_motion = 0x600,
    state_discrete_by_drive = 0x601,     ///< a halt has this state, too
    state_discrete_update_error = 0x602, ///< an event move to a position, in the mode `once`
    state_continuous_motion = 0x700,
    state_event_move = 0x701, ///< any other event move
    state_velocity_control = 0x702,
    state_torque_control = 0x703,
    state_synchronized_motion = 0x800,
    state_gear_coupling = 0x801,
    state_cam_coupling = 0x802,
    state_cam_automat = 0x803,
    state_cam_approach = 0x804, ///< the slave moves to where its cam begins
    state_cyclic_without_override = 0x805,
    state_other = 0x900 ///< the drive moves for a reason that no block has given
};

/// Stages of `McObj::initState`. Numbers from 29200 on are errors that hold the axis in ErrorStop.
enum InitState : uint16_t
{
    init_start = 0,
    init_wait_for_drive = 1,
    init_acknowledge_restart = 2,
    init_wait_for_acknowledge = 3,
    init_send_parameters = 4,
    init_wait_for_parameters = 5,
    init_message_mode = 6,
    init_message_mode_answer = 7,
    init_period = 8,
    init_period_answer = 9,
    init_period_offset = 10,
    init_period_offset_answer = 11,
    init_ignore_limits = 15,
    init_ignore_limits_answer = 16,

    // Blocks may use the axis, and its position ...
    init_position_unknown = 17, ///< means nothing: it is being homed, or its drive has lost the home position
    init_position_open = 18,    ///< counts from where the drive has begun, which has not been homed
    init_position_valid = 19,   ///< is that of a homed axis, and the begin hook follows it

    // Between `init_wait_for_drive` and `init_wait_for_channel`, a drive that has not restarted is told to end what it does.
    init_wait_for_setup = 20,
    init_disarm_event = 21,
    init_disarm_answer = 22,
    init_stop_movement = 23,
    init_wait_for_rest = 24,
    init_wait_for_quickstop = 25,
    init_wait_for_channel = 26,
};

/// The longest list is the program of `MC_KQ_CamTransition`.
inline constexpr int list_capacity = 180;

/// The parameters that the axis sends next, or has sent last. The manager reads and answers it.
struct ParameterListArea
{
    McObjParArray header;
    par_entry_shadow entry[list_capacity];
};

/// What the starts of couplings have done to the generator of a shift since a block has last switched it on.
enum class GeneratorReset : uint8_t
{
    none,
    switched_off, ///< it stays where it is
    set_back      ///< it is off and at 0
};

/// What a cam or gear coupling keeps of its slave axis.
struct CouplingState
{
    DRX40AXIS_typ* autMasterAxis;
    uint16_t autMasterParIdIn; ///< the `MasterParID` that the block was given
    uint16_t autMasterParId;   ///< the parameter under which the slave's drive has the master
    float autMaxMasterSpeed;
    int32_t autStartPosInPeriod;
    PeriodMark startMark; ///< of the master, when a start position was entered that counts from its periods
    uint8_t phaseShiftResetMark; ///< the next coupling is to set the phase back; the next: the offset
    uint8_t offsetShiftResetMark;
    GeneratorReset phaseShiftResetDone;
    GeneratorReset offsetShiftResetDone;
    uint8_t ratioInDoubt;     ///< the shadows may hold factors of a gear that the automat has not switched to
    bool programInDoubt;      ///< somebody else may have changed the automat's program
    int32_t materialAtCutter; ///< where master and knife of a cutter were when its automat last ran
    int32_t knifeAtCutter;
};

/// The phase shift or the offset shift of a slave axis.
struct ShiftChannel
{
    KeyedLock lock;
    uint16_t activeKind; ///< `ShiftKind` of the block that holds the lock, else 0
};

/// A command that a block has given an axis. By the token the block knows whether it still counts.
struct AxisCommand
{
    uint8_t token;  ///< 0 = there is no command
    uint16_t fb_id; ///< the block; 0 = none

    // A block sets these marks without the object lock, so each names the token of the command that it is for. Behind another
    // command it means nothing.
    uint8_t unwatched; ///< the block has ended or is gone, and the movement may go on
    uint8_t attended;  ///< the movement must not go on without the block
};

/// All that the library remembers of one axis, real or virtual.
struct McObj
{
    McList* mcList;
    McNode* mcNode;
    McMod* mcMod;
    nc_object* ncObject; ///< 0 = not bound
    const uint16_t* parIdColumn;
    const CamAutParShadow* autParDefaults;

    uint16_t initState;
    uint8_t initDone; ///< blocks may use the axis, or see the error in `initState`
    uint8_t netInitSeen;
    uint8_t requestPending;  ///< a request of the begin hook is on its way
    uint8_t restartSeen;     ///< the drive has started, and the axis has not got its parameters since
    uint8_t parametersTaken; ///< limits and shadows hold the axis's parameters

    // Who commands the axis; see `hand_over.h`. Written under the object lock. `hand_over_mark` reads the first two and the token of
    // the command at once, so they stay neighbours.
    uint8_t lastToken;  ///< the token given out last; never set back, so an old one does not soon count again
    uint16_t axisState; ///< `McAxisState`; the manager shows it in the axis structure
    AxisCommand command; ///< the one that the drive carries out
    uint8_t haltKey;     ///< of the list lock, when the begin hook halts the axis of an attended command
    uint8_t objLock;
    AxisCommand claim;         ///< the one that the manager has accepted last
    uint32_t claimedAt;        ///< µs
    uint32_t holderCalled;     ///< µs, the last call of the `MC_Stop` or attending block that has it
    uint32_t cyclesArrived;    ///< for how many the axis has stood behind a movement that nobody has ended
    uint16_t axisStateRequest; ///< the state that a block has set last
    uint8_t errorStopInDoubt;  ///< the begin hook has set ErrorStop while a block had the object lock
    uint8_t poweredByLibrary;  ///< `MC_Power` switched the controller on

    // Moments at which commands come; see `mark_of_now`.
    uint32_t moment;     ///< the present one: a stop, new units or a trigger that has to wait begins another
    uint32_t lastStop;   ///< that of the last stop
    uint32_t lastServed; ///< the latest of all commands and stops that have been served
    uint32_t lastUnits;  ///< that of the last change of period or units

    PlcopenParameters plcopen;
    uint32_t netCycleUs;
    uint32_t drivePeriodUs;

    float lastSpeed; ///< drive units, the last that was not 0: gives the direction
    ModuloRecord modulo;
    int32_t commandedOffset; ///< period base of the last commanded target, and its place inside
    int32_t commandedPos;
    /// Counts how often position, period or units have been set anew; see `PeriodMark`.
    uint16_t positionResetCount;
    uint8_t unitsResetCount; ///< counts how often period or units have been set anew
    /// The drive may have taken a period, and dropped its software limits for it, that the library has not taken.
    uint8_t periodInDoubt;
    int32_t setPosition; ///< drive units, from the monitor data
    float setSpeed;      ///< user units, from the monitor data
    AxisEndlessPosition endless;

    ParameterListArea parArray;
    ListLock parArrayLock;
    uint8_t singleParValue[8]; ///< the value in a request for one parameter
    uint8_t singleParType;     ///< its type code, when it is read as a number

    float speedLimitPos; ///< drive units; 0 = no movement in this direction
    float speedLimitNeg;
    float highestSpeedLimit; ///< that a real axis has had since it started
    MovementShadows shadow;
    StartShadows startShadow;
    // Marks of `other_writers.h`.
    bool writtenByOthers;        ///< `shadow` and `startShadow` are in doubt
    bool automatWrittenByOthers; ///< so are the automat and the settings of drive blocks
    uint8_t foreignWriteKey;     ///< of the list lock, for the last request that may concern the other axis
    float velocityOverride;      ///< 1.0 = 100 %
    float accelOverride;

    uint16_t autParFbId; ///< block that wrote the automat's parameters last
    /// The automat was started last by a coupling. It may still run without the axis, and a restart would go on with it.
    uint8_t automatOfCoupling;
    CamAutParShadow automat;
    CamCouplingShadows camCouplings;
    CouplingState coupling;
    ShiftChannel phaseShift;
    ShiftChannel offsetShift;
    uint8_t loadLimitFlags;  ///< which parts of the torque limiter the load limits have taken
    uint8_t loadLimitResets; ///< counts how often the begin hook has taken them all back
    uint16_t simulationMode;

    ParDataObjRequest dataObjectRequest;
    KeyedLock dataObjectLock;
    union
    {
        NetCouplingRequest coupling;
        nc_broadcast_req broadcast;
    } networkRequest;
    SetValuePlace setValuePlace;

    char errorTextModule[12];
    KeyedLock setupLock;  ///< held while the drive sets itself up: no list is sent meanwhile
    uint8_t setupStopped; ///< a block has stopped the function that the holder of `setupLock` started
};

/// Speed controller of a drive, as it was before a block changed it.
struct SavedSpeedController
{
    uint32_t integralTime;
    uint32_t gain;
    uint32_t predictionTime;
    uint16_t encoderParId;
};

/// Which touch probe waits on one of the slots that `TouchProbeInput_typ::Slot` names.
struct TriggerSlot
{
    uint16_t latchIndex;
    uint8_t owner; ///< id of a touch probe in the pool of drive blocks, or `free_trigger_slot`
    uint8_t reserved;
};

inline constexpr int trigger_slots = 8;
inline constexpr uint8_t free_trigger_slot = 255;

/// Stages of `McMod::setupState`.
enum SetupState : uint16_t
{
    setup_start = 0,
    setup_restore = 4,
    setup_restore_answer = 5,
    setup_check_frames = 6,
    setup_selector = 7,
    setup_selector_answer = 8,
    setup_running = 9,
    setup_failed = 255
};

/// All that the library remembers of one drive channel: what its real and its virtual axis share.
struct McMod
{
    McObj* realAxisObj;
    uint16_t setupState;
    uint8_t setupMark;    ///< the begin hook has set the channel up
    uint8_t notAvailable; ///< one of its axes is disabled in the deployment

    uint8_t dfxLock;
    OwnerIds dfxOwners; ///< that have had instances here
    DfxResource dfx[drive_block_kinds];

    KeyedLock cyclicLock;
    CyclicDataArea cyclic;

    NetSendChannel sendChannel[send_channels];
    NetReceiveChannel receiveChannel[receive_channels];
    KeyedLock sendLock;
    KeyedLock receiveLock;

    SavedSpeedController savedSpeedController;
    uint8_t restoreSpeedCtrl;     ///< the drive needs `savedSpeedController` back
    uint8_t restoreTorqueLimiter; ///< the drive needs its own torque limits back
    uint8_t restoreListKey;       ///< of the begin hook's list that gives `savedSpeedController` back
    KeyedLock velocityControlLock;

    /// A bit for each event writer of the user's that writes values with shadows, and for the sequence of each axis that no block
    /// watches.
    uint16_t writersInDrive;
    uint32_t sequenceStart;      ///< µs, of the last such sequence
    uint16_t sequenceLength[10]; ///< entries of each stored sequence, 0 = none is stored
    CamProfileTableEntry camProfile[cam_profiles];
    CamDownloads camDownloads;
    KeyedLock compensationLock; ///< held by the block that has the position compensation
    TriggerSlot trigger[trigger_slots];
    KeyedLock powerMeterLock;
    CamSwitchSharing camSwitch;
    DrxEncEndless encoder[4];
    uint8_t encoderHomingCounter[4];
};

/// All that the library remembers of one drive node.
struct McNode
{
    McList* mcList;
    nc_module* ncModule;
    const McCycLayout* layout;
    McMod* firstMod;
    uint16_t channelCursor; ///< channel at which the begin hook goes on
    uint16_t station;       ///< number on its interface
    float cycleTime;        ///< s
};

/// Counts the nodes of one network interface, which gives each its station number.
struct InterfaceStations
{
    uint8_t count;
    uint8_t lock;
    uint8_t reserved[2];
};

/// Locks of the traces that the whole controller shares.
struct McTraceLockArea
{
    KeyedLock networkTrace;
    KeyedLock parameterTrace;
};

/// The request for an error text that all axes share.
struct McMsgRecord
{
    nc_msg_text_req request;
    message_text_function* textFunction;
    KeyedLock lock;
};

/// The request by which blocks have the manager create a data object.
struct McParStructRecord
{
    nc_data_module_req request;
    KeyedLock lock;
};

/// The tables that all axes share: the parameter numbers by `Slot`, and the automat of a drive that has just started.
struct McParIdTable
{
    ParIdColumn realAxis;
    ParIdColumn virtualAxis;
    CamAutParShadow automatDefaults;
};

/// Head of the library's memory; the records follow it in the order of the pointers.
struct McList
{
    uint32_t size;
    uint16_t nodeCount;
    uint16_t nodeCursor; ///< node at which the begin hook goes on
    uint16_t channelCount;
    uint8_t interfaceCount;
    uint8_t dfxOwnerCounter; ///< counts the owner ids that were drawn in all channels, and wraps

    McNode* nodes;
    McMod* mods;
    McObj* objs; ///< 2 i = real, 2 i + 1 = virtual axis of channel i
    McParIdTable* parIds;
    InterfaceStations* ifStations;
    McTraceLockArea* traceLocks;
    McMsgRecord* msgRecord;
    McParStructRecord* parStructRecord;
    McEquSysArea* equSysArea;

    McCycLayout powerlinkLayout;
    McCycLayout emulatedLayout;

    ncNET_GLOBAL* netGlobal;
    MultiAxTrace* multiAxTrace;
    void* plAction; ///< 0 = the controller has no POWERLINK
};

/// Returns the library's record of an axis that `axisValid` has accepted.
inline McObj& object_of(const DRX40AXIS_typ* axis) { return *axis->head.nc_object->mc_obj; }

/// Returns the record of the axis that shares the drive channel.
inline McObj& other_axis(const McObj& object)
{
    McObj* const axes = object.mcMod->realAxisObj;
    return &object == axes ? axes[1] : axes[0];
}

/// Returns the structure with which the manager works: the user program's, or meanwhile the copy of the test tool.
inline DRX40AXIS_typ& axis_of(const McObj& object)
{
    return *reinterpret_cast<DRX40AXIS_typ*>(object.ncObject->user_structure);
}

inline bool is_real(const DRX40AXIS_typ& axis) { return axis.head.object_type == ncAXIS; }
inline bool is_virtual(const DRX40AXIS_typ& axis) { return axis.head.object_type == ncV_AXIS; }

/// Returns the state of an axis that is not switched on: Disabled, or StandStill for a virtual axis, which needs no
/// power.
inline uint16_t state_without_power(const DRX40AXIS_typ& axis)
{
    return is_real(axis) ? state_disabled : state_standstill;
}

/// Returns the state of an axis that has neither a movement nor an error.
inline uint16_t state_at_rest(const DRX40AXIS_typ& axis)
{
    return axis.controller.on == 0 ? state_without_power(axis) : uint16_t{state_standstill};
}

/// Returns whether an encoder gives the position of the axis. A virtual or simulated axis has none.
inline bool has_encoder(const DRX40AXIS_typ& axis)
{
    return !is_virtual(axis) && axis.simulation.on != 1 && axis.simulation.mode == 0;
}

/// Returns whether the cyclic data of the axis's channel are set up.
inline bool channel_runs(const McObj& object) { return object.mcMod->setupState == setup_running; }

/// Tells the blocks that count from a period that the position, the period or the units of the axis have been set anew. The begin
/// hook and blocks of all tasks do so.
inline void announce_new_periods(McObj& object) { std::atomic_ref(object.positionResetCount).fetch_add(1); }

/// Returns whether the position of an axis means something.
inline bool has_position(const McObj& object) { return object.initState != init_position_unknown; }

/// The begin hook and blocks write `newPosition` at any moment: this leaves alone what has come meanwhile.
inline void replace_new_position(McObj& object, uint8_t from, uint8_t to)
{
    std::atomic_ref(object.endless.newPosition).compare_exchange_strong(from, to);
}

/// Tells the begin hook that the axis gets another position from somebody else than `MC_Home`.
inline void announce_foreign_position(McObj& object)
{
    replace_new_position(object, position_taken, position_homed);
    replace_new_position(object, periods_moved, position_homed);
}

/// Returns the mark for what is computed next from the periods of an axis. Take it first: if the axis is homed meanwhile, the
/// mark is an old one.
inline PeriodMark present_mark(const McObj& object)
{
    return {.position = published(object.positionResetCount),
            .units = published(object.unitsResetCount),
            .taken = true};
}

/// Returns whether the periods of the axis lie where they did.
inline bool is_current(const PeriodMark& mark, const McObj& object)
{
    return mark.taken && mark.position == published(object.positionResetCount);
}

/// Returns whether the axis has the period and the units that it had.
inline bool has_same_units(const PeriodMark& mark, const McObj& object)
{
    return mark.taken && mark.units == published(object.unitsResetCount);
}

/// Returns the period in which an axis stands, for a block that counts from it.
inline KeptPeriod present_period(const McObj& object)
{
    const PeriodMark mark = present_mark(object);
    return {.base = position_of(object.modulo).base, .mark = mark};
}

/// Returns the parameter number that a function has on this axis, or 0 when the axis lacks the function.
inline uint16_t par_id(const McObj& object, Slot slot)
{
    return object.parIdColumn[static_cast<uint8_t>(slot)];
}

} // namespace motion_library
