/// Keeps free objects for later use. Any task may put in and take out at any time, without a lock.
#pragma once

#include "diagnostics.h"

#include <atomic>

namespace vorta
{

/// One node, the dummy, always stays; its link leads to the others. The memory of a node must stay valid as long as
/// the queue: another task may still look at the link of one that has just been taken.
class PopQueue
{
public:
    explicit PopQueue(BaseNode& dummy);

    void push(BaseNode& node);
    /// Returns a free node, or NULL when only the dummy is left.
    BaseNode* pop();
    /// For the end, when nobody else uses the queue: gives out all nodes, the dummy last, then NULL.
    BaseNode* dispose();

    unsigned long count() const { return count_.load(); }

private:
    // Each change counts the upper half on. So a node that was taken and came back meanwhile can't be mistaken for one
    // that has never left.
    static uint64_t following(uint64_t state, BaseNode* first)
    {
        return ((state >> 32) + 1) << 32 | reinterpret_cast<uintptr_t>(first);
    }
    static BaseNode* firstOf(uint64_t state)
    {
        return reinterpret_cast<BaseNode*>(static_cast<uintptr_t>(state));
    }

    BaseNode* dummy_;
    std::atomic<uint64_t> state_; ///< first node behind the dummy, number of changes
    std::atomic<unsigned long> count_;
};

} // namespace vorta
