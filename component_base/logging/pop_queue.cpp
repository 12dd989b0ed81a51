#include "logging/pop_queue.h"

#include <utility>

namespace vorta
{
namespace
{

unsigned long countNodes(const BaseNode* node)
{
    unsigned long count = 0;
    for (; node; node = node->next)
        ++count;
    return count;
}

} // namespace

PopQueue::PopQueue(BaseNode& dummy)
    : dummy_(&dummy), state_(following(0, dummy.next)), count_(countNodes(dummy.next))
{}

void PopQueue::push(BaseNode& node)
{
    uint64_t state = state_.load();
    do
        node.next = firstOf(state);
    while (!state_.compare_exchange_weak(state, following(state, &node)));
    ++count_;
}

BaseNode* PopQueue::pop()
{
    uint64_t state = state_.load();
    BaseNode* node;
    do {
        node = firstOf(state);
        if (!node)
            return nullptr;
    } while (!state_.compare_exchange_weak(state, following(state, node->next)));
    --count_;
    return node;
}

BaseNode* PopQueue::dispose()
{
    if (BaseNode* node = pop())
        return node;
    return std::exchange(dummy_, nullptr);
}

} // namespace vorta
