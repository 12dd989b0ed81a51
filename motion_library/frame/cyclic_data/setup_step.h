/// The states of a block in which it sets up its cyclic values.
///
///     CyclicReadRequest request = read_request(call);
///     request.entry[0] = {.parId = ..., .size = 4, .valueOffset = &block.ValueOffset};
///     return set_up_reading(call, request, next_state);
#pragma once

#include "frame/block_frame.h"
#include "frame/cyclic_data/setup.h"

namespace motion_library
{

/// Returns a request without entries. The frame sees to the block's trigger.
template <class Block>
CyclicReadRequest read_request(BlockCall<Block>& call)
{
    auto& kept = call.kept;
    CyclicReadRequest request = {.axis = &call.axis(),
                                 .state = kept.State,
                                 .listKey = kept.ListLockKey,
                                 .cyclicKey = kept.CyclicLockKey};
    if constexpr (HasToken<Block>)
        request.token = kept.Token;
    return request;
}

template <class Block>
Step set_up_reading(BlockCall<Block>& call, CyclicReadRequest& request, uint8_t next_state)
{
    switch (CyclicReadInit(request, call.fb_id())) {
    case SetupResult::done: return call.go(next_state);
    case SetupResult::aborted: return call.aborted();
    case SetupResult::error: return call.fail(request.errorId);
    default: return Step::wait;
    }
}

} // namespace motion_library
