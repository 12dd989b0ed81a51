// NC actions of a user program, through the whole manager, to drives on a simulated POWERLINK bus.

#include "actions.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "error_numbers.h"
#include "manager_object.h"
#include "nc_object.h"
#include "parameter_ids.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>

using namespace bench;

namespace
{

// Gives NC actions as a user program does, through the action table of the object behind a
// structure, and checks what reaches the drive and what returns to the structure. An action is
// accepted or refused at once, while its result comes in later cycles, so tests check the return
// value first and then let the controller run until a field changes. One fixture has drives on a
// simulated bus, to be added before start(); the other has a single emulated axis that is ready
// when the test begins. A random sequence of actions is run on both.
uint16_t act(nc_user_head& structure, uint16_t subject, uint16_t action)
{
    nc_object* object = structure.nc_object;
    return object->action_table->ncaction_hw(object, subject, action);
}

uint16_t act(DRX40AXIS_typ& axis, uint16_t subject, uint16_t action)
{
    return act(axis.head, subject, action);
}

/// All kinds of actions on all objects of the axis's drive, in an order that no program would choose; what is under way
/// then must end, and the next command be served.
void give_any_actions(Controller& plc, DRX40AXIS_typ& axis)
{
    constexpr uint16_t subjects[][4] = {
        {0, ncMESSAGE, ncLIMITS, ncMOVE},
        {ncGLOBAL, ncDIG_IN, ncENCODER_IF, ncCONTROLLER},
        {ncHOMING, ncBASIS_MOVE, ncREL_MOVE, ncABS_MOVE},
        {ncNEG_MOVE, ncPOS_MOVE, ncTRIGGER_STOP, ncSIMULATION},
        {ncDATA_BLOCK, ncSERVICE, ncMOVE_STOP, ncCAM_DATA},
        {ncTRACE, ncTRACE_CONFIG, ncNETWORK, ncNET_TRACE},
        {ncDATA_MODULE, ncPAR_TABLE_FILE, ncPAR_SEQUENCE, ncPAR_TABLE},
        {ncPAR_LIST, ncNET_COUPLING, ncNC_SYS_RESTART, ncSETUP},
    };
    constexpr uint16_t actions[][4] = {
        {ncHALT, ncACKNOWLEDGE, ncSWITCH_ON, ncSWITCH_OFF},
        {ncSTART, ncSTOP, ncWRITE, ncREAD},
        {ncINFO, ncLOAD, ncRESET, ncUPLOAD},
        {ncDOWNLOAD, ncSAVE, ncINIT, ncMESSAGE_TEXT},
        {ncERROR_REACTION, ncCONTROLLER_SETUP_STOP, ncFORCE, ncREAD_HW_INFO},
        {ncSEND, ncRECEIVE, ncBROADCAST, ncSAVE_RECORDING},
        {ncSINGLE_INIT, ncINTERFACE_NAME, ncTRACE_KEEP_ON, ncTRACE_KEEP_OFF},
    };
    // Half of the entries are zero, so about every second draw leaves the subject as it is. The
    // same holds for the actions below.
    constexpr uint16_t subject_changes[] = {
        0, 0, 0, subject_flag::also_init, setup_kind::movement, setup_kind::controller};
    constexpr uint16_t action_changes[] = {
        0, 0, 0, action_flag::also_init, action_flag::as_text, action_flag::library};
    std::mt19937 random(2); // the same run every time
    // It must return a reference: a row of the tables is itself an array, and returned by value it
    // would become a pointer without a size for the second draw.
    const auto any_of = [&](const auto& list) -> const auto& { return list[random() % std::size(list)]; };
    // The loop below reads nine objects in a row from here, so the axis passed in must own the
    // first object of its drive.
    nc_object* const first = axis.head.nc_object;
    std::vector<nc_user_head*> structures;
    for (int i = 0; i < 9; ++i)
        structures.push_back(first[i].user_structure);
    structures.push_back(&plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1)->head);
    structures.push_back(&plc.nc<MultiAxTrace>(0x8000, 1, 11, 1)->head);

    // The buffer of 4096 bytes lives outside the loop, because a service may still use it some
    // rounds after the one that started it.
    std::vector<uint64_t> memory(512);
    for (int i = 0; i < 3000; ++i) {
        std::fill(memory.begin(), memory.end(), 0);
        axis.service.par_id = random() % 1700;
        // About one round in four gives no data address at all.
        axis.service.data_address = random() % 4 != 0 ? memory.data() : nullptr;
        const uint16_t subject = any_of(any_of(subjects)) | any_of(subject_changes);
        const uint16_t action = any_of(any_of(actions)) | any_of(action_changes);
        SCOPED_TRACE(std::to_string(subject) + " " + std::to_string(action));
        nc_user_head& structure = *structures[random() % structures.size()];
        // Half of the actions come from within a cycle of task class 1, the others from between
        // the cycles.
        if (random() % 2 != 0)
            plc.in_cycle(1, [&] { act(structure, subject, action); }); // takes its first step at once
        else
            act(structure, subject, action);
        // In the other half of the rounds no time passes, so the next action meets one that is
        // still under way.
        if (random() % 2 != 0)
            plc.cycles(random() % 20);
    }

    act(axis, ncMOVE, ncSTOP);
    // A value that the final check would reject, so it shows whether the read really wrote
    // something.
    float gain = -1;
    axis.service.par_id = parid::position_gain;
    axis.service.data_address = &gain;
    // The condition gives the command again on each try until it is accepted, as earlier services
    // may still be under way. The last try is then the one whose answer is awaited.
    ASSERT_TRUE(plc.run_until([&] { return act(axis, ncSERVICE, ncREAD) == action_status::accepted; }, 60s));
    ASSERT_TRUE(plc.run_until([&] { return axis.service.answer != service_answer::pending; }, 10s));
    EXPECT_EQ(axis.service.answer, parid::position_gain);
    EXPECT_GE(gain, 0);
}

struct NcActions : testing::Test
{
    // Declared before the bus, which is taken from it.
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    std::vector<DRX40AXIS_typ*> axes;
    ncNET_GLOBAL* global = nullptr;

    SimulatedDrive& drive(uint16_t node) { return bus.drive(node); }

    void add_drives(uint16_t count)
    {
        // Nodes count from 1, so the drive of axes[0] is drive(1).
        for (uint16_t node = 1; node <= count; ++node) {
            drive(node).type = 8;
            axes.push_back(&powerlink_axis(plc, "gAxis" + std::to_string(node), bus, node));
        }
    }

    bool all_ready() const
    {
        return std::all_of(axes.begin(), axes.end(),
                           [](const DRX40AXIS_typ* axis) { return axis->network.initialised; });
    }

    void start()
    {
        plc.load({"DRX40MAN"});
        plc.start();
        global = plc.nc<ncNET_GLOBAL>(0x8000, 1, 12, 1);
        // The wait covers only the axes added so far, and with none it ends at once.
        ASSERT_TRUE(plc.run_until([this] { return all_ready(); }, 60s));
    }
};

TEST_F(NcActions, GlobalInitReachesTheDrive)
{
    add_drives(1);
    start();
    DRX40AXIS_typ& axis = *axes[0];
    drive(1).set(parid::homing_torque_limit, 0.0f); // real drives know it
    // Changed only in the structure; the init action has to carry the values to the drive, where
    // they are read back below.
    axis.limits.speed_pos = 1234;
    axis.basis_move.decel_neg = 77;
    ASSERT_EQ(act(axis, ncGLOBAL, ncINIT), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return axis.global_init_done != 0; }, 2s));
    EXPECT_EQ(drive(1).get<float>(parid::max_speed_positive), 1234);
    EXPECT_EQ(drive(1).get<float>(parid::move_deceleration_negative), 77);
    EXPECT_EQ(axis.message.errors, 0) << axis.message.shown.number;
}

TEST_F(NcActions, AStopIsSentAtOnceFromTheNcClass)
{
    add_drives(1);
    start();
    DRX40AXIS_typ& axis = *axes[0];
    const auto stops = [&] { return drive(1).written(parid::stop_movement); };
    // Counts the cycles from the command to the moment the drive has received one more stop, and
    // gives up after 20. The run at the end lets that stop finish, so it cannot disturb the next
    // measurement.
    const auto cycles_until_sent = [&](int task_class) {
        const int before = stops();
        plc.in_cycle(task_class, [&] { EXPECT_EQ(act(axis, ncMOVE, ncSTOP), action_status::accepted); });
        int cycles = 0;
        while (stops() == before && cycles < 20) {
            plc.cycles(1);
            ++cycles;
        }
        plc.run(50ms);
        return cycles;
    };
    plc.run(200ms);
    const int nc_class = cycles_until_sent(1);
    const int other_class = cycles_until_sent(2);
    // Only the order is checked, not the number of cycles: a command from task class 1 must be
    // sent sooner than one from task class 2.
    EXPECT_LT(nc_class, other_class);
    EXPECT_EQ(axis.message.errors, 0) << axis.message.shown.number;
}

TEST_F(NcActions, ANetworkRestartTakesAllDrivesOrNone)
{
    add_drives(3);
    start();
    ASSERT_EQ(act(*axes[1], ncNETWORK, ncINIT), action_status::accepted);
    // One drive is already restarting, so the action for all of them is refused as a whole, and
    // the first drive stays initialised.
    EXPECT_EQ(act(global->head, ncNETWORK, ncINIT), action_status::refused);
    EXPECT_EQ(global->message.shown.number, error::network_init_is_active);
    EXPECT_EQ(axes[0]->network.initialised, 1);
    ASSERT_TRUE(plc.run_until([this] { return all_ready(); }, 60s));

    ASSERT_EQ(act(global->head, ncNETWORK, ncINIT), action_status::accepted);
    // No cycle has run since the action was accepted, so the call itself must have put all drives
    // into the restart.
    EXPECT_EQ(global->startup_progress, 1);
    EXPECT_EQ(axes[0]->network.phase, 1);
    EXPECT_EQ(axes[2]->network.initialised, 0);
    EXPECT_TRUE(plc.run_until([this] { return global->startup_done && all_ready(); }, 60s));
}

TEST_F(NcActions, EachChannelOfADriveServesItsOwnCommands)
{
    add_drives(1);
    // A second axis on the same node, told apart by its channel, so both share one drive.
    axes.push_back(&powerlink_axis(plc, "gSecond", bus, 1, {.channel = 2, .simulation = "OFF"}));
    start();
    // The second channel goes first, so its command cannot profit from one already served on the
    // first.
    for (DRX40AXIS_typ* axis : {axes[1], axes[0]}) {
        plc.in_cycle(2, [&] { EXPECT_EQ(act(*axis, ncLIMITS, ncINIT), action_status::accepted); });
        EXPECT_TRUE(plc.run_until([&] { return axis->limits.init_done != 0; }, 1s)) << axis->head.name;
        EXPECT_EQ(axis->message.errors, 0);
    }
}

TEST_F(NcActions, AnyOrderOfThemEndsWithAUsableDrive)
{
    add_drives(1);
    start();
    give_any_actions(plc, *axes[0]);
}

TEST_F(NcActions, TellWhereADriveIs)
{
    DRX40AXIS_typ& emulated = emulated_axis(plc, "gEmulated");
    add_drives(1);
    plc.load({"DRX40MAN"});
    plc.start();
    const struct
    {
        DRX40AXIS_typ& axis;
        uint16_t bus, task_class;
        const char* interface;
    } cases[] = {{*axes[0], 0, 1, "IF1"}, {emulated, 0xFFFF, 1, "EMU1"}};
    for (const auto& test : cases) {
        // These two actions return the number itself instead of a status. The name of the
        // interface does not fit there and comes in service.text.
        EXPECT_EQ(act(test.axis, ncNETWORK, ncBUS_NUMBER), test.bus);
        EXPECT_EQ(act(test.axis, ncNETWORK, ncTASK_CLASS), test.task_class);
        EXPECT_EQ(act(test.axis, ncNETWORK, ncINTERFACE_NAME), action_status::accepted);
        EXPECT_STREQ(test.axis.service.text, test.interface);
    }
}

TEST_F(NcActions, ADriveThatReturnsIsStartedAgain)
{
    add_drives(2);
    start();
    ASSERT_EQ(act(*axes[1], ncENCODER_IF, ncINIT), action_status::accepted); // errors are for drives in use
    plc.run(100ms);
    drive(2).power_off();
    ASSERT_TRUE(plc.run_until([&] { return axes[1]->network.initialised == 0; }, 1s));
    // The error is expected a little after the axis has lost its initialised state, so two more
    // cycles are allowed for it.
    plc.cycles(2);
    EXPECT_EQ(axes[1]->message.shown.number, error::cyclic_frames_missing);
    EXPECT_EQ(axes[0]->network.initialised, 1);
    EXPECT_EQ(axes[0]->message.errors, 0);

    // No action is given: the manager has to notice the drive and start it by itself.
    drive(2).power_on();
    EXPECT_TRUE(plc.run_until([this] { return all_ready(); }, 60s));
}

struct EmulatedNcActions : testing::Test
{
    Controller plc;
    DRX40AXIS_typ& axis = emulated_axis(plc, "gAxis1");

    EmulatedNcActions()
    {
        plc.load({"DRX40MAN", "DRX40PXC"});
        plc.start();
        // An EXPECT, since the fatal assertions of GoogleTest return from their function and
        // cannot be used in a constructor.
        EXPECT_TRUE(plc.run_until([this] { return axis.network.initialised != 0; }, 20s));
    }

    int cycles_until(const std::function<bool()>& condition)
    {
        int cycles = 0;
        // The bound ends a wait that would never succeed. The result is then 1000, which is above
        // what the caller allows.
        while (!condition() && cycles < 1000) {
            plc.cycles(1);
            ++cycles;
        }
        return cycles;
    }
};

TEST_F(EmulatedNcActions, EachParameterCostsOneCycle)
{
    ASSERT_EQ(act(axis, ncGLOBAL, ncINIT), action_status::accepted);
    constexpr int requests = 67;
    // One cycle for each of the 67 requests and 4 for the start and end make 71 at most.
    EXPECT_LE(cycles_until([this] { return axis.global_init_done != 0; }), requests + 4);
    EXPECT_EQ(axis.message.errors, 0) << axis.message.shown.par_id << ": " << axis.message.shown.number;
}

TEST_F(EmulatedNcActions, AnyOrderOfThemEndsWithAUsableDrive) { give_any_actions(plc, axis); }

TEST_F(EmulatedNcActions, ServiceAsText)
{
    axis.service.par_id = parid::jolt_time;
    // 0.125 is exact in binary, so the value read back can be compared without a tolerance.
    std::strcpy(axis.service.text, "0.125");
    ASSERT_EQ(act(axis, ncSERVICE, ncWRITE | action_flag::as_text), action_status::accepted);
    ASSERT_TRUE(plc.run_until([this] { return axis.service.answer != service_answer::pending; }, 1s));
    EXPECT_EQ(axis.service.answer, parid::jolt_time);

    float jolt_time = 0;
    axis.service.data_address = &jolt_time;
    ASSERT_EQ(act(axis, ncSERVICE, ncREAD), action_status::accepted);
    // The answer still held this parameter from the write, so the wait works only because the
    // accepted action sets it to pending at once.
    ASSERT_TRUE(plc.run_until([this] { return axis.service.answer != service_answer::pending; }, 1s));
    EXPECT_EQ(jolt_time, 0.125f);
}

} // namespace
