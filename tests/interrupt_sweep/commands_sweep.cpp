// Every kind of block that commands an axis meets `MC_Stop` and another command. Whoever says that it has the axis does
// have it.

#include "contest.h"

#include "automat_control.h"
#include "cam_dwell.h"
#include "cam_in_out.h"
#include "cam_transition.h"
#include "cross_cutter.h"
#include "cyclic_moves.h"
#include "event_moves.h"
#include "extended_cam_in.h"
#include "gears.h"
#include "torque_control.h"
#include "velocity_control.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace sweep
{
namespace
{

// Makes ramps negligible: a change of speed by 777 takes less than a thousandth of the time unit.
constexpr float steep = 1'000'000;
// Used with a negative direction, while the blocks under test run forwards. The sign of the speed
// therefore tells which of the two has the axis.
constexpr float rival_speed = 777;
constexpr int watched_cycles = 12;

// The parameter of the suite: each `TEST_P` below runs once against either rival.
enum class Rival : uint8_t
{
    stop,
    move
};

/// What the axis shows while a block commands it.
struct Command
{
    uint8_t state;
    std::optional<float> speed = {}; ///< on the emulated drive, when it is constant
    bool moves = true;               ///< else the axis goes on with whatever it has been doing
};

// Fixture that turns one block and the expected `Command` into a contest. `meet` adds the rival
// chosen by the parameter and the checks; the sweep then runs the trials and calls the check of
// whichever block has arrived.
class Commands : public testing::TestWithParam<Rival>
{
protected:
    // The contender is taken by value because its check is replaced here; a check that the caller
    // had set would be lost. `command` may be captured by reference, as the sweep is over before
    // this function returns.
    void meet(Machine& machine, Contender block, Command command, std::function<void()> prepare = {})
    {
        block.habits.check = [&] { expect(machine, command); };
        // With `Winners::one` a trial in which both blocks arrive has no valid outcome. The loser
        // must report an abort or one of the listed errors; with another error the trial runs into
        // its time limit and fails.
        machine.sweep({.one = block,
                       .other = GetParam() == Rival::stop ? stopping(machine) : moving(machine),
                       .winners = Winners::one,
                       .refusals = {error::movement_not_allowed, error::axis_state_not_allowed,
                                    error::aborted_by_other_block},
                       .prepare = prepare});
    }

    // Has to be set before `meet`, since `stopping` reads it while the contest is being put
    // together.
    bool stop_may_be_refused = false;

private:
    // Waits for the commanded state and motion instead of testing them once, because a block may
    // report its success some cycles before the axis shows it.
    static void expect(Machine& machine, Command command)
    {
        const DRX40AXIS_typ& axis = machine.axis;
        // `drive` is null on the emulated drive, and the speed is compared there alone.
        const bool has_speed = command.speed && machine.drive == nullptr;
        const auto holds = [&] {
            // In a wrong state this yields false; in the right one it yields true if no motion is
            // asked for. The lines below are reached in the right state with motion expected.
            if (axis.plcopen_state != command.state || !command.moves)
                return axis.plcopen_state == command.state;
            // A known speed may differ by less than 1. Without one it is enough that the axis
            // moves and does not run at the rival's -777.
            return machine.moves() && (has_speed ? std::abs(axis.status.speed - *command.speed) < 1
                                                 : axis.status.speed != -rival_speed);
        };
        EXPECT_TRUE(machine.until(holds))
            << "at last in state " << int{axis.plcopen_state} << " at speed " << axis.status.speed;
    }

    /// Nothing moves under the stop, nor when it is released.
    Contender stopping(Machine& machine)
    {
        // Kept in the fixture rather than on the stack, because the check below still clears
        // `Execute` after this function has returned.
        stop_ = {.Axis = &machine.axis, .Deceleration = steep};
        // Compares the position before and after the watched cycles as well, so that a short move
        // which is over by the end is noticed too.
        const auto stays_in = [&machine](uint8_t state) {
            const int32_t position = machine.axis.status.position;
            machine.run(watched_cycles);
            EXPECT_EQ(machine.axis.plcopen_state, state);
            EXPECT_FALSE(machine.moves());
            EXPECT_EQ(machine.axis.status.position, position);
        };
        // The order matters: the axis must first stay in stopping while `Execute` is held, and may
        // go to standstill only once it is released. A command that was merely held back by the
        // stop would show in the second part.
        const auto check = [this, stays_in] {
            stays_in(plcopen_state::stopping);
            stop_.Execute = false;
            stays_in(plcopen_state::standstill);
        };
        // A stop that never loses is not allowed any abort or error as an outcome: the trial can
        // end only with the stop arrived and the other block giving way.
        return {stop_, {.check = check, .never_loses = !stop_may_be_refused}};
    }

    Contender moving(Machine& machine)
    {
        // The velocity is given as a positive amount and the direction makes it negative, hence
        // the expected speed of -777 below.
        move_ = {.Axis = &machine.axis,
                 .Velocity = rival_speed,
                 .Acceleration = steep,
                 .Deceleration = steep,
                 .Direction = move_direction::negative};
        // The simulated drive shows no speed.
        const auto runs = [this, &machine] {
            // `InVelocity` is used on the emulated drive. On the simulated one the block counts as
            // arrived when it is busy and the axis is in continuous motion.
            return machine.drive == nullptr
                       ? move_.InVelocity
                       : move_.Busy && machine.axis.plcopen_state == plcopen_state::continuous_motion;
        };
        return {move_, {.arrived = runs, .check = [&machine] {
                            expect(machine, {plcopen_state::continuous_motion, -rival_speed});
                        }}};
    }

    MC_Stop_typ stop_{};
    MC_MoveVelocity_typ move_{};
};

// The names end up in those of the tests, such as `Against/Commands.MC_GearIn/Stop`.
INSTANTIATE_TEST_SUITE_P(Against, Commands, testing::Values(Rival::stop, Rival::move),
                         [](const auto& row) { return row.param == Rival::stop ? "Stop" : "Move"; });

// For couplings with a ratio of 1 to 1, where the slave must run at the master's speed.
constexpr Command follows_master = {plcopen_state::synchronized_motion, Machine::master_speed};
// For couplings without one constant speed to compare: the state counts, and that the axis moves
// other than at the rival's speed.
constexpr Command coupled = {plcopen_state::synchronized_motion};

// ---- Couplings

TEST_P(Commands, MC_GearIn)
{
    Machine machine(Drive::emulated);
    MC_GearIn_typ gear{.Master = &machine.master,
                       .Slave = &machine.axis,
                       .RatioNumerator = 1,
                       .RatioDenominator = 1,
                       .MasterMaxVelocity = 5000};
    meet(machine, gear, follows_master);
}

TEST_P(Commands, MC_KQ_GearIn)
{
    Machine machine(Drive::emulated);
    MC_KQ_GearIn_typ gear{
        .Master = &machine.master, .Slave = &machine.axis, .RatioNumerator = 1, .RatioDenominator = 1};
    meet(machine, gear, follows_master);
}

TEST_P(Commands, MC_GearInPos)
{
    Machine machine(Drive::emulated);
    MC_GearInPos_typ gear{.Master = &machine.master,
                          .Slave = &machine.axis,
                          .RatioNumerator = 1,
                          .RatioDenominator = 1,
                          .MasterStartDistance = 100,
                          .Velocity = 5000,
                          .Acceleration = steep,
                          .MasterMaxVelocity = 1000};
    // Run before each trial, as the master keeps running between trials and would pass a fixed
    // position sooner or later. It is put 100,000 units ahead, far beyond the start distance of
    // 100, so the block is still waiting when the trial is judged.
    const auto start_far_ahead = [&] {
        gear.MasterSyncPosition = static_cast<float>(machine.master.status.position + 100'000);
        gear.SlaveSyncPosition = static_cast<float>(machine.axis.status.position + 50);
    };
    // Synchronism is not reached in a trial, so being busy in synchronized motion has to count as
    // arrival.
    const auto waits = [&] { return gear.Busy && machine.axis.plcopen_state == coupled.state; };
    meet(machine, {gear, {.arrived = waits}}, coupled, start_far_ahead);
}

TEST_P(Commands, MC_CamIn)
{
    Machine machine(Drive::emulated);
    // Equal scaling of 1000 for master and slave keeps the ratio at 1 to 1, so the speed can be
    // compared with the master's.
    MC_CamIn_typ cam{.Master = &machine.master,
                     .Slave = &machine.axis,
                     .MasterScaling = 1000,
                     .SlaveScaling = 1000,
                     .StartMode = cam_in_start::within_cam,
                     .CamTableID = cam_in_table::line_periodic};
    meet(machine, cam, follows_master);
}

TEST_P(Commands, MC_KQ_CamIn)
{
    Machine machine(Drive::emulated);
    MC_KQ_CamIn_typ cam{.Master = &machine.master,
                        .Slave = &machine.axis,
                        .CamTableID = cam_table_id::line,
                        .MasterFactor = 100,
                        .SlaveFactor = 100,
                        .CouplingMode = cam_coupling_mode::direct,
                        .MaxMasterSpeed = 1000,
                        .StartCoupling = true};
    meet(machine, {cam, {.arrived = [&] { return cam.InSync; }}}, coupled);
}

TEST_P(Commands, MC_KQ_AutoCamDwell)
{
    Machine machine(Drive::emulated);
    // The slave's share differs between the parts of the cam, for example 50 units for 100 of the
    // master while leading in. So no single speed is expected.
    MC_KQ_AutoCamDwell_typ dwell{.Master = &machine.master,
                                 .Slave = &machine.axis,
                                 .LeadInMasterDistance = 100,
                                 .LeadInSlaveDistance = 50,
                                 .LeadOutMasterDistance = 100,
                                 .LeadOutSlaveDistance = 50,
                                 .DwellMasterDistance = 10,
                                 .CamMasterDistance = 1000,
                                 .CamSlaveDistance = 1000,
                                 .MaxMasterSpeed = 1000,
                                 .StartCoupling = true};
    meet(machine, dwell, coupled);
}

TEST_P(Commands, MC_KQ_CamTransition)
{
    Machine machine(Drive::emulated);
    // The interval gives 30 to 200 and the factors 10 to 100, which are different ratios. So the
    // state is checked without a speed.
    MC_KQ_CamTransition_typ cam{.Master = &machine.master,
                                .Slave = &machine.axis,
                                .MasterInterval = 200,
                                .SlaveInterval = 30,
                                .MasterFactor = 100,
                                .SlaveFactor = 10,
                                .CamTableID = cam_table_id::line,
                                .MaxMasterSpeed = 1000,
                                .CouplingOptions = coupling_option::transitions,
                                .EnterCam = true};
    meet(machine, cam, coupled);
}

TEST_P(Commands, MC_KQ_CrossCutterControl)
{
    Machine machine(Drive::emulated, {.attributes = R"(PLCopen_ModPos="3600,1")"});
    MC_KQ_CrossCutterControl_typ cutter{.Master = &machine.master,
                                        .Slave = &machine.axis,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .ProductLength = 2000,
                                        .MasterMaxVelocity = 1000,
                                        .Signal = true};
    meet(machine, cutter, coupled);
}

// ---- The automat of the user program

/// Writes a gear into the automat that starts at once.
void write_gear(Machine& machine)
{
    CamAutData_typ data = {.Common = {.Master = &machine.master, .StartState = 1, .MaxMasterSpeed = 5000}};
    // Equal factors of 100 give a ratio of 1 to 1, which is why the tests below expect the
    // master's speed.
    data.State[1] = {.CamDataIndex = cam_index::line, .MasterFactor = 100, .SlaveFactor = 100};
    // At its end state 1 leads back to itself, so the coupling lasts for as long as a trial takes.
    data.State[1].Event[0] = {.Type = automat_event::state_end, .NextState = 1};
    // `data` is a local variable, so the block must have finished with it when `execute` returns.
    machine.execute(MC_KQ_InitAutData_typ{.Slave = &machine.axis,
                                          .StateSelect = automat_select::all,
                                          .EventSelect = automat_select::all,
                                          .AutData = &data});
}

// `Start` is off in call 0 and on from call 1, so each trial gives the block a rising edge, the
// call count being reset with each start. `Valid` alone does not count as arrival; the axis must
// be in synchronized motion too. Block and machine are held by reference and must outlive the
// habits.
template <class Block>
Habits starts_automat(Machine& machine, Block& block)
{
    return {.arrived = [&] { return block.Valid && machine.axis.plcopen_state == coupled.state; },
            .each_call = [&](int call) { block.Start = call > 0; }};
}

TEST_P(Commands, MC_KQ_AutControl)
{
    Machine machine(Drive::emulated);
    MC_KQ_AutControl_typ control{.Slave = &machine.axis, .Deceleration = steep};
    Habits habits = starts_automat(machine, control);
    // So a block that still has `Start` set, has no error and has not arrived counts as the loser.
    habits.stands_by = [&] { return control.Start; }; // it has no `CommandAborted`
    write_gear(machine);
    meet(machine, {control, habits}, follows_master);
}

TEST_P(Commands, MC_KQ_AutCommand)
{
    Machine machine(Drive::emulated);
    MC_KQ_AutCommand_typ command{.Slave = &machine.axis, .Deceleration = steep};
    write_gear(machine);
    meet(machine, {command, starts_automat(machine, command)}, follows_master);
}

// ---- Cyclic and event moves

TEST_P(Commands, MC_KQ_MoveCyclicVelocity)
{
    Machine machine(Drive::emulated);
    MC_KQ_MoveCyclicVelocity_typ move{
        .Axis = &machine.axis, .Velocity = 500, .Acceleration = steep, .Deceleration = steep};
    meet(machine, move, {plcopen_state::continuous_motion, move.Velocity});
}

TEST_P(Commands, MC_KQ_MoveCyclicPositionExt)
{
    Machine machine(Drive::emulated);
    // The target is out of reach within a trial. The axis begins within 100,000 units of zero, so
    // at least 900,000 are left, which take 1800 time units at speed 500. The speed thus stays
    // constant.
    MC_KQ_MoveCyclicPositionExt_typ move{.Axis = &machine.axis,
                                         .CyclicPosition = {1'000'000},
                                         .Velocity = 500,
                                         .Acceleration = steep,
                                         .Deceleration = steep,
                                         .DisableOverride = 1};
    meet(machine, move, {plcopen_state::synchronized_motion, move.Velocity});
}

/// The event never comes.
TEST_P(Commands, MC_KQ_EventMoveVelocity)
{
    Machine machine(Drive::emulated);
    MC_KQ_EventMoveVelocity_typ move{.Axis = &machine.axis,
                                     .EventInput = {.SourceParID = parid::digital_inputs_status_trigger1},
                                     .Velocity = 500,
                                     .Acceleration = steep,
                                     .Deceleration = steep,
                                     .Mode = event_move_mode::once};
    meet(machine, move, {.state = plcopen_state::continuous_motion, .moves = false});
}

// ---- Torque and speed controller

/// The simulated drive does not say that torque control is active.
template <class Block>
Contender controls_torque(Machine& machine, Block& block)
{
    // Replaces the default test for success: the block must be busy and engaged, and the axis must
    // show continuous motion.
    return {block, {.arrived = [&] {
                return block.Busy && block.Engaged &&
                       machine.axis.plcopen_state == plcopen_state::continuous_motion;
            }}};
}

TEST_P(Commands, MC_TorqueControl)
{
    Machine machine(Drive::simulated);
    MC_TorqueControl_typ torque{.Axis = &machine.axis, .Torque = 1, .Velocity = 100};
    meet(machine, controls_torque(machine, torque), {plcopen_state::continuous_motion});
}

TEST_P(Commands, MC_KQ_TorqueControl)
{
    Machine machine(Drive::simulated);
    MC_KQ_TorqueControl_typ torque{
        .Axis = &machine.axis, .Torque = 1, .PosVelocityLimit = 100, .Start = true};
    meet(machine, controls_torque(machine, torque), {plcopen_state::continuous_motion});
}

TEST_P(Commands, MC_KQ_VelocityControl)
{
    Machine machine(Drive::simulated);
    MC_KQ_VelocityControl_typ control{.Axis = &machine.axis,
                                      .Mode = velocity_control_mode::coefficient_c0,
                                      .Acceleration = 1000,
                                      .Deceleration = 1000};
    // Here the stop may lose as well, provided that it reports an abort or one of the errors that
    // `meet` accepts.
    stop_may_be_refused = true;
    meet(machine, control, {plcopen_state::continuous_motion});
}

// ---- An error of the drive

/// It is the begin hook that puts the axis into ErrorStop, and it can't wait for a block's lock.
TEST(ErrorStop, OutlastsTheBlockThatItInterrupts)
{
    Machine machine(Drive::simulated);
    MC_KQ_GearIn_typ gear{
        .Master = &machine.twin, .Slave = &machine.axis, .RatioNumerator = 1, .RatioDenominator = 1};
    constexpr int braking_cycles = 20;
    // One cycle counts as 1000 here, so the drive needs 20 cycles to come to rest and the error
    // state must hold beyond that.
    machine.drive->movement_times.to_rest = braking_cycles * 1000;
    // The urgent block only stands for the time since the error.
    MC_ReadStatus_typ status{.Axis = &machine.axis};
    int calls = 0;
    // Runs ahead of each call of the status block. The error is raised in the first call of a
    // trial, and the number of the latest call is kept to tell how long ago that was.
    const auto raise_error = [&](int call) {
        if (call == 0)
            machine.drive->raise_error(error::value_not_allowed);
        calls = call;
    };
    const auto stays = [&] { EXPECT_EQ(machine.axis.plcopen_state, plcopen_state::error_stop); };
    // The status block arrives after call 32, that is 12 cycles after the 20 of braking, and the
    // axis must still be in ErrorStop then. As it never loses, the gear has to give way. `alike`
    // leaves out the sweep with the roles exchanged, in which the status block would be the
    // interrupted one.
    machine.sweep({.one = gear,
                   .other = {status,
                             {.arrived = [&] { return calls > braking_cycles + watched_cycles; },
                              .check = stays,
                              .each_call = raise_error,
                              .never_loses = true}},
                   .winners = Winners::one,
                   .refusals = {error::drive_error, error::axis_state_not_allowed,
                                error::synchronized_movement_not_possible},
                   .alike = true});
}

} // namespace
} // namespace sweep
