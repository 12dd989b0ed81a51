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
                                 .cyclicKey = kept.CyclicLockKey,
                                 .line = call.line};
    if constexpr (HasToken<Block>)
        request.token = kept.Token;
    return request;
}

/// Returns a request without entries.
template <class Block>
CyclicWriteRequest write_request(BlockCall<Block>& call)
{
    auto& kept = call.kept;
    return {.axis = &call.axis(),
            .state = kept.State,
            .listKey = kept.ListLockKey,
            .cyclicKey = kept.CyclicLockKey,
            .line = call.line};
}

/// Returns the step that follows from the result of a set-up.
template <class Block>
Step after_set_up(BlockCall<Block>& call, SetupResult result, uint16_t error, uint8_t next_state)
{
    switch (result) {
    case SetupResult::done: return call.go(next_state);
    case SetupResult::restart: return call.go(idle_state);
    case SetupResult::aborted: return call.aborted();
    case SetupResult::error: return call.fail(error);
    default: return Step::wait;
    }
}

/// Runs the three states from `cyclic_setup::read` on, and then goes to `next_state`. A block that passes `triggerHeld`
/// names the state in which it goes on when its trigger has fallen.
template <class Block>
Step set_up_reading(BlockCall<Block>& call, CyclicReadRequest& request, uint8_t next_state,
                    uint8_t released_state = idle_state)
{
    const SetupResult result = CyclicReadInit(request, call.fb_id());
    return result == SetupResult::released ? call.go(released_state)
                                           : after_set_up(call, result, request.errorId, next_state);
}

/// Runs the two states from `cyclic_setup::write` on, and then goes to `next_state`.
template <class Block>
Step set_up_writing(BlockCall<Block>& call, CyclicWriteRequest& request, uint8_t next_state)
{
    const SetupResult result = CyclicWriteInit(request, call.fb_id());
    return after_set_up(call, result, request.errorId, next_state);
}

} // namespace motion_library
