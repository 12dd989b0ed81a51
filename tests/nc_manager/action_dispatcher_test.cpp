/*
 * Checks how commands to an axis, a module and the manager are answered, and what an accepted one
 * changes in the simulated drive and its manager. Most tests prepare a state in ManagedDrive, give
 * a command through drive.act or one of the entry functions, and then let drive.cycle or
 * drive.finish carry it on. The returned status only tells whether a command was taken, so effects
 * are checked separately in locks, requests and result fields. The last tests add a trace ring in
 * their own memory, to see what gets recorded and whether anything is written beyond it.
 */
#include "core/state/network_trace.h"
#include "error_numbers.h"
#include "managed_drive.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

struct Dispatcher : testing::Test
{
    // Has to stay the first member: the pointers below are initialised from it, and members are
    // initialised in the order of their declaration.
    ManagedDrive drive;
    nc_object* const axis = &drive.axis_object;
    nc_object* const virtual_axis = &drive.virtual_axis_object;
    nc_object* const module = &drive.module_object;
    nc_object* const trace = drive.manager.trace_object;
    nc_object* const manager = drive.manager.manager_object;
};

TEST_F(Dispatcher, RefusesWhatAnObjectDoesNotUnderstand)
{
    struct Case
    {
        nc_object* object;
        uint16_t subject;
        uint16_t action;
        uint16_t status;
    };
    // The answer depends on object, subject and action together. ncMOVE with ncSTOP is an invalid
    // subject for the module but an invalid object type for the manager, and ncNETWORK on the
    // module changes its answer with the action.
    const Case cases[] = {
        {virtual_axis, ncBASIS_MOVE, ncHALT, action_status::action_invalid},
        {virtual_axis, ncSETUP, ncSTOP, action_status::object_type_invalid},
        {module, ncMOVE, ncSTOP, action_status::subject_invalid},
        {manager, ncMOVE, ncSTOP, action_status::object_type_invalid},
        {axis, 999, ncINIT, action_status::subject_invalid},
        {axis, ncLIMITS, ncREAD, action_status::action_invalid},
        {axis, ncDATA_BLOCK, ncSTART, action_status::action_invalid},
        {axis, ncCAM_DATA, ncUPLOAD, action_status::action_invalid},
        {axis, ncPAR_TABLE_FILE, ncREAD, action_status::action_invalid},
        {virtual_axis, ncPAR_TABLE, ncINIT, action_status::action_invalid},
        {axis, 320, 368, action_status::subject_invalid},
        {virtual_axis, ncTRIGGER_STOP, ncINIT, action_status::subject_invalid},
        {virtual_axis, ncDIG_IN, ncFORCE, action_status::action_invalid},
        {virtual_axis, ncREL_MOVE + subject_flag::also_init, ncSTART, action_status::subject_invalid},
        {virtual_axis, ncSIMULATION, ncINIT, action_status::action_invalid},
        {axis, ncNET_TRACE, ncSWITCH_ON, action_status::subject_invalid},
        {axis, ncNETWORK, 1, action_status::action_invalid},
        {module, ncNETWORK, ncINIT, action_status::subject_invalid},
        {module, ncNETWORK, ncBUS_NUMBER, action_status::object_type_invalid},
        {module, ncLIMITS, ncINIT, action_status::subject_invalid},
        {module, ncTRACE, ncLOAD, action_status::action_invalid},
        {axis, ncMESSAGE, ncINIT, action_status::action_invalid},
        {axis, ncSETUP + setup_kind::controller, ncCONTROLLER_SETUP_STOP, action_status::setup_mode_invalid},
        {axis, ncSERVICE, ncREAD_HW_INFO, action_status::address_missing},
        {manager, ncLIMITS, ncINIT, action_status::subject_invalid},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(drive.act(c.subject, c.action, c.object), c.status)
            << "type " << c.object->object_type << " subject " << c.subject << " action " << c.action;
        // A refusal must leave both locks free. The rows share their objects, so a lock left
        // behind could turn the answer of a later row into busy.
        EXPECT_EQ(c.object->command_lock, 0);
        EXPECT_EQ(c.object->hprio_lock, 0);
    }
}

TEST_F(Dispatcher, KnowsItsObjects)
{
    // Pointing to itself is not enough to be accepted: this object does not belong to the drive,
    // so it is refused just like a null pointer.
    nc_object stranger{};
    stranger.self = &stranger;
    EXPECT_EQ(ncaction_hw(nullptr, ncMOVE, ncSTOP), action_status::object_invalid);
    EXPECT_EQ(ncaction_hw(&stranger, ncMOVE, ncSTOP), action_status::object_invalid);
    // A variable with start values of its own: what stands in its first word is no address.
    DRX40AXIS_typ overwritten{};
    overwritten.head.nc_object = reinterpret_cast<nc_object*>(12345);
    EXPECT_EQ(CNC_ncaction_hw(&overwritten, ncMOVE, ncSTOP, 0), action_status::object_invalid);
    // Null is told apart from a wrong address: the structure counts as unused, not as holding an
    // invalid object.
    overwritten.head.nc_object = nullptr;
    EXPECT_EQ(CNC_ncaction_hw(&overwritten, ncMOVE, ncSTOP, 0), action_status::structure_unused);
}

TEST_F(Dispatcher, TellsWhyALockIsTaken)
{
    // The lock stays taken to the end while further obstacles are added, so the answers show their
    // rank: a missing channel goes before a disabled axis, and that before a taken lock.
    axis->hprio_lock = 1;
    EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::busy);
    axis->enabled = 0;
    EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::not_ready);
    drive.node.channel_state[0].exists = 0;
    EXPECT_EQ(drive.act(ncMOVE, ncSTOP), action_status::channel_missing);
}

TEST_F(Dispatcher, TakesTheFirstStepAtOnceInTheNcClass)
{
    // Arrives as the first data byte of the stop request checked below.
    drive.axis().stop.config_index = 1;
    ASSERT_EQ(ncaction_hw_execute(axis, ncMOVE, ncSTOP, caller::in_nc_class), action_status::accepted);
    // A reference into the cyclic output, not a copy, so the checks further down see what stands
    // there at that moment.
    const cyc_par_chan& request = drive.node.slot[0].output.request;
    EXPECT_EQ(request.par_id, parid::stop_movement);
    EXPECT_EQ(request.data[0], 1);
    EXPECT_EQ(request.command, cyclic_command::write);
    EXPECT_EQ(drive.axis().movement.subject, ncMOVE_STOP);
    EXPECT_EQ(drive.axis().movement.detail, ncSTOP);
    ASSERT_TRUE(drive.finish());

    // A copy of the number, because the request itself goes on changing. An unchanged number means
    // that no new request has been put out.
    uint8_t sequence = request.sequence;
    ASSERT_EQ(ncaction_hw_execute(axis, ncMOVE, ncSTOP, caller::outside_nc_class), action_status::accepted);
    EXPECT_EQ(request.sequence, sequence) << "others leave it to the next cycle";
    drive.cycle();
    // The cast keeps the sum in one byte: after 255 the number goes on with 0, while the plain sum
    // would be 256 and never match.
    EXPECT_EQ(request.sequence, static_cast<uint8_t>(sequence + 1));
    ASSERT_TRUE(drive.finish());

    sequence = request.sequence;
    ASSERT_EQ(HvcMotion_ncaction_hw(axis, ncMOVE, ncSTOP), action_status::accepted);
    EXPECT_EQ(request.sequence, sequence) << "the diagnostics never run a step themselves";
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(request.sequence, static_cast<uint8_t>(sequence + 1));
}

TEST_F(Dispatcher, StartsTheNetworkOnlyWhenNoNodeIsBeingStarted)
{
    // While a node is being started the command is refused, and the reason appears as a message of
    // the manager.
    drive.node.startup_lock = 1;
    EXPECT_EQ(drive.act(ncNETWORK, ncINIT, manager), action_status::refused);
    EXPECT_EQ(drive.manager.net_global->message.shown.number, error::network_init_is_active);
    drive.node.startup_lock = 0;
    // Set beforehand so that the check below can see the accepted command clear it.
    drive.manager.net_global->startup_done = 1;
    EXPECT_EQ(drive.act(ncNETWORK, ncINIT, manager), action_status::accepted);
    EXPECT_EQ(drive.manager.state, startup_state::restart_requested);
    EXPECT_EQ(drive.manager.net_global->startup_progress, 1);
    EXPECT_EQ(drive.manager.net_global->startup_done, 0);
    // The command went to the manager, yet it also resets the network state in the structure of
    // the axis.
    EXPECT_EQ(drive.axis().network.phase, 1);
    EXPECT_EQ(drive.axis().network.initialised, 0);
}

TEST_F(Dispatcher, AnswersTextRequestsThatCannotBeServed)
{
    char text[64] = {};
    nc_err_summary& request = drive.axis().message;
    request.buffer = text;
    // A request that cannot be served is still accepted, and the failure stands only in its
    // status. 39 bytes are too short here, although the reason text expected below would need just
    // 38 with its terminating zero.
    request.buffer_length = 39;
    EXPECT_EQ(drive.act(ncMESSAGE, ncMESSAGE_TEXT), action_status::accepted);
    EXPECT_EQ(request.status, text_status::buffer_too_short);

    request.buffer_length = sizeof text;
    // Without this identifier no text can be fetched, so the buffer receives the reason instead.
    drive.manager.message_fifo = 0;
    EXPECT_EQ(drive.act(ncMESSAGE, ncMESSAGE_TEXT), action_status::accepted);
    EXPECT_EQ(request.status, text_status::reason_in_buffer);
    EXPECT_STREQ(text, "NcIdleTask ID zero: Text not possible");
}

/// Ring of the network trace with guard bytes behind it.
struct NetworkTrace : Dispatcher
{
    static constexpr uint32_t capacity = 100;
    // The order of the members matters: a record written behind the last entry lands in the guard,
    // which starts out as zeros.
    struct
    {
        small_ring_header header;
        nc_net_trace_rec entry[capacity];
        uint8_t guard[64];
    } ring{};

    NetworkTrace() { set_capacity(capacity); }

    // The capacity stands both in the ring header and in the manager, and the two are set together
    // so that they agree.
    void set_capacity(uint16_t entries)
    {
        ring.header.capacity = entries;
        drive.manager.trace.small_header = reinterpret_cast<uint8_t*>(&ring.header);
        drive.manager.trace.capacity = entries;
    }

    void enter(int count)
    {
        // No byte is zero, so that data written into the guard would be noticed there.
        const uint8_t data[8] = {1, 2, 3, 4, 5, 6, 7, 8};
        for (int i = 0; i < count; ++i)
            wr_net_trace(drive.manager, 6000, data, 0, 0, 0, 0);
    }

    // An ASSERT in a helper ends only the helper; the test that called it goes on after a failure.
    void expect_guard_untouched()
    {
        for (const uint8_t byte : ring.guard)
            ASSERT_EQ(byte, 0);
    }
};

TEST_F(NetworkTrace, StaysInItsRingWhereverTheKeepIndexIsSet)
{
    ASSERT_EQ(drive.act(ncNET_TRACE, ncSWITCH_ON, manager), action_status::accepted);
    // The last entry, index 99, is the extreme position for the keep index, which takes over the
    // write index when keeping is switched on.
    ring.header.write_index = capacity - 1;
    ASSERT_EQ(drive.act(ncNET_TRACE, ncTRACE_KEEP_ON, manager), action_status::accepted);
    EXPECT_EQ(ring.header.keep_index, capacity - 1);
    // Three times the capacity, enough to reach the end of the ring even if part of it is kept.
    enter(300);
    expect_guard_untouched();

    ASSERT_EQ(drive.act(ncNET_TRACE, ncTRACE_KEEP_OFF, manager), action_status::accepted);
    EXPECT_EQ(ring.header.keep_index, 0);
}

TEST_F(NetworkTrace, RecordsNothingWithoutEntries)
{
    // Switching on is accepted even without entries. The memory behind the header still exists in
    // the test, so a stray record would show in the first entry.
    set_capacity(0);
    ASSERT_EQ(drive.act(ncNET_TRACE, ncSWITCH_ON, manager), action_status::accepted);
    enter(10);
    EXPECT_EQ(ring.entry[0].code, 0u);
}

TEST_F(NetworkTrace, ShowsQuietReadsOnlyWhenTheyFail)
{
    drive.act(ncNET_TRACE, ncSWITCH_ON, manager);
    drive.node.network_trace = 1;
    drive.cycle(2);
    // Taken after the trace has run for two cycles, so that only what the read adds is counted.
    const uint16_t before = ring.header.write_index;
    float gain = 0;
    drive.axis().service.par_id = parid::position_gain;
    drive.axis().service.data_address = &gain;
    ASSERT_EQ(ncaction_hw(axis, ncSERVICE, ncREAD | action_flag::without_trace), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(ring.header.write_index, before);

    // The second value is the error number. The same quiet read is now refused, and both its
    // records appear, the request included.
    drive.refusals[parid::position_gain] = {0, 1, 0};
    ASSERT_EQ(ncaction_hw(axis, ncSERVICE, ncREAD | action_flag::without_trace), action_status::accepted);
    ASSERT_TRUE(drive.finish());
    EXPECT_EQ(ring.header.write_index, before + 2) << "request and answer";
}

} // namespace
} // namespace nc_manager
