/*
 * Follows axis commands from their acceptance to the last request and checks what reaches the
 * drive, in which order, and what the axis structure shows meanwhile. ManagedDrive plays the
 * drive: it records the requests it takes, answers from preset values or refusals, can fall
 * silent, and lets a hook react to each recorded request. The tests set status_word to tell what
 * the drive is doing, and the axis picks this up in the following cycles. Acceptance, the end of
 * the command and the end of the movement are separate moments, so many tests check between them.
 */
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

struct AxisCommands : testing::Test
{
    // Declared before the references, which are bound to structures reached through it.
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    DRX40AXIS_typ& virtual_axis = drive.virtual_axis();

    void expect_no_error()
    {
        EXPECT_EQ(axis.message.errors + axis.message.warnings, 0) << axis.message.shown.number;
    }
};

using ParIds = std::vector<uint16_t>;

TEST_F(AxisCommands, GlobalInitSendsAllGroupsInTheirOrder)
{
    ASSERT_EQ(drive.act(ncGLOBAL, ncINIT), action_status::accepted);
    int cycles = 0;
    // The limit keeps a command that never ends from hanging the test; the comparisons below would
    // then fail.
    while (!axis.global_init_done && cycles < 500) {
        drive.cycle();
        ++cycles;
    }
    ParIds expected = {119,  120, 121,  122,  123,  124, 125, 150, 126, 127, 99,  98, 635, 1150,
                       1163, 100, 101,  102,  103,  104, 105, 253, 255, 283, 746, 87, 89,  24,
                       301,  747, 1030, 1031, 1032, 178, 672, 673, 674, 186, 184, 583};
    // The same three parameters are sent in four rounds and must not be merged. With 40 requests
    // before them and 15 after, the list has 40 + 12 + 15 = 67 entries, the number used in the
    // cycle limit below.
    for (int i = 0; i < 4; ++i)
        expected.insert(expected.end(), {173, 174, 175});
    expected.insert(expected.end(),
                    {1193, 1618, 197, 153, 154, 155, 158, 1188, 1182, 161, 162, 163, 164, 165, 166});
    EXPECT_EQ(drive.par_ids(), expected);
    // The seven lowest bits are set, so every group that the real axis marks here is done. The
    // virtual axis ends with 0x51, which is only bits 0, 4 and 6.
    EXPECT_EQ(drive.axis_object.group_init, 0x7F);
    EXPECT_LE(cycles, 67 + 2) << "each request costs one cycle";
    expect_no_error();
}

TEST_F(AxisCommands, GlobalInitOfAVirtualAxisNeedsLess)
{
    ASSERT_EQ(drive.act(ncGLOBAL, ncINIT, &drive.virtual_axis_object), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    // 15 requests instead of 67: one, then a pair sent four times, then six more.
    EXPECT_EQ(drive.par_ids(),
              (ParIds{415, 624, 625, 624, 625, 624, 625, 624, 625, 404, 405, 406, 407, 408, 409}));
    EXPECT_EQ(virtual_axis.global_init_done, 1);
    EXPECT_EQ(drive.virtual_axis_object.group_init, 0x51);
}

TEST_F(AxisCommands, ARefusedLimitEndsTheGroupOnlyForTheMotionLibrary)
{
    // The refusal stays in force for both passes, so each adds one error and the count after the
    // loop is 2.
    drive.refusals[parid::max_speed_negative] = {0, 52, 0};
    for (const bool library : {false, true}) {
        drive.requests.clear();
        drive.node.library_present = library;
        ASSERT_EQ(drive.act(ncLIMITS, ncINIT), action_status::accepted);
        ASSERT_TRUE(drive.finish());
        // The refused parameter is the second of the group. With the library nothing follows it;
        // without, the remaining 13 are still sent. The group counts as not initialised either
        // way, but only the library is told through command_error.
        EXPECT_EQ(drive.requests.size(), library ? 2u : 15u);
        EXPECT_EQ(axis.limits.init_done, 0);
        EXPECT_EQ(drive.axis_object.axis_record->command_error, library);
    }
    EXPECT_EQ(axis.message.errors, 2);
    EXPECT_EQ(axis.message.shown.par_id, parid::max_speed_negative);
}

TEST_F(AxisCommands, ControllerParametersThatTheDriveDoesNotTakeOverAreAnError)
{
    drive.node.library_present = 1;
    for (const bool refused : {true, false}) {
        // Here no single request is refused. The drive answers all of them and reports only in its
        // general status that it did not take the parameters over, so the command has to read that
        // status before it may set init_done.
        drive.set_value<uint32_t>(parid::general_status, refused ? general_status::PARAMETERS_REFUSED : 0);
        ASSERT_EQ(drive.act(ncCONTROLLER, ncINIT), action_status::accepted);
        ASSERT_TRUE(drive.finish());
        EXPECT_EQ(axis.controller.init_done, !refused);
        // The refused pass runs first, so the second one also shows that an earlier command_error
        // does not remain.
        EXPECT_EQ(drive.axis_object.axis_record->command_error, refused);
    }
}

TEST_F(AxisCommands, AStopPassesCommandsThatWaitForTheIdleTask)
{
    const struct
    {
        const char* name;
        uint16_t subject, action;
        // A reference into the axis structure, so each check reads the present value and not the
        // one from when the table was built.
        const uint8_t& result;
    } cases[] = {
        {"save", ncGLOBAL, ncSAVE, axis.par_module.done},
        {"load", ncGLOBAL, ncLOAD, axis.par_module.done},
        {"a set-up from a table does not start afterwards", ncSETUP, ncSTART, axis.setup.error},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        drive.requests.clear();
        ASSERT_EQ(drive.act(c.subject, c.action), action_status::accepted);
        // The command now waits for the idle task and sends nothing by itself. The stop given next
        // must not have to wait for it.
        drive.cycle(3);
        ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
        drive.cycle(2);
        EXPECT_EQ(drive.par_ids(), ParIds{parid::stop_movement});
        // The stop is finished and has released its lock, while the command before it is still
        // open, as its result of 0 shows.
        EXPECT_EQ(drive.axis_object.hprio_lock, 0);
        EXPECT_EQ(c.result, 0);

        // The test takes the part of the idle task and reports its work as done, so that the
        // waiting command can go on.
        drive.axis_object.command_step = idle_step::done;
        ASSERT_TRUE(drive.finish());
        // Save and load end normally in spite of the stop. The set-up ends with its error flag
        // instead, and no start request follows the stop.
        EXPECT_EQ(c.result, 1);
        EXPECT_EQ(drive.par_ids(), ParIds{parid::stop_movement});
    }
}

TEST_F(AxisCommands, HomingIsDoneWhenItsResultsHaveBeenRead)
{
    // Expected in the request with the low byte first: 10000 is 0x2710 and gives 0x10, 0x27, 0, 0.
    // The mode 3 follows, and then the flags as bits: flags 0 and 2 give 1 + 4 = 5.
    axis.homing.position = 10000;
    axis.homing.mode = 3;
    axis.homing.mode_flag[0] = 1;
    axis.homing.mode_flag[2] = 1;
    // Left over from an earlier homing; the accepted start has to clear it at once, before any
    // cycle runs.
    axis.homing.homed = 1;
    // The values the drive will return when the results are read after the movement.
    drive.set_value(parid::reference_pulse_distance, 0.25f);
    drive.set_value(parid::homing_offset, 4711);
    ASSERT_EQ(drive.act(ncHOMING, ncSTART), action_status::accepted);
    EXPECT_EQ(axis.homing.homed, 0);
    EXPECT_EQ(axis.movement.subject, ncHOMING);

    ASSERT_TRUE(drive.finish());
    ASSERT_EQ(drive.requests.size(), 1u);
    EXPECT_EQ(drive.requests[0].par_id, parid::start_homing);
    EXPECT_EQ(drive.requests[0].data, (std::vector<uint8_t>{0x10, 0x27, 0, 0, 3, 5, 0, 0}));
    drive.status_word |= drive_status::MOVING;
    drive.cycle(5);
    EXPECT_EQ(axis.homing.homed, 0);

    // The drive reports the end of the movement and the reference together, but homed stays 0
    // until both results have been read. Otherwise a program that waits for homed could use an old
    // offset.
    drive.status_word &= ~drive_status::MOVING;
    drive.status_word |= drive_status::HOMED;
    drive.cycle(2);
    EXPECT_EQ(axis.homing.homed, 0) << "the results are still missing";
    drive.cycle(5);
    EXPECT_EQ(axis.homing.homed, 1);
    EXPECT_EQ(axis.homing.ref_pulse_distance, 0.25f);
    EXPECT_EQ(axis.homing.offset, 4711);
    EXPECT_EQ(drive.par_ids(),
              (ParIds{parid::start_homing, parid::reference_pulse_distance, parid::homing_offset}));
}

TEST_F(AxisCommands, AStopOvertakesTheMoveThatHasNotBegun)
{
    axis.stop.config_index = 2;
    ASSERT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
    // No cycle lies between the two commands, so the start has not been sent yet. It is dropped,
    // and the stop is the only request the drive gets.
    ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    EXPECT_EQ(axis.movement.subject, ncMOVE_STOP);
    EXPECT_EQ(axis.movement.detail, ncSTOP);
    drive.status_word |= drive_status::MOVING;
    ASSERT_TRUE(drive.finish());
    ASSERT_EQ(drive.requests.size(), 1u);
    EXPECT_EQ(drive.requests[0].par_id, parid::stop_movement);
    EXPECT_EQ(drive.requests[0].data[0], 2);
    expect_no_error();

    // The stop remains the current movement until the drive no longer moves. After that the axis
    // is free for a new start.
    drive.status_word &= ~drive_status::MOVING;
    drive.cycle(2);
    EXPECT_EQ(axis.movement.subject, movement::none);
    EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
}

TEST_F(AxisCommands, AStopOvertakesTheMoveWhoseParametersAreOut)
{
    // The hook gives the stop in the middle of a cycle, while the parameters of the move are going
    // out. All six still reach the drive, but the stop takes the place of the start.
    drive.on_request = [this](const Request& request) {
        if (request.par_id == parid::move_deceleration_negative) {
            EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
        }
    };
    ASSERT_EQ(drive.act(ncABS_MOVE, ncINIT_AND_START), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{161, 162, 163, 164, 165, 166, parid::stop_movement}));
    EXPECT_EQ(axis.movement.subject, ncMOVE_STOP);
    expect_no_error();
}

TEST_F(AxisCommands, ARefusedSequenceIsReportedToItsOwner)
{
    // Belongs to the caller and is handed over by its address, so it has to exist until the
    // command has ended. The result is written here.
    ParDataObjRequest sequence{.index = 3};
    axis.service.data_address = &sequence;
    drive.refusals[parid::sequence_init] = {0, 7402, 0};
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(sequence.error, 1);
    EXPECT_EQ(sequence.init_done, 0);

    // The same structure is used again, so the successful run also has to clear the error left by
    // the first.
    drive.refusals.clear();
    ASSERT_EQ(drive.act(ncPAR_SEQUENCE, ncINIT), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    drive.status_word |= drive_status::SEQUENCE_DONE;
    drive.cycle(3);
    EXPECT_EQ(sequence.init_done, 1);
    EXPECT_EQ(sequence.error, 0);
}

TEST_F(AxisCommands, TheMovementFollowsTheDriveOnceItHasTakenTheCommand)
{
    // The drive begins to move as soon as it gets the start, so the axis can follow the MOVING bit
    // from then on.
    drive.on_request = [this](const Request& request) {
        if (request.par_id == parid::start_absolute_move)
            drive.status_word |= drive_status::MOVING;
    };
    axis.basis_move.target = 5000;
    ASSERT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
    // The first start is still pending, as no cycle has run since; a second one is refused and not
    // queued.
    EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::busy);
    ASSERT_TRUE(drive.finish());
    drive.cycle(3);
    // The command was given with ncABS_MOVE as its subject. The movement shows ncBASIS_MOVE there
    // and keeps the kind of move in the detail.
    EXPECT_EQ(axis.movement.subject, ncBASIS_MOVE);
    EXPECT_EQ(axis.movement.detail, ncABS_MOVE);
    EXPECT_EQ(drive.requests[0].value<int32_t>(), 5000);

    // The virtual axis of the channel is not moving.
    EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART, &drive.virtual_axis_object), action_status::accepted);
    // Both bits change together, as at the end of a positioning; the movement ends and
    // target_reached is shown.
    drive.status_word = (drive.status_word & ~drive_status::MOVING) | drive_status::TARGET_REACHED;
    drive.cycle(2);
    EXPECT_EQ(axis.movement.subject, movement::none);
    EXPECT_EQ(axis.basis_move.target_reached, 1);
}

/// A slow axis stands before the next parameters have got to the drive.
TEST_F(AxisCommands, AStopByTheDriveShowsAlsoWhenItIsOverBeforeTheCommandIs)
{
    drive.status_word |= drive_status::CONTROLLER_ON;
    for (const bool moves_afterwards : {false, true}) {
        // The drive reports an event stop with the first request only and withdraws it with the
        // second, long before the start is sent. The request is already recorded when the hook
        // runs, so a size of 1 means the first.
        drive.on_request = [&](const Request& request) {
            const bool starts = request.par_id == parid::start_absolute_move;
            drive.status_word &= ~(drive_status::EVENT_STOP | drive_status::MOVING);
            if (starts)
                drive.status_word |= moves_afterwards ? drive_status::MOVING : 0;
            else if (drive.requests.size() == 1)
                drive.status_word |= drive_status::EVENT_STOP;
        };
        drive.requests.clear();
        ASSERT_EQ(drive.act(ncABS_MOVE, ncINIT_AND_START), action_status::accepted);
        bool shown = false;
        for (int i = 0; i < 100; ++i) {
            drive.cycle();
            // Collected over all cycles, because the event stop is shown only for a while and the
            // movement is back at none when the loop ends.
            shown |= axis.movement.detail == movement::stopped_by_event;
        }
        // If the axis never moves afterwards, the stop must have been shown. If it does move, the
        // stop is out of date and must not appear in any cycle.
        EXPECT_EQ(shown, !moves_afterwards);
        EXPECT_EQ(axis.movement.subject, moves_afterwards ? ncBASIS_MOVE : movement::none);
    }
}

/// The status word may be a frame older than the answer to the start.
TEST_F(AxisCommands, AStopByTheDriveDoesNotShowWhenTheAxisMovesAgainAFrameLater)
{
    drive.status_word |= drive_status::CONTROLLER_ON;
    bool has_started = false;
    // Unlike the hook of the test before, this one does not raise MOVING with the start but only
    // remembers it. The loop raises the bit before the next cycle, which makes the status one
    // cycle late.
    drive.on_request = [&](const Request& request) {
        drive.status_word &= ~drive_status::EVENT_STOP;
        if (request.par_id == parid::start_absolute_move)
            has_started = true;
        else if (drive.requests.size() == 1)
            drive.status_word |= drive_status::EVENT_STOP;
    };
    ASSERT_EQ(drive.act(ncABS_MOVE, ncINIT_AND_START), action_status::accepted);
    for (int i = 0; i < 100; ++i) {
        if (has_started)
            drive.status_word |= drive_status::MOVING;
        drive.cycle();
        // Checked in every cycle, since a stop shown for a single one would already be wrong.
        EXPECT_NE(axis.movement.detail, movement::stopped_by_event);
    }
}

TEST_F(AxisCommands, ARefusedStartLeavesTheAxisAsItWas)
{
    // The number 1003 must come out again in the message, together with the parameter that was
    // refused.
    drive.refusals[parid::start_relative_move] = {0, 1003, 0};
    ASSERT_EQ(drive.act(ncREL_MOVE, ncSTART), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    drive.cycle(2);
    EXPECT_EQ(axis.movement.subject, movement::none);
    EXPECT_EQ(axis.message.shown.number, 1003);
    EXPECT_EQ(axis.message.shown.par_id, parid::start_relative_move);
    // Accepted again, so the refused start has left neither a lock nor a movement behind.
    EXPECT_EQ(drive.act(ncREL_MOVE, ncSTART), action_status::accepted);
}

/// The drive may yet carry it out, and nobody would look after the movement.
TEST_F(AxisCommands, AStartWithoutAnAnswerGivesWayToAStop)
{
    for (const uint16_t subject : {ncABS_MOVE, ncHOMING}) {
        drive.requests.clear();
        drive.silent = true;
        ASSERT_EQ(drive.act(subject, ncSTART), action_status::accepted);
        // A few cycles more than the timeout, so that the missing answer has been noticed.
        drive.cycle(drive.node.cyclic_timeout_cycles + 5);
        // The drive has reported no event here. The axis shows this state by itself, because it
        // cannot know whether the start has arrived.
        EXPECT_EQ(axis.movement.detail, movement::stopped_by_event);
        drive.silent = false;
        ASSERT_TRUE(drive.finish());
        // Requests sent while the drive is silent are not in the list. The start is missing for
        // that reason and is not repeated either; only the stop is.
        EXPECT_EQ(drive.par_ids(), ParIds{parid::stop_with_deceleration});
        drive.cycle(2);
        EXPECT_EQ(axis.movement.subject, movement::none);
    }
}

/// The first command on a drive also brings it the live sign, which waits for the same lock as a stop.
TEST_F(AxisCommands, AStartWithoutAnAnswerGivesWayToAStopBeforeTheLiveSign)
{
    // Makes the next command count as the first one on this drive.
    drive.node.in_use = 0;
    drive.silent = true;
    ASSERT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
    drive.cycle(drive.node.cyclic_timeout_cycles + 5);
    EXPECT_EQ(axis.movement.detail, movement::stopped_by_event);
    drive.silent = false;
    ASSERT_TRUE(drive.finish());
    // Both were waiting for the same lock, and the stop has to get it first: the axis may already
    // be moving.
    EXPECT_EQ(drive.par_ids(), (ParIds{parid::stop_with_deceleration, parid::live_sign_time}));
    drive.cycle(2);
    EXPECT_EQ(axis.movement.subject, movement::none);
}

TEST_F(AxisCommands, ALiveSignThatTheDriveRefusesKeepsNoStopAway)
{
    drive.node.in_use = 0;
    drive.refusals[parid::live_sign_time] = {0, 40, 0};
    ASSERT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
    drive.cycle(10);
    // The refused live sign must have given back the lock it shares with the stop, or the answer
    // would be busy. Its refusal is the only error counted.
    EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    EXPECT_EQ(axis.message.errors, 1);
}

/// The next request would take its place, and the axis would run on.
TEST_F(AxisCommands, AStopIsSentUntilTheDriveAnswers)
{
    drive.status_word |= drive_status::MOVING;
    drive.silent = true;
    ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
    // 300 timeouts are more than the 256 values of that byte, so the stop stays unanswered for
    // longer than one round of the numbers.
    drive.cycle(300 * drive.node.cyclic_timeout_cycles); // the requests are numbered with one byte
    uint32_t value = 0;
    axis.service.par_id = parid::general_status;
    axis.service.data_address = &value;
    // Accepted while the stop is still unanswered, but it has to wait: the drive gets the stop
    // first and the read after it.
    ASSERT_EQ(drive.act(ncSERVICE, ncREAD), action_status::accepted);
    drive.cycle(5);
    drive.silent = false;
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(drive.par_ids(), (ParIds{parid::stop_movement, parid::general_status}));
    EXPECT_EQ(axis.message.errors, 1) << "it tells once that there was no answer";
}

TEST_F(AxisCommands, StopsAsTheLibraryDescribesThem)
{
    struct Case
    {
        uint8_t mode;
        uint16_t par_id;
    };
    // The first entry names its type because the loop deduces the element type of the list from
    // it.
    for (const Case c : {Case{stop_mode::configuration, parid::stop_movement},
                         {stop_mode::quickstop, parid::quickstop},
                         {stop_mode::deceleration, parid::stop_with_deceleration}}) {
        drive.requests.clear();
        nc_axis_record& record = *drive.axis_object.axis_record;
        record.stop_mode = c.mode;
        record.stop_decel = 250;
        // Marks the description in the record as valid for the next stop. Mode, lock and busy must
        // all be 0 again when the stop has ended.
        record.stop_lock = 1;
        ASSERT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted);
        ASSERT_TRUE(drive.finish());
        ASSERT_EQ(drive.requests.size(), 1u);
        EXPECT_EQ(drive.requests[0].par_id, c.par_id);
        if (c.mode == stop_mode::deceleration) {
            // The deceleration goes out only in this mode; the value of 250 is set in the record
            // for the other two as well.
            EXPECT_EQ(drive.requests[0].value<float>(), 250);
        }
        EXPECT_EQ(record.stop_lock + record.stop_busy + record.stop_mode, 0)
            << "the next stop can be described";
    }
}

TEST_F(AxisCommands, AVirtualAxisSwitchesWithoutItsDrive)
{
    EXPECT_EQ(drive.act(ncCONTROLLER, ncSWITCH_ON, &drive.virtual_axis_object), action_status::accepted);
    // The state changes with the call itself, before any cycle, and the cycles below send nothing
    // to the drive.
    EXPECT_EQ(virtual_axis.controller.on, 1);
    EXPECT_EQ(drive.act(ncCONTROLLER, ncSWITCH_OFF, &drive.virtual_axis_object), action_status::accepted);
    EXPECT_EQ(virtual_axis.controller.on, 0);
    drive.cycle(3);
    EXPECT_TRUE(drive.requests.empty());
}

TEST_F(AxisCommands, ErrorsOfTheDriveAreFetched)
{
    const uint8_t record[] = {0xEC, 0x13, 0x2A, 0, 0, 0}; // 5100, 42
    drive.set_value(parid::drive_error_record, record);
    // The drive withdraws its error bit once the record has been read. One request is therefore
    // enough, even over ten cycles.
    drive.on_request = [this](const Request& request) {
        if (request.par_id == parid::drive_error_record)
            drive.status_word &= ~drive_status::ERROR;
    };
    drive.status_word |= drive_status::ERROR;
    drive.cycle(10);
    EXPECT_EQ(drive.requests.size(), 1u);
    EXPECT_EQ(axis.message.shown.number, 5100);
    EXPECT_EQ(axis.message.shown.info, 42u);
    // Stays set although the drive no longer reports an error; only the acknowledgement below
    // clears it.
    EXPECT_EQ(axis.status.error, 1);
    EXPECT_EQ(drive.act(ncMESSAGE, ncACKNOWLEDGE), action_status::accepted);
    drive.cycle();
    EXPECT_EQ(axis.status.error, 0);
}

TEST_F(AxisCommands, TheOverrideFollowsTheAxisStructure)
{
    axis.basis_move.speed_override = 5000;
    drive.cycle(5);
    ASSERT_EQ(drive.par_ids(), ParIds{parid::override});
    // 5000 is 0x1388, sent with the low byte first as 0x88, 0x13. The next two bytes are 0x2710 or
    // 10000, a value the test has not set.
    EXPECT_EQ(drive.requests[0].data, (std::vector<uint8_t>{0x88, 0x13, 0x10, 0x27, 0, 0, 0, 0}));
    // The value does not change any more, so 50 further cycles add no request.
    drive.cycle(50);
    EXPECT_EQ(drive.requests.size(), 1u);
}

TEST_F(AxisCommands, StatusBitsAreShownOnlyWhenTheyChange)
{
    // The first cycle takes over the status as it is, so that later cycles have something to
    // compare with.
    drive.cycle();
    axis.controller.ready = 0; // by the user program
    drive.cycle();
    EXPECT_EQ(axis.controller.ready, 0);
    // A change of this one bit is enough to bring back ready as well, which the program had
    // cleared.
    drive.status_word |= drive_status::CONTROLLER_ON;
    drive.cycle();
    EXPECT_EQ(axis.controller.ready, 1);
    EXPECT_EQ(axis.controller.on, 1);
}

TEST_F(AxisCommands, TheStateFollowsTheMovementWithoutTheMotionLibrary)
{
    struct Case
    {
        axis_movement movement;
        uint8_t state;
    };
    // The detail decides about the state of a basis move: 0x3000 added to ncREL_MOVE does not
    // change it, while an unknown detail such as 1 gives other_motion.
    const Case cases[] = {
        {{movement::none, 0}, plcopen_state::standstill},
        {{ncHOMING, 0}, plcopen_state::homing},
        {{ncBASIS_MOVE, ncABS_MOVE}, plcopen_state::discrete_motion},
        {{ncBASIS_MOVE, ncREL_MOVE + 0x3000}, plcopen_state::discrete_motion},
        {{ncBASIS_MOVE, ncPOS_MOVE}, plcopen_state::continuous_motion},
        {{ncBASIS_MOVE, 1}, plcopen_state::other_motion},
        {{ncMOVE_STOP, ncSTOP}, plcopen_state::stopping},
        {{ncMOVE_STOP, movement::stopped_by_event}, plcopen_state::error_stop},
    };
    drive.status_word |= drive_status::CONTROLLER_ON;
    drive.node.status[0].active = object_bit::axis; // keeps the movement as it is
    for (const Case& c : cases) {
        axis.movement = c.movement;
        // Without this flag the state is not written, and the marker 77 remains. With the flag,
        // the next cycle replaces it.
        axis.test_link.exclusive_state = 0;
        axis.plcopen_state = 77;
        drive.cycle();
        EXPECT_EQ(axis.plcopen_state, 77);
        axis.test_link.exclusive_state = 1;
        drive.cycle();
        EXPECT_EQ(axis.plcopen_state, c.state) << c.movement.subject << "/" << c.movement.detail;
    }

    // The state is taken from the high byte; the 5 in the low byte must not show. The record keeps
    // only the address of this variable, so it has to exist while the cycles run.
    uint16_t library_state = plcopen_state::synchronized_motion << 8 | 5;
    drive.node.library_present = 1;
    drive.axis_object.axis_record->state_word = &library_state;
    // The flag is off and the movement still stands at the last case, an error stop, so the new
    // state can only come from the library.
    axis.test_link.exclusive_state = 0;
    drive.cycle();
    EXPECT_EQ(axis.plcopen_state, plcopen_state::synchronized_motion);
}

} // namespace
} // namespace nc_manager
