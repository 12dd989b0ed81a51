// A user task gives an NC action, and the NC cycle comes in at any of its steps.

#include "nc_manager/managed_drive.h"
#include "parameter_ids.h"
#include "steps.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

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
            drive.status_word &= ~drive_status::MOVING;
            drive.cycle(3);
            drive.requests.clear();
        },
        [&] { EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted); }, [&] { drive.cycle(); },
        [&] {
            expect_rest();
            ASSERT_EQ(drive.par_ids(), std::vector<uint16_t>{parid::start_absolute_move});
            ASSERT_EQ(drive.axis().movement.subject, ncBASIS_MOVE);
        });
}

TEST_F(Interrupted, AStopByTheNcCycle)
{
    steps.interrupt(
        [&] {
            EXPECT_EQ(drive.act(ncABS_MOVE, ncSTART), action_status::accepted);
            drive.cycle(2);
            drive.requests.clear();
        },
        [&] { EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::accepted); }, [&] { drive.cycle(2); },
        [&] {
            expect_rest();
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
            drive.act(ncMOVE, ncSTOP);
            expect_rest();
        });
}

TEST_F(Interrupted, AParameterListByTheNcCycle)
{
    float speed[2] = {};
    par_entry_shadow entry[2] = {{.par_id = parid::max_speed_positive, .shadow = &speed[0], .width = 4},
                                 {.par_id = parid::max_speed_negative, .shadow = &speed[1], .width = 4}};
    McObjParArray header{.length = sizeof entry, .entries = entry, .mode = par_list_mode::library_shadow};
    drive.axis().service.data_address = &header;
    steps.interrupt([&] { header.done = 0; },
                    [&] { EXPECT_EQ(drive.act(ncPAR_LIST, ncINIT), action_status::accepted); },
                    [&] { drive.cycle(); },
                    [&] {
                        expect_rest();
                        ASSERT_EQ(header.done, 1);
                        ASSERT_EQ(header.processed, 2u);
                    });
}

TEST_F(Interrupted, ARestartOfTheNetworkByTheNcCycle)
{
    // The cycle decides by the marks of the nodes which drives start again: they come before the request.
    steps.interrupt(
        [&] {
            drive.manager.state = startup_state::running;
            drive.node.startup_lock = 0;
            drive.node.was_operational = 0;
            drive.node.network_initialised = 1;
        },
        [&] {
            EXPECT_EQ(drive.act(ncNETWORK, ncINIT, drive.manager.manager_object), action_status::accepted);
        },
        [&] {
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
            start.action = ncINIT;
        },
        [&] { EXPECT_EQ(drive.act(ncNETWORK, ncINIT_WITHOUT_DOWNLOAD), action_status::accepted); },
        [&] { EXPECT_TRUE(start.request == 0 || start.action == ncINIT_WITHOUT_DOWNLOAD); }, [] {});
}

} // namespace
} // namespace nc_manager
