// Lists that the user program builds: the axis's header points at the user's entries, and the answer comes in that header.

#include "parameter_lists.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"

#include "function_block_ids.h"

namespace motion_library
{

namespace
{

constexpr uint8_t sending = 1;
constexpr uint8_t waiting = 2;

/// What tells writing a list from reading it.
struct ListUse
{
    uint16_t fb_id;
    uint16_t action;
    uint16_t error;
};

template <class Block>
Step send_user_list(BlockCall<Block>& call, Block& block, uint16_t action)
{
    if (!call.ready(check::initialised))
        return Step::wait;
    AxisRequest request(block.AxisLatch, block.ListLockKey);
    if (!request)
        return Step::wait;
    const ParList& list = *block.ParListLatch;
    McObjParArray& header = call.object().parArray.header;
    header.length = list.length;
    header.entries = list.entries;
    header.tailCount = list.tailCount;
    header.flagWord = list.flagWord;
    header.mode = list.mode;
    return request.send_list(action, call.fb_id()) ? call.go(waiting, Step::wait) : Step::wait;
}

template <class Block>
Step user_list_step(BlockCall<Block>& call, Block& block, const ListUse& use)
{
    switch (block.State) {
    case idle_state:
        block.ParListLatch = block.ParList;
        return block.ParListLatch != nullptr ? call.go(sending) : call.fail(error::data_address_invalid);
    case sending: return send_user_list(call, block, use.action);
    default:
        switch (call.take_answer()) {
        case ListAnswer::pending: return Step::wait;
        case ListAnswer::done: return call.go(done_state);
        default: return call.fail(use.error); // also a list with the movement flag that was not started
        }
    }
}

template <class Block>
void InitParTabList(Block& block, const ListUse& use)
{
    run_block(block, {.fb_id = use.fb_id},
              [&](BlockCall<Block>& call, Block&) { return user_list_step(call, block, use); });
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitParList(MC_KQ_InitParList_typ* block)
{
    InitParTabList(*block, {fb_id::MC_KQ_InitParList, ncINIT, error::parameter_list_init_failed});
}

void MC_KQ_ReadParList(MC_KQ_ReadParList_typ* block)
{
    InitParTabList(*block, {fb_id::MC_KQ_ReadParList, ncREAD, error::input_parameter_invalid});
}
