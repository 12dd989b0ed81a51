// The test tool takes an axis for itself while the user program goes on.

#include "actions.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "parid_access.h"
#include "support/homed_axis.h"

using namespace bench;

namespace
{

// Lets a test tool take the axis through `axis.test_link` and checks what the user program can
// still do meanwhile. take() has to succeed first: from then on copy() is a structure apart from
// `axis`, and the tests write the tool's values there and the program's into `axis`. give_back()
// ends this state, after which waiting blocks must finish. One test asks for the axis while a
// transfer of the program is pending, so the handover has to come second.
class Commissioning : public HomedAxis
{
protected:
    static constexpr int16_t take_command = 1, give_back_command = 2;
    static constexpr uint16_t taken = 1, given_back = 2;

    /// The structure on which the manager works as long as the tool has the axis.
    DRX40AXIS_typ& copy() { return *reinterpret_cast<DRX40AXIS_typ*>(axis.test_link.structure_in_use); }

    void ask_for_axis() { axis.test_link.command = take_command; }
    // The state alone would not do, since it can be read while the command is still unanswered; a
    // command back at 0 shows that the request was taken.
    bool has_axis() { return axis.test_link.command == 0 && axis.test_link.exclusive_state == taken; }
    void take()
    {
        ask_for_axis();
        ASSERT_TRUE(plc.run_until([&] { return has_axis(); }, 10s));
        // If both were the same structure, values written for the tool would land in the program's
        // own and the tests would prove nothing.
        ASSERT_NE(&copy(), &axis);
    }
    void give_back()
    {
        copy().test_link.command = give_back_command;
        ASSERT_TRUE(plc.run_until([&] { return axis.test_link.exclusive_state == given_back; }, 10s));
    }

    /// An action of the tool.
    uint16_t command(uint16_t subject, uint16_t action)
    {
        nc_test_link& link = copy().test_link;
        link.subject = subject;
        link.action = action;
        link.request = 1;
        EXPECT_TRUE(plc.run_until([&] { return link.request == 0; }, 1s));
        return link.result;
    }

    /// An action of the user program, without a block.
    uint16_t act(uint16_t subject, uint16_t action)
    {
        // Goes straight to the action function, so the status returned is the immediate answer,
        // before another cycle has run.
        nc_object* const object = axis.head.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }
};

TEST_F(Commissioning, BlocksOfTheProgramWaitUntilTheAxisIsBack)
{
    float speed = 0;
    MC_KQ_ReadParID_typ read{
        .Axis = &axis, .ParID = parid::max_speed_positive, .DataAddress = &speed, .DataType = any_data_type};
    use(read);
    use(move);
    read.Execute = true;
    // A first read with the axis free shows that the parameter can be read within 1 s; if it is
    // still busy after 1 s later on, that is due to the tool.
    ASSERT_TRUE(plc.run_until([&] { return read.Done; }, 1s)) << read.ErrorID;
    read.Execute = false;
    // Cleared so that the comparison at the end can only succeed through the second read.
    speed = 0;
    take();
    copy().homing.offset = 700; // the tool's own
    home.Execute = false;
    plc.run(20ms);
    home.Position = 50;
    home.Execute = read.Execute = true;
    plc.run(1s);
    EXPECT_TRUE(read.Busy);
    EXPECT_TRUE(home.Busy);

    give_back();
    EXPECT_TRUE(plc.run_until([&] { return read.Done; }, 1s)) << read.ErrorID;
    EXPECT_EQ(speed, axis.limits.speed_pos);
    EXPECT_TRUE(done(home)) << home.ErrorID;
    plc.run(20ms);
    EXPECT_EQ(axis.status.position, 50);
    move_to(100);
}

TEST_F(Commissioning, TheProgramMayStopTheAxisButNotUseItsStructure)
{
    take();
    uint32_t other_value = 0;
    // The two structures are given different values: a read that used the tool's copy would write
    // to `other_value`, which must still be 0 at the end.
    copy().service.data_address = &other_value;
    axis.service.par_id = parid::general_status;
    const struct
    {
        const char* name;
        uint16_t subject, action, status;
    } cases[] = {
        {"read a parameter", ncSERVICE, ncREAD, action_status::busy},
        {"type of a parameter", ncSERVICE, ncINFO, action_status::busy},
        {"create a data module", ncDATA_MODULE, ncSAVE, action_status::busy},
        {"send limits", ncLIMITS, ncINIT, action_status::busy},
        {"upload a data block", ncDATA_BLOCK, ncUPLOAD, action_status::busy},
        {"switch on", ncCONTROLLER, ncSWITCH_ON, action_status::busy},
        {"report an error to the drive", ncMESSAGE, ncERROR_REACTION, action_status::busy},
        {"stop", ncMOVE, ncSTOP, action_status::accepted},
        {"acknowledge", ncMESSAGE, ncACKNOWLEDGE, action_status::accepted},
        {"name of the interface", ncNETWORK, ncINTERFACE_NAME, action_status::accepted},
        {"acknowledge a restart", ncNC_SYS_RESTART, ncACKNOWLEDGE, action_status::accepted},
        {"halt", ncBASIS_MOVE, ncHALT, action_status::accepted},
        {"switch off", ncCONTROLLER, ncSWITCH_OFF, action_status::accepted},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(act(test.subject, test.action), test.status) << test.name;
        // An accepted action gets time to run before the next row. Switching off is the last row,
        // as the controller is checked after the loop.
        plc.run(20ms);
    }
    EXPECT_EQ(copy().controller.on, 0);
    EXPECT_EQ(other_value, 0u);
}

/// Its result would come into the tool's copy.
TEST_F(Commissioning, TheToolWaitsForATransferOfTheProgram)
{
    char memory[1000] = {};
    axis.data_block = {
        .block_par_id = parid::general_status, .buffer_length = sizeof memory, .buffer = memory};
    // With the idle task held, the request for the axis stays open and the transfer that follows
    // is accepted but cannot finish before the release.
    plc.hold("Drx40NcIdleTask");
    ask_for_axis();
    plc.run(50ms); // the idle task will take it first
    ASSERT_EQ(act(ncDATA_BLOCK, ncREAD), action_status::accepted);
    plc.release("Drx40NcIdleTask");
    ASSERT_TRUE(plc.run_until([&] { return has_axis(); }, 10s));
    // Success does not matter here, but the transfer must be over before the tool has the axis.
    EXPECT_TRUE(axis.data_block.done || axis.data_block.error);
}

} // namespace
