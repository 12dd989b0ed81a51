/*
 * Checks what becomes of commands and of the node's state when a drive falls silent, drops out or
 * is started again. A test queues actions, lets the simulated drive stop answering, runs cycles
 * and then looks at the error marks in the callers' own request structures. Work that is dropped
 * has to be reported there and its busy marks cleared, or the same action could not be requested
 * again. A second group plays the idle task, which exchanges messages with the network start
 * through a FIFO.
 */
#include "core/channels/net_phase.h"
#include "core/commands/command_reset.h"
#include "core/commands/commands.h"
#include "core/state/idle_task.h"
#include "core/state/locks.h"
#include "core/state/startup_steps.h"
#include "entrances/cyclic/node_reinitialisation.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

TEST(NodeSupervision, ReportsLostFramesOnce)
{
    ManagedDrive drive(ManagedDrive::powerlink_kind);
    drive.axis_object.deployed = 1;
    drive.cycle();
    drive.silent = true; // with the answers the frames stop
    // Two silent cycles are tolerated; the third one raises the error, with 3000 as its info, and
    // takes the node to phase 0.
    drive.cycle(2);
    EXPECT_EQ(drive.axis().message.errors, 0);
    drive.cycle();
    EXPECT_EQ(drive.axis().message.errors, 1);
    EXPECT_EQ(drive.axis().message.shown.number, error::cyclic_frames_missing);
    EXPECT_EQ(drive.axis().message.shown.info, 3000u);
    EXPECT_EQ(drive.node.net_phase, 0);
    // The loss lasts, but missing_frame_error is already set, so the count stays at 1 until frames
    // return and clear it.
    drive.cycle(10);
    EXPECT_EQ(drive.axis().message.errors, 1);

    drive.silent = false;
    drive.cycle();
    EXPECT_EQ(drive.node.missing_frame_error, 0) << "the next loss is reported again";
}

TEST(NodeSupervision, CommandsEndWithTheConnection)
{
    ManagedDrive drive(ManagedDrive::powerlink_kind);
    par_entry_shadow entry{.par_id = parid::vax_start_absolute_move};
    // The list and the sequence belong to the test. The manager reports through their error
    // fields, so both must exist until the commands have ended.
    McObjParArray move{.length = sizeof entry,
                       .entries = &entry,
                       .flagWord = par_list_flag::movement,
                       .mode = par_list_mode::library};
    ParDataObjRequest sequence{.index = 3};
    drive.virtual_axis().service.data_address = &move;
    drive.axis().service.data_address = &sequence;
    drive.cycle();
    // From here on nothing is answered, so the three actions below are at different stages when
    // the connection ends: one already in the output frame, the others requested after it.
    drive.silent = true;
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT, &drive.virtual_axis_object), action_status::accepted);
    drive.cycle(); // the start stands in the output frame
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    // Together with the silent cycle above these make three, which is when the node goes to phase
    // off.
    drive.cycle(2);
    ASSERT_EQ(drive.node.net_phase, net_phase::off);
    EXPECT_EQ(move.error, 1);
    EXPECT_EQ(sequence.error, 1);
    EXPECT_EQ(drive.axis_object.axis_record->stop_busy, 0);

    drive.silent = false;
    TK_begin_net_init(drive.manager, drive.node);
    drive.cycle(3);
    set_net_phase(drive.node, net_phase::ready);
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    // A start or stop left over from before the loss would show up here as an additional parameter
    // ID.
    EXPECT_EQ(drive.par_ids(), std::vector<uint16_t>{parid::sequence_init}) << "and nothing of before";
}

TEST(NodeSupervision, AnActionThatTheLossInterruptsIsRefused)
{
    ManagedDrive drive(ManagedDrive::powerlink_kind);
    // The caller has the object's lock and is about to enter the section of the commands.
    drive.plc.before("RtkEnterCriticalSection", 2,
                     [&] { take_out_of_operation(drive.manager, drive.node, net_phase::off); });
    // The node leaves operation in the middle of this call, after its first checks. The action
    // must therefore notice the new phase inside the section, and give the lock back when it
    // refuses.
    EXPECT_EQ(drive.act(ncDATA_BLOCK, ncDOWNLOAD), action_status::not_ready);
    EXPECT_FALSE(TestCommandNcMod(drive.manager, drive.node)) << "the restart does not wait for it";
    EXPECT_EQ(drive.axis_object.command_lock, 1);
}

TEST(NodeSupervision, NeverMissesFramesOfAnEmulatedDrive)
{
    ManagedDrive drive;
    drive.axis_object.deployed = 1;
    drive.silent = true;
    // Far more than the three cycles that end a POWERLINK connection, yet the phase stays at 90
    // and no error is entered.
    drive.cycle(50);
    EXPECT_EQ(drive.node.net_phase, 90);
    EXPECT_EQ(drive.axis().message.errors, 0);
}

/// A node that has dropped out and comes back.
struct ReturningDrive : testing::Test
{
    // Must stay the first member: node and fifo are initialised from it, and members are
    // initialised in the order of their declaration.
    ManagedDrive drive;
    drive_node& node = drive.node;
    const uint32_t fifo = drive.manager.message_fifo;

    ReturningDrive()
    {
        node.net_phase = 0;
        node.in_operation = 0;
        node.network_initialised = 0;
        drive.axis_object.group_init = 0x7F;
        drive.axis().global_init_done = 1;
    }

    nc_idle_msg next_message()
    {
        // Stays all zero if no message arrives within the 1000 rounds, so a caller can recognise
        // silence by a code equal to idle_job{}.
        nc_idle_msg message{};
        for (int cycles = 0; cycles < 1000; ++cycles) {
            TK_begin_net_init(drive.manager, node);
            // The timeout of 0 makes the read return at once, so that the network start gets its
            // next turn when the FIFO is empty.
            if (RtkReadFifo(fifo, &message, sizeof message, 0) == 0)
                return message;
        }
        return message;
    }

    /// What the idle task finds out about the drive.
    nc_idle_msg start_after(uint16_t boot_state, int16_t reached_step)
    {
        // The start first asks for the boot state. The test then answers in place of the idle
        // task: it stores the results and only afterwards marks the request as answered, which
        // lets the start decide on its next message.
        EXPECT_EQ(next_message().code, idle_job::read_boot_state);
        node.boot_state = boot_state;
        node.net_init_step = reached_step;
        node.reinit.idle_request = idle_request::answered;
        return next_message();
    }
};

TEST_F(ReturningDrive, GetsOnlyItsParametersWhenItHasKeptRunning)
{
    node.settings.automatic_startup_off = 1;
    // Boot state 32 means that the start resumes at step 900, behind the reached 800, and keeps
    // the initialisation marks. The switched-off automatic startup does not hold this back.
    const nc_idle_msg start = start_after(32, 800);
    EXPECT_EQ(start.code, idle_job::network_init);
    EXPECT_EQ(start.a.value, reinterpret_cast<uintptr_t>(&node));
    EXPECT_EQ(start.b.value, 900u);
    EXPECT_EQ(drive.axis().global_init_done, 1);
    EXPECT_EQ(drive.axis_object.group_init, 0x7F);
}

TEST_F(ReturningDrive, IsStartedAgainFromItsBootLoader)
{
    // The reached step is 800 as in the test above; boot state 16 alone sends the start back to
    // step 200 and clears the marks of the initialisation.
    const nc_idle_msg start = start_after(16, 800);
    EXPECT_EQ(start.code, idle_job::network_init);
    EXPECT_EQ(start.b.value, 200u);
    EXPECT_EQ(drive.axis().global_init_done, 0);
    EXPECT_EQ(drive.axis_object.group_init, 0);
}

TEST_F(ReturningDrive, WaitsForARequestWhenToldSo)
{
    node.settings.automatic_startup_off = 1;
    // The answer is taken, but no start follows: the node only reports itself ready and waits for
    // the network command.
    EXPECT_EQ(start_after(16, 800).code, idle_job{}) << "no message";
    EXPECT_EQ(node.node_ready, 1);
    ASSERT_EQ(drive.act(ncNETWORK, ncINIT), action_status::accepted);
    EXPECT_EQ(drive.act(ncNETWORK, ncINIT), action_status::refused) << "it is being started";
    EXPECT_EQ(start_after(16, 800).code, idle_job::network_init);
}

TEST(CommandReset, DropsACommandThatIsStillBeingPrepared)
{
    ManagedDrive drive;
    nc_object& axis = drive.axis_object;
    ASSERT_TRUE(sem_alloc(axis.command_lock, drive.manager.command_locks)); // a user task begins an action
    ResetCommandNcMod(drive.manager, drive.node);
    // The lock is still held by the user task, so the reset has to wait; the command can be
    // dropped only once it is queued.
    EXPECT_TRUE(TestCommandNcMod(drive.manager, drive.node));
    axis.command_state = command_state::service;
    axis.command_flags |= command_flag::requested; // and queues it
    EXPECT_FALSE(TestCommandNcMod(drive.manager, drive.node));
    EXPECT_EQ(axis.command_flags, 0);
    EXPECT_EQ(drive.axis().service.answer, service_answer::error) << "the task does not wait for ever";
}

/// What waits for a drive that is started again is told so, and can be asked for anew afterwards.
TEST(CommandReset, ReportsWhatItDrops)
{
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    nc_axis_record& record = *drive.axis_object.axis_record;
    // Silence alone does not end the connection of this drive, so the steps are made by hand:
    // three cycles without answers, then dropping the commands, then one cycle in phase 1 before
    // the node is back in 90. The sections below run on the same drive one after the other, so
    // each needs the previous one to have left nothing busy.
    const auto restart = [&] {
        drive.silent = true;
        drive.cycle(3);
        ResetCommandNcMod(drive.manager, drive.node);
        forget_commands(drive.manager, drive.node);
        set_net_phase(drive.node, 1);
        drive.silent = false;
        drive.cycle();
        set_net_phase(drive.node, 90);
    };

    ParDataObjRequest sequence{.index = 3};
    axis.service.data_address = &sequence;
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish()); // accepted, but not yet reported by the drive
    restart();
    EXPECT_EQ(sequence.error, 1);
    EXPECT_EQ(record.sequence_busy, 0);

    axis.setup_phasing.mode = 1;
    ASSERT_EQ(drive.act(ncSETUP + setup_kind::phasing, ncSTART), action_status::accepted);
    restart();
    EXPECT_EQ(axis.setup_phasing.error, 1);
    EXPECT_EQ(axis.setup.active, 0);

    ASSERT_EQ(drive.act(ncGLOBAL, ncLOAD), action_status::accepted);
    restart();
    EXPECT_EQ(axis.par_module.error, 1);

    // The virtual axis occupies the channel first, so the save requested after the cycle has not
    // begun when the restart drops it.
    ASSERT_EQ(drive.act(ncLIMITS, ncINIT, &drive.virtual_axis_object), action_status::accepted);
    drive.cycle(); // the save waits behind it
    ASSERT_EQ(drive.act(ncSETUP + setup_kind::phasing, ncSAVE), action_status::accepted);
    restart();
    EXPECT_EQ(axis.setup.error, 1);
    EXPECT_EQ(axis.setup.kind, 0);

    axis.basis_move.speed_override = 5000;
    restart();
    // Removes what was recorded up to here, so the override found below was sent after the
    // restart.
    drive.requests.clear();
    drive.cycle(30);
    EXPECT_EQ(drive.par_ids(), std::vector<uint16_t>{parid::override}) << "the drive has never got it";

    drive.module_object.hprio_lock = 1; // a long transfer: the set-up results wait for its end
    ASSERT_EQ(drive.act(ncSETUP, ncSAVE), action_status::accepted);
    restart();
    EXPECT_EQ(axis.setup.error, 1);
    EXPECT_EQ(record.setup_save_running, 0);

    // The status bit stays set throughout, and after the restart homed is derived from it again
    // although the homing command was dropped.
    drive.status_word |= drive_status::HOMED;
    ASSERT_EQ(drive.act(ncHOMING, ncSTART), action_status::accepted);
    restart();
    drive.cycle(3);
    EXPECT_EQ(axis.homing.homed, 1) << "the drive still has its old home position";
}

/// The drive works on one sequence at a time, and says only that it has ended the last one.
TEST(ParameterSequence, ThatIsReplacedHasFailed)
{
    ManagedDrive drive;
    ParDataObjRequest first{.index = 1}, second{.index = 2};
    drive.axis().service.data_address = &first;
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    drive.cycle(5);
    drive.axis().service.data_address = &second;
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    // The error is set as soon as the second sequence is accepted, because the single done bit
    // could not tell later which of the two it means.
    EXPECT_EQ(first.error, 1);
    ASSERT_TRUE(drive.finish());
    drive.status_word |= drive_status::SEQUENCE_DONE;
    drive.cycle(5);
    EXPECT_EQ(first.init_done, 0);
    EXPECT_EQ(second.init_done, 1);
    EXPECT_EQ(second.error, 0);
}

TEST(CommandReset, LeavesNothingBehind)
{
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    par_entry_shadow entry{.par_id = 115};
    McObjParArray list{.length = sizeof entry,
                       .entries = &entry,
                       .flagWord = par_list_flag::movement,
                       .mode = par_list_mode::library};
    axis.service.data_address = &list;
    drive.silent = true;
    ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
    ASSERT_EQ(drive.act(ncABS_MOVE, ncSTART, &drive.virtual_axis_object), action_status::accepted);
    drive.cycle(3); // the start waits for its answer

    // Enters the reinitialisation directly at the step that ends commands; three calls are enough
    // to bring it back to rest.
    drive.node.reinit.step = reinit_step::end_commands;
    for (int i = 0; i < 3; ++i)
        TcNetInitFunction(drive.manager, drive.node);
    EXPECT_EQ(drive.node.reinit.step, reinit_step::at_rest);
    EXPECT_EQ(list.error, 1) << "the caller does not wait for ever";

    set_net_phase(drive.node, 90);
    drive.silent = false;
    drive.cycle(2);
    EXPECT_EQ(axis.movement.subject, movement::none);
    // Both actions are accepted and finish only if neither the list nor the waiting start still
    // occupies the axis or its channel.
    EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
    EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    EXPECT_TRUE(drive.finish());
}

} // namespace
} // namespace nc_manager
