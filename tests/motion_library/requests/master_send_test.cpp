// The transfer of a master's value for a block that has claimed its slave.

#include "../fake_manager.h"

#include "frame/hand_over.h"
#include "frame/network_channels/master_send.h"

#include "actions.h"

#include <gtest/gtest.h>

namespace motion_library::requests
{

// Starts with the slave already claimed by the block, so that each step() is one call of
// MasterSendInit and a test can decide between the calls what the network answers.
class ClaimedSlave : public testing::Test
{
protected:
    static constexpr uint16_t coupling = 27;

    ClaimedSlave()
    {
        manager.start_library();
        manager.power_up();
        manager.node().cyclic[0].drive_to_drive.created = 1;
        // A handler that does nothing leaves the coupling commands unanswered, so it is the tests
        // that set done and error.
        manager.handlers[{ncNET_COUPLING, FakeManager::any_action}] = [](const SentCommand&) {};
        claim_axis(object_of(request.slave), coupling, request.token, state_gear_coupling);
    }

    TransferResult step() { return MasterSendInit(request, coupling); }
    NetCouplingRequest& sender() { return object_of(request.master).networkRequest.coupling; }
    NetCouplingRequest& receiver() { return object_of(request.slave).networkRequest.coupling; }
    bool holds_a_key() const { return (keys[0] | keys[1] | keys[2] | keys[3]) != 0; }

    FakeManager manager{{{}, {}}};
    uint8_t state = channel_setup::sender;
    uint8_t keys[4] = {};
    uint8_t channels[2] = {};
    // Declared last because its initialiser needs manager, state, keys and channels, and members
    // are initialised in the order of their declaration.
    MasterSendRequest request = {&manager.axis(0), &manager.axis(1), 0,       state,       keys[0],
                                 keys[1],          keys[2],          keys[3], channels[0], channels[1]};
};

TEST_F(ClaimedSlave, TakeOverShowsOnlyWhenTheSenderHasAnswered)
{
    ASSERT_EQ(step(), TransferResult::busy);
    // Block 48 takes the slave while the sender's command is still out. The transfer stays busy
    // until that command is answered, and only then reports the loss and gives back its keys.
    seize_axis(object_of(request.slave), 48);
    EXPECT_EQ(step(), TransferResult::busy);
    sender().done = 1;
    EXPECT_EQ(step(), TransferResult::aborted);
    EXPECT_FALSE(holds_a_key());
    EXPECT_EQ(FindMasterSendChannel(request.master, 428), 1);
    // One command in all: no receiver was requested for a slave that the block no longer owns.
    EXPECT_EQ(manager.commands.size(), 1U);
}

TEST_F(ClaimedSlave, SlaveInErrorStopGetsNoReceiver)
{
    ASSERT_EQ(step(), TransferResult::busy);
    sender().done = 1;
    object_of(request.slave).axisState = state_error_stop;
    EXPECT_EQ(step(), TransferResult::error);
    EXPECT_EQ(request.errorId, 29229);
    EXPECT_FALSE(holds_a_key());
}

TEST_F(ClaimedSlave, RefusedSenderWaitsForTheReceiverThatIsOnItsWay)
{
    ASSERT_EQ(step(), TransferResult::busy);
    // The second step fills in the receiver's request although the sender has not answered, so two
    // answers are outstanding from here on.
    ASSERT_EQ(step(), TransferResult::busy);
    EXPECT_EQ(receiver().master_axis, request.master);
    sender().error = 1;
    EXPECT_EQ(step(), TransferResult::busy);
    receiver().done = 1;
    EXPECT_EQ(step(), TransferResult::error);
    EXPECT_EQ(request.errorId, 29226);
    EXPECT_FALSE(holds_a_key());
    EXPECT_EQ(object_of(request.slave).mcMod->receiveChannel[0].configured, 0);
}

TEST_F(ClaimedSlave, MasterWithoutSendDataInItsFramesIsRefused)
{
    // Takes back the flag that the fixture set. The first step already fails, so there is no
    // answer to wait for.
    manager.node().cyclic[0].drive_to_drive.created = 0;
    EXPECT_EQ(step(), TransferResult::error);
    EXPECT_EQ(request.errorId, 29227);
    EXPECT_FALSE(holds_a_key());
}

} // namespace motion_library::requests
