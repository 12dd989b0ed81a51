// A user task gives an NC action, and the NC cycle comes in at any of its steps.

#include "core/channels/net_phase.h"
#include "core/state/error_entry.h"
#include "core/state/idle_task.h"
#include "core/state/startup_steps.h"
#include "entrances/cyclic/node_reinitialisation.h"
#include "nc_manager/managed_drive.h"
#include "network/drive_startup/drive_startup.h"
#include "network/interfaces/task_class_functions.h"
#include "parameter_ids.h"
#include "steps.h"

#include <gtest/gtest.h>

#include <cstring>

namespace nc_manager
{
namespace
{

// Holds a manager with one drive that plays its part in movements: the status word follows the
// requests it gets, so the manager sees a movement begin and end as it would on a real drive.
struct Interrupted : testing::Test
{
    ManagedDrive drive;
    /// The manager is part of this program.
    sweep::Steps steps{"Test", {reinterpret_cast<void*>(&ncaction_hw)}};

    Interrupted()
    {
        drive.on_request = [this](const Request& request) {
            if (request.par_id == parid::start_absolute_move)
                drive.status_word |= drive_status::MOVING;
            if (request.par_id == parid::stop_movement)
                drive.status_word &= ~drive_status::MOVING;
        };
        drive.cycle(5);
    }

    // Lets the pending work finish and then looks for anything left over: a lock, a flag, a
    // half-started movement or an unacknowledged error. The fields are joined by OR, so a single
    // one that is not 0 fails the line. A failed ASSERT leaves only this function, and the trial
    // that called it goes on.
    void expect_rest()
    {
        ASSERT_TRUE(drive.finish());
        drive.cycle(3);
        for (const nc_object& object : objects(drive.node)) {
            ASSERT_EQ(object.command_lock | object.command_flags, 0);
            ASSERT_EQ(object.hprio_lock | object.hprio_flags, 0);
        }
        const nc_status_block& status = drive.node.status[0];
        ASSERT_EQ(status.active | status.started | status.start_pending | status.stop_requested, 0);
        ASSERT_EQ(drive.axis().message.errors, 0) << drive.axis().message.shown.number;
    }
};

TEST_F(Interrupted, AMoveByTheNcCycle)
{
    steps.interrupt(
        [&] {
            // The move of the last trial has never been stopped, so the drive is brought to rest
            // by hand, and a few cycles let the manager see it. The requests are cleared last, so
            // that the list holds only those of this trial.
            drive.status_word &= ~drive_status::MOVING;
            drive.cycle(3);
            drive.requests.clear();
        },
        [&] { EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted); }, [&] { drive.cycle(); },
        [&] {
            expect_rest();
            // Compared as a whole list: an empty one would mean a lost start, and two entries that
            // the action and the cycle have both sent it.
            ASSERT_EQ(drive.par_ids(), std::vector<uint16_t>{parid::start_absolute_move});
            ASSERT_EQ(drive.axis().movement.subject, ncBASIS_MOVE);
        });
}

TEST_F(Interrupted, AStopByTheNcCycle)
{
    steps.interrupt(
        [&] {
            // The stop needs a movement to end. Two cycles pass with it before the request for the
            // start is dropped from the list.
            EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
            drive.cycle(2);
            drive.requests.clear();
        },
        [&] { EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted); }, [&] { drive.cycle(2); },
        [&] {
            expect_rest();
            // Only the last request counts, because what the drive does follows from the one it
            // got last.
            ASSERT_EQ(drive.requests.back().par_id, parid::stop_movement);
            ASSERT_EQ(drive.axis().movement.subject, movement::none);
        });
}

TEST_F(Interrupted, AMoveByAStop)
{
    steps.interrupt(
        [&] {
            drive.status_word &= ~drive_status::MOVING;
            drive.cycle(3);
        },
        [&] { drive.act(ncABS_MOVE, ncSTART); },
        [&] {
            drive.act(ncMOVE, ncSTOP);
            drive.cycle();
        },
        [&] {
            expect_rest();
            // Whichever came last decides; the manager shows what the drive does.
            const bool moves = drive.status_word & drive_status::MOVING;
            ASSERT_EQ(drive.axis().movement.subject != movement::none, moves);
            // Ends a movement that may have survived, and shows that the manager still takes a
            // stop after the contest.
            drive.act(ncMOVE, ncSTOP);
            expect_rest();
        });
}

TEST_F(Interrupted, AParameterListByTheNcCycle)
{
    float speed[2] = {};
    par_entry_shadow entry[2] = {{.par_id = parid::max_speed_positive, .shadow = &speed[0], .width = 4},
                                 {.par_id = parid::max_speed_negative, .shadow = &speed[1], .width = 4}};
    // The length is in bytes and covers both entries, while the count of processed ones at the end
    // is in entries, so 2 is the full list.
    McObjParArray header{.length = sizeof entry, .entries = entry, .mode = par_list_mode::library_shadow};
    drive.axis().service.data_address = &header;
    // The same header serves all trials. Without this reset, done would still be set from the
    // trial before, and the check could not fail.
    steps.interrupt([&] { header.done = 0; },
                    [&] { EXPECT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted); },
                    [&] { drive.cycle(); },
                    [&] {
                        expect_rest();
                        ASSERT_EQ(header.done, 1);
                        ASSERT_EQ(header.processed, 2u);
                    });
}

// The roles are turned round: the NC cycle is interrupted while it ends a list, and the program
// that waits for the end comes in between. As soon as it sees the error it puts a new list into
// the same header, and the cycle must not write there any more.
TEST_F(Interrupted, TheEndOfAFailedListByTheNextList)
{
    par_entry_value entries[] = {{.par_id = parid::max_speed_positive},
                                 {.par_id = parid::max_speed_negative}};
    McObjParArray header{};
    drive.axis().service.data_address = &header;
    // The first entry is taken and the second refused, so the list fails with exactly one entry
    // processed.
    drive.refusals[parid::max_speed_negative] = {0, 40, 0};
    steps.interrupt(
        [&] {
            // Filled anew for each trial, because the waiting program may have replaced the whole
            // header in the one before.
            header = {.length = sizeof entries, .entries = entries, .mode = par_list_mode::value};
            ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
        },
        [&] { drive.cycle(4); },
        [&] {
            if (header.error)
                header = {.length = 1}; // the next one
        },
        [&] {
            ASSERT_TRUE(header.error || header.length == 1);
            // The refusal has left an error on the axis, which would otherwise fail the check for
            // rest.
            drive.act(ncMESSAGE, ncACKNOWLEDGE);
            expect_rest();
            // The length tells whose header it is. In the program's own one the count has to be
            // still 0, as any other value has been written by the cycle after it had shown the
            // error. In the old one it is 1, for the entry before the refused one.
            ASSERT_EQ(header.processed, header.length == 1 ? 0u : 1u);
        });
}

TEST_F(Interrupted, TheEndOfAMovementListByTheNextList)
{
    // Whoever waits for a list fills its header again as soon as it shows the end.
    par_entry_value entry{.par_id = parid::start_absolute_move};
    McObjParArray header{};
    drive.axis().service.data_address = &header;
    // A movement list can end in two ways, and the cycle has different work to do after each:
    // nothing more is sent after a start, but a missing answer is followed by a stop.
    for (const bool answered : {true, false}) {
        SCOPED_TRACE(answered ? "started" : "not answered in time");
        steps.interrupt(
            [&] {
                drive.status_word &= ~drive_status::MOVING;
                drive.cycle(3);
                drive.requests.clear();
                header = {.length = sizeof entry,
                          .entries = &entry,
                          .flagWord = par_list_flag::movement,
                          .mode = par_list_mode::value};
                ASSERT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted);
                drive.silent = !answered;
                // Brings the list right up to its end, so that this end falls into the interrupted
                // cycle. An answered request needs one cycle; for a silent drive the whole timeout
                // has to pass first. The next line makes sure that the end has not come too early.
                drive.cycle(answered ? 1 : drive.node.cyclic_timeout_cycles + 1);
                ASSERT_EQ(header.done | header.error, 0);
            },
            [&] { drive.cycle(); },
            [&] {
                // Any sign of the end is enough for the program to take its header back. Clearing
                // the flag takes away the mark that this was a movement list, so a cycle that
                // looked for it only now would miss it.
                if (header.done || header.error || header.processed)
                    header.flagWord = 0;
            },
            [&] {
                // The drive has to answer again, or the work that is left could not finish.
                drive.silent = false;
                drive.act(ncMESSAGE, ncACKNOWLEDGE);
                expect_rest();
                ASSERT_EQ(header.done, answered);
                ASSERT_EQ(header.error, !answered);
                // In the case without an answer the stop has to go out even though the flag has
                // been cleared in the meantime.
                ASSERT_EQ(drive.requests.back().par_id,
                          answered ? parid::start_absolute_move : parid::stop_with_deceleration);
            });
    }
}

// The interrupting side only reads. At each step it has to find a complete record or the number 0,
// but never one put together from both errors.
TEST_F(Interrupted, TheAcknowledgementOfAnErrorByADisplay)
{
    constexpr nc_err_rec errors[] = {{1, 1001, 0x1111}, {2, 1002, 0x2222}};
    const nc_err_rec& shown = drive.axis().message.shown;
    const auto is_shown = [&](const nc_err_rec& error) {
        // Compares the whole record, since a mixture could have the right number and still carry
        // the rest of the other error.
        return std::memcmp(&shown, &error, sizeof error) == 0;
    };
    steps.interrupt(
        [&] {
            // Removes what earlier trials have left, so that the first of the two new errors is
            // the one shown when the acknowledgement starts.
            while (drive.axis().message.errors != 0)
                ASSERT_EQ(drive.act(ncMESSAGE, ncACKNOWLEDGE), action_status::accepted);
            for (const nc_err_rec& error : errors)
                write_err_rec(drive.axis_object, error);
        },
        [&] { EXPECT_EQ(drive.act(ncMESSAGE, ncACKNOWLEDGE), action_status::accepted); },
        [&] { EXPECT_TRUE(shown.number == 0 || is_shown(errors[0]) || is_shown(errors[1])); },
        [&] { EXPECT_TRUE(is_shown(errors[1])); });
}

TEST_F(Interrupted, TheChangeOfALibraryFunctionByItsCall)
{
    // Static, because the functions below capture nothing and can reach only variables of static
    // storage.
    static bool matches;
    static char arguments[2];
    // Each function checks that it gets its own argument. Called with that of the other one, it
    // sets matches to false, which is how a half-changed pair shows.
    const library_function functions[] = {
        {[](uint8_t, void* argument) { matches = argument == &arguments[0]; }, &arguments[0]},
        {[](uint8_t, void* argument) { matches = argument == &arguments[1]; }, &arguments[1]}};
    mc_cyc_us_task* const tasks = drive.manager.class_task;
    // The change is made through the second task class but called and checked through the first,
    // so it has to show there too.
    steps.interrupt([&] { set_library_function(drive.manager, tasks[0], functions[0]); },
                    [&] { set_library_function(drive.manager, tasks[1], functions[1]); },
                    [&] {
                        // Function and argument are read in two steps, which is fine here because
                        // the interrupted change does not go on in between.
                        tasks[0].installed->call(1, tasks[0].installed->argument);
                        EXPECT_TRUE(matches);
                    },
                    [&] { EXPECT_EQ(tasks[0].installed->argument, &arguments[1]); });
}

TEST_F(Interrupted, ARestartOfTheNetworkByTheNcCycle)
{
    // The cycle decides by the marks of the nodes which drives start again: they come before the request.
    steps.interrupt(
        [&] {
            // The marks start with the opposite of what the request has to set, 0 against 1 and 1
            // against 0, so a mark that has not been written yet is noticed.
            drive.manager.state = startup_state::running;
            drive.node.startup_lock = 0;
            drive.node.was_operational = 0;
            drive.node.network_initialised = 1;
        },
        [&] {
            EXPECT_EQ(drive.act(ncNETWORK, ncINIT, drive.manager.manager_object), action_status::accepted);
        },
        [&] {
            // Before the request can be seen, the marks may be in any state, as the cycle does not
            // act on them yet. The checks are made during the interruption, so nothing is left to
            // judge afterwards.
            if (drive.manager.state != startup_state::restart_requested)
                return;
            EXPECT_EQ(drive.node.was_operational, 1);
            EXPECT_EQ(drive.node.network_initialised, 0);
            EXPECT_EQ(drive.manager.restart_kind, startup_state::restart);
        },
        [] {});
}

TEST_F(Interrupted, AStartOfOneDriveByTheNcCycle)
{
    // The drive has been lost, so the cycle already looks for the request. It decides by the kind what the start does.
    node_reinit& start = drive.node.reinit;
    steps.interrupt(
        [&] {
            drive.manager.state = startup_state::running;
            drive.node.startup_lock = 0;
            start.request = 0;
            // A kind that differs from the one requested below, so that a request that becomes
            // visible before its kind is found out.
            start.action = ncINIT;
        },
        [&] { EXPECT_EQ(drive.act(ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted); },
        [&] { EXPECT_TRUE(start.request == 0 || start.action == ncINIT_WITHOUT_DOWNLOAD); }, [] {});
}

TEST_F(Interrupted, TheEndOfAStartByTheNextStart)
{
    // The idle task ends a start while a program asks for another one in every cycle. The one that is accepted has to stay.
    const struct
    {
        const char* name;
        uint8_t startup_lock;
        // What brings the drive into the start, and the step of the idle task that ends it and is
        // interrupted.
        std::function<void(drive_node&)> begin, end;
    } cases[] = {
        {"of one drive", 1, [](drive_node& node) { node.net_phase = net_phase::hardware_information; },
         [](drive_node& node) { set_net_phase(node, net_phase::ready); }},
        {"of all drives, this one has been ready before the others", 0, [](drive_node&) {},
         [this](drive_node&) { BasisInitEpilogue(drive.manager, startup_state::restart); }},
        {"of all drives, this one has kept running", 1, [](drive_node& node) { node.kept_running = 1; },
         [this](drive_node&) { BasisInitEpilogue(drive.manager, startup_state::restart); }},
    };
    drive_node& node = drive.node;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        bool accepted = false;
        steps.interrupt(
            [&] {
                node.startup_lock = c.startup_lock;
                // Forgets the request accepted in the last trial, which would otherwise pass for
                // one of this trial.
                node.reinit = {};
                c.begin(node);
            },
            [&] { c.end(node); }, [&] { accepted = drive.act(ncNETWORK, ncINIT) == action_status::accepted; },
            [&] {
                // A refusal is a right result as well, as long as the old start still holds the
                // drive. Only an accepted request makes a promise.
                if (!accepted)
                    return;
                // These are the marks of a fresh request. If the end of the old start wrote any of
                // them after the request had been accepted, the new start would be lost or begin
                // in a wrong state.
                EXPECT_EQ(node.reinit.request, reinit_request::made);
                EXPECT_EQ(node.startup_lock, 1);
                EXPECT_EQ(node.in_operation, 0);
                EXPECT_EQ(node.net_phase, net_phase::requested);
                EXPECT_EQ(node.network_initialised, 0);
            });
    }
}

TEST_F(Interrupted, TheStartOfALostDriveByTheRequestForOne)
{
    // The drive has come back by itself, and the NC cycle has its start posted: there is one start, whoever has been faster.
    drive_node& node = drive.node;
    bool accepted = false;
    steps.interrupt(
        [&] {
            node.startup_lock = 0;
            // The next step of the drive's start is to post it, so the interrupted call is the one
            // that puts the message into the FIFO.
            node.reinit = {.step = reinit_step::post_start};
        },
        [&] { TcNetInitFunction(drive.manager, node); },
        [&] { accepted = drive.act(ncNETWORK, ncINIT) == action_status::accepted; },
        [&] {
            nc_idle_msg start;
            // Reading also takes the message out, so it is not found again in the next trial.
            const bool posted = RtkReadFifo(drive.manager.message_fifo, &start, sizeof start, 0) == 0;
            // Exactly one of the two has to be true: both would start the drive twice, and neither
            // would leave it without a start.
            EXPECT_NE(posted, accepted);
        });
}

} // namespace
} // namespace nc_manager
