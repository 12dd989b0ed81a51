// Who gets the list lock of an axis next, and who loses it.

#include "frame/scoped_key.h"
#include "motion_library/library_test.h"

using namespace motion_library;

namespace
{

class ListLine : public LibraryTest
{
protected:
    /// Asks once, as a block does in each of its calls. Who gets the lock keeps it until `give_back`.
    bool ask(uint8_t& key, Line line = Line::services)
    {
        ScopedKey lock(&axis, key, line);
        // The lock would be given back at the end of this scope; kept, it stays with the key of
        // the caller.
        if (lock)
            lock.keep();
        return static_cast<bool>(lock);
    }
    void give_back(uint8_t& key) { unlockMcObjParArray(&axis, key); }
    void pass(std::chrono::milliseconds time)
    {
        manager.nc_list.cycle_time_stamp += static_cast<uint32_t>(1000 * time.count());
    }
};

using namespace std::chrono_literals;

TEST_F(ListLine, ServesInOrderAndBothLinesInTurn)
{
    uint8_t holder = 0;
    struct
    {
        Line line;
        uint8_t key;
    } waiting[] = {
        {Line::services}, {Line::services}, {Line::movements}, {Line::services}, {Line::movements}};
    ASSERT_TRUE(ask(holder));
    for (auto& [line, key] : waiting)
        EXPECT_FALSE(ask(key, line));
    give_back(holder);
    // Both lines take turns, 2, 0, 4, until only services are left. The others ask first and from
    // the back, so the order of the calls can't decide. Those already served are left out, or they
    // would queue again.
    for (const int next : {2, 0, 4, 1, 3}) {
        for (int other = 4; other >= 0; --other) {
            if (other != next && waits(waiting[other].key)) {
                EXPECT_FALSE(ask(waiting[other].key, waiting[other].line)) << other << " before " << next;
            }
        }
        EXPECT_TRUE(ask(waiting[next].key, waiting[next].line)) << next;
        give_back(waiting[next].key);
    }
    EXPECT_TRUE(ask(holder));
}

TEST_F(ListLine, ABlockThatIsNoLongerCalledLosesItsPlace)
{
    uint8_t holder = 0, left = 0, next = 0;
    ASSERT_TRUE(ask(holder));
    EXPECT_FALSE(ask(left));
    EXPECT_FALSE(ask(next));
    give_back(holder);
    // One block keeps asking for 900 ms while the other is silent, which doesn't yet cost a place.
    // After 1100 ms it does.
    for (int i = 0; i < 9; ++i) {
        EXPECT_FALSE(ask(next));
        pass(100ms);
    }
    EXPECT_TRUE(has_place(object.parArrayLock, left));
    pass(200ms);
    EXPECT_TRUE(ask(next));
    EXPECT_FALSE(has_place(object.parArrayLock, left));
}

TEST_F(ListLine, AHolderThatIsNoLongerCalledLosesTheLockOnceItsRequestIsAnswered)
{
    uint8_t left = 0, next = 0, answer = 0;
    ASSERT_TRUE(ask(left));
    // As long as the answer is 0 the lock stays where it is, even after 6 s.
    await_answer(object.parArrayLock, answer, answer);
    pass(6000ms);
    EXPECT_FALSE(ask(next));
    answer = 1;
    ASSERT_TRUE(ask(next));
    EXPECT_FALSE(holds(object.parArrayLock, left));
    // A key is a single byte with 256 values, so 600 rounds are enough for new keys to come round
    // to the old one more than once.
    for (int i = 0; i < 600; ++i) {
        give_back(next);
        ASSERT_TRUE(ask(next));
        ASSERT_NE(next, left) << "the block that has lost the lock would take it for its own";
    }
}

} // namespace
