// How much a movement has to send after others have written to its drive. Each entry is a cycle by which it starts later.

#include "library_test.h"

#include "actions.h"
#include "drive_setup.h"
#include "drive_status.h"
#include "parameter_ids.h"
#include "parameter_lists.h"
#include "parid_access.h"

using namespace motion_library;

namespace
{

// Repeats one and the same movement and looks at how long its list is. As no input changes between
// two runs, entries besides the target come from what somebody else has written in the meantime.
class MovementBehindOthers : public LibraryTest
{
protected:
    using Numbers = std::vector<uint16_t>;
    static inline const Numbers only_the_target = {parid::start_absolute_move};
    static inline const Numbers everything = {161, 162, 163, 164, 165, 166, parid::start_absolute_move};

    // The first movement sends all its values. After it the library knows what the drive holds,
    // and the tests start from there.
    MovementBehindOthers() { next_movement(); }

    /// Runs the same movement once more, and returns the parameters of its list.
    Numbers next_movement()
    {
        // The call with `Execute` off makes the next one a rising edge; the block is the same in
        // all runs.
        move.Execute = false;
        MC_MoveAbsolute(&move);
        move.Execute = true;
        EXPECT_TRUE(call_until(MC_MoveAbsolute, move, [&] {
            return object.command.fb_id != 0 && object.command.token == move.Token;
        }));
        const Numbers numbers = manager.lists.back().par_ids();
        // The movement is brought to its end, so the next run begins at standstill and not on top
        // of a running one.
        end_movement();
        EXPECT_TRUE(call_until(MC_MoveAbsolute, move, [&] { return move.Done; }));
        return numbers;
    }

    void write(DRX40AXIS_typ& through, uint16_t par_id)
    {
        // Eight bytes, so that there is enough to read for a parameter of one, two, four or eight
        // bytes.
        uint64_t value = 7;
        MC_KQ_WriteParID_typ block = {&through, par_id, &value, any_data_type};
        block.Execute = true;
        EXPECT_TRUE(call_until(MC_KQ_WriteParID, block, [&] { return block.Done; })) << block.ErrorID;
    }

    MC_MoveAbsolute_typ move = {
        .Axis = &axis, .Position = 5000, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
};

TEST_F(MovementBehindOthers, OnlyWhatTheyMayHaveChangedIsSentAgain)
{
    // A write through the axis itself costs just the value it may have touched: starting at a
    // negative speed changes 162, while a limit or a variable changes nothing that a movement
    // sends. A speed written through the virtual axis makes all six values unknown, whereas its
    // harmless parameters cost nothing there either.
    const struct
    {
        const char* name;
        DRX40AXIS_typ& through;
        uint16_t par_id;
        Numbers list;
    } rows[] = {
        {"speed", axis, parid::move_speed_positive, {161, parid::start_absolute_move}},
        {"deceleration", axis, parid::move_deceleration_negative, {166, parid::start_absolute_move}},
        {"start at a speed", axis, parid::start_negative_move, {162, parid::start_absolute_move}},
        {"limit", axis, parid::max_speed_positive, only_the_target},
        {"variable", axis, parid::function_block_user_i4_variable1, only_the_target},
        {"signal", axis, parid::automat_set_signal, only_the_target},
        {"speed of the virtual axis", axis, parid::vax_move_speed_positive, only_the_target},
        {"variable, through the virtual axis", vax, parid::function_block_user_i4_variable1, only_the_target},
        {"limit, through the virtual axis", vax, parid::max_speed_positive, only_the_target},
        {"speed, through the virtual axis", vax, parid::move_speed_positive, everything},
    };
    for (const auto& row : rows) {
        write(row.through, row.par_id);
        EXPECT_EQ(next_movement(), row.list) << row.name;
        // One list is enough to know the values again. A second long one would delay the movement
        // for nothing.
        EXPECT_EQ(next_movement(), only_the_target) << row.name;
    }
}

TEST_F(MovementBehindOthers, NothingIsKnownUntilATableIsOver)
{
    ParDataObjRequest* request = nullptr;
    // The handler keeps the request and does not answer it, so the table stays under way until the
    // test ends it through the pointer.
    manager.handlers[{ncPAR_TABLE, ncDOWNLOAD}] = [&](const SentCommand& command) {
        request = static_cast<ParDataObjRequest*>(command.axis->service.data_address);
    };
    for (DRX40AXIS_typ* through : {&axis, &vax}) {
        MC_KQ_InitParTabObj_typ table = {.Axis = through, .DataObjectName = "table", .Execute = true};
        ASSERT_TRUE(call_until(MC_KQ_InitParTabObj, table, [&] { return request != nullptr; }));
        EXPECT_EQ(next_movement(), everything);
        // The list before has sent everything, but the table may overwrite it at any moment, so
        // this does not count as known.
        EXPECT_EQ(next_movement(), everything);
        request->error = 1; // what came before the fault is in the drive
        // The table may have written between the last list and its end, so one more full list is
        // needed after it is over.
        EXPECT_EQ(next_movement(), everything) << "since the last list";
        EXPECT_EQ(next_movement(), only_the_target);
        ASSERT_TRUE(call_until(MC_KQ_InitParTabObj, table, [&] { return table.Error; }));
        // The pointer of this round would fulfil the condition of the next one before its table
        // has been sent.
        request = nullptr;
    }
}

TEST_F(MovementBehindOthers, ASetUpMayBeginWithATable)
{
    // Answers a set-up one cycle later, whatever its action is.
    manager.handlers[{ncSETUP, FakeManager::any_action}] = [&](const SentCommand&) {
        manager.next_cycle([&] { axis.setup.done = 1; });
    };
    MC_KQ_SetupFromParTabObj_typ setup = {
        .Axis = &axis, .Command = setup_command::start, .DataObjectName = {"table"}, .Execute = true};
    // The set-up runs on a disabled axis and the movement needs standstill, so the state is set by
    // hand on both sides.
    object.axisState = state_disabled;
    ASSERT_TRUE(call_until(MC_KQ_SetupFromParTabObj, setup, [&] { return setup.Done; })) << setup.ErrorID;
    object.axisState = state_standstill;
    EXPECT_EQ(next_movement(), everything);
    EXPECT_EQ(next_movement(), only_the_target);
}

/// The block of the virtual axis interrupts one that has seen already what it need not send.
TEST_F(MovementBehindOthers, NobodyWritesWhileAListIsBuilt)
{
    float value = 7;
    MC_KQ_WriteParID_typ block = {&vax, parid::move_speed_positive, &value, any_data_type};
    block.Execute = true;
    // Plays the block that is just building its list. The lock is that of the real axis, though
    // the writer works through the virtual one: both write to the same drive.
    ASSERT_TRUE(lockMcObj(&axis));
    // The condition cannot come true, so the writer gets its five tries and must have sent nothing
    // in them.
    call_until(
        MC_KQ_WriteParID, block, [] { return false; }, 5);
    EXPECT_TRUE(manager.written.empty());
    unlockMcObj(&axis);
    EXPECT_TRUE(call_until(MC_KQ_WriteParID, block, [&] { return block.Done; }));
    // The write came after the lock was released, so the next list has to take it into account.
    EXPECT_EQ(next_movement(), everything);
}

/// A display that reads by the virtual axis all the time has nothing to do with what somebody has written before.
TEST_F(MovementBehindOthers, ABusyOtherAxisWritesNothing)
{
    // The read request stays open for the rest of the test.
    manager.handlers[{ncSERVICE, ncREAD}] = [](const SentCommand&) {}; // the drive takes its time
    // This write is over before the read begins, and it is the reason for the one full list below.
    write(vax, parid::move_speed_positive);
    float value = 0;
    MC_KQ_ReadParID_typ read = {&vax, parid::vax_position, &value, any_data_type};
    read.Execute = true;
    call_until(
        MC_KQ_ReadParID, read, [&] { return request_is_open(manager.library_object(vax).parArrayLock); }, 5);
    ASSERT_TRUE(request_is_open(manager.library_object(vax).parArrayLock));
    EXPECT_EQ(next_movement(), everything);
    // The request of the virtual axis is still open here. If an open read counted as a writer, the
    // list would stay long for as long as the display is on.
    EXPECT_EQ(next_movement(), only_the_target);
}

/// The drive tells when a sequence is over that was started by its number.
TEST_F(MovementBehindOthers, ASequenceWritesUntilItIsOver)
{
    uint32_t& status = manager.object(axis).module->channel[0].status_block->status_word;
    for (const auto& [par_id, done] : {std::pair{parid::sequence_init, drive_status::SEQUENCE_DONE},
                                       {parid::vax_sequence_init, drive_status::VAX_SEQUENCE_DONE}}) {
        // The bit is still set when the new sequence begins. Taken at face value, it would say
        // that the sequence is over before it has started.
        status |= done; // as an earlier one has left it
        write(axis, par_id);
        EXPECT_EQ(next_movement(), everything);
        EXPECT_EQ(next_movement(), everything);
        // The bit has to fall and rise again; while it is off, the sequence is running.
        status &= ~done;
        // Waiting alone must not end the uncertainty, however long the sequence takes.
        for (int i = 0; i < 100; ++i)
            manager.cycle();
        EXPECT_EQ(next_movement(), everything);
        EXPECT_EQ(next_movement(), everything);
        status |= done;
        EXPECT_EQ(next_movement(), everything) << "since the last list";
        EXPECT_EQ(next_movement(), only_the_target);
    }
}

} // namespace
