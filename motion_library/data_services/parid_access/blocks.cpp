// The four blocks that read or write one parameter by its number.

#include "parid_access.h"

#include "frame/block_frame.h"
#include "frame/service_request.h"

#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

constexpr uint8_t sending = 2;
constexpr uint8_t waiting = 3;

// take_answer searches the service text for its end up to parameter_text_length, so this length
// must not exceed the array.
static_assert(parameter_text_length == sizeof(nc_service_req::text));

// Tells the blocks that exchange a value through a user's variable from the text blocks, whose
// records have no DataAddress.
template <class Block>
concept WithVariable = requires(Block block)
{
    block.DataAddress;
};

template <WithVariable Block>
ServiceRequest request_with_variable(const Block& block, uint16_t action)
{
    // any_data_type_untraced is turned into any_data_type here, so the request never carries the
    // untraced variant as its expected type.
    const bool unchecked = block.DataTypeLatch == any_data_type_untraced;
    return {.action = action,
            .par_id = block.ParIDLatch,
            .value = block.DataAddressLatch,
            .expected_type = unchecked ? any_data_type : block.DataTypeLatch};
}

ServiceRequest request_of(const MC_KQ_ReadParID_typ& block)
{
    const bool traced = block.DataTypeLatch != any_data_type_untraced;
    // The | binds tighter than the ?:, so only the untraced read gets the extra flag.
    ServiceRequest request =
        request_with_variable(block, traced ? ncREAD : ncREAD | action_flag::without_trace);
    request.during_setup = true;
    return request;
}

// With any_data_type_untraced a write loses the type check only; without_trace is added for reads
// alone.
ServiceRequest request_of(const MC_KQ_WriteParID_typ& block) { return request_with_variable(block, ncWRITE); }

ServiceRequest request_of(const MC_KQ_ReadParIDText_typ& block)
{
    return {.action = ncREAD | action_flag::as_text, .par_id = block.ParIDLatch, .during_setup = true};
}

ServiceRequest request_of(const MC_KQ_WriteParIDText_typ& block)
{
    // The text has no latch. It is taken from DataText at each attempt to send, so a change before
    // the request is accepted still counts.
    return {.action = ncWRITE | action_flag::as_text, .par_id = block.ParIDLatch, .text = block.DataText};
}

template <class Block>
Step take_inputs(BlockCall<Block>& call, Block& block)
{
    // The latched number is used twice: for the request and, in take_answer, to ask for the answer
    // to it. A new ParID in between must not disturb that.
    block.ParIDLatch = block.ParID;
    if constexpr (WithVariable<Block>) {
        block.DataAddressLatch = block.DataAddress;
        block.DataTypeLatch = block.DataType;
        if (block.DataAddressLatch == nullptr)
            return call.fail(error::data_address_invalid);
    }
    return call.go(sending);
}

template <class Block>
Step send_request(BlockCall<Block>& call, Block& block)
{
    // An axis whose initialisation has failed is served too: its parameters may tell why.
    const McObj& object = call.object();
    // Until both marks are set the block waits and reports no error.
    if (object.initDone == 0 || object.mcMod->setupMark == 0)
        return Step::wait;
    // A wrong type can't be cured by waiting and ends the job. Any other refusal keeps the state,
    // and the next call builds the request again.
    switch (send_service_request(block.AxisLatch, block.ListLockKey, request_of(block), call.fb_id())) {
    case ServiceStart::accepted: return call.go(waiting, Step::wait);
    case ServiceStart::wrong_type: return call.fail(error::parid_type_wrong);
    default: return Step::wait;
    }
}

template <class Block>
Step take_answer(BlockCall<Block>& call, Block& block)
{
    const ServiceAnswer answer = service_answer_of(block.AxisLatch, block.ParIDLatch);
    if (answer != ServiceAnswer::done)
        return answer == ServiceAnswer::pending ? Step::wait : call.fail(error::drive_error);
    if constexpr (std::is_same_v<Block, MC_KQ_ReadParIDText_typ>) {
        const char* text = call.axis().service.text;
        // Cleared first, so that nothing of a longer, older text stays behind a shorter one.
        // strnlen limits the copy if the service text fills its array without a closing zero.
        std::memset(block.DataText, 0, sizeof(block.DataText));
        std::memcpy(block.DataText, text, strnlen(text, parameter_text_length));
    }
    return call.go(done_state);
}

template <class Block>
void ReadWriteParID(Block& record, uint16_t fb_id)
{
    run_block(record, {.fb_id = fb_id}, [](BlockCall<Block>& call, Block& block) {
        switch (block.State) {
        case idle_state: return take_inputs(call, block);
        case sending: return send_request(call, block);
        default: return take_answer(call, block);
        }
    });
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_ReadParID(MC_KQ_ReadParID_typ* block) { ReadWriteParID(*block, fb_id::MC_KQ_ReadParID); }

void MC_KQ_WriteParID(MC_KQ_WriteParID_typ* block) { ReadWriteParID(*block, fb_id::MC_KQ_WriteParID); }

void MC_KQ_ReadParIDText(MC_KQ_ReadParIDText_typ* block)
{
    ReadWriteParID(*block, fb_id::MC_KQ_ReadParIDText);
    // The text is there only while Done is set: a call that ends without Done, be it busy, failed
    // or idle, empties it. The look at the first character saves clearing a text that is already
    // empty.
    if (!block->Done && block->DataText[0] != 0)
        std::memset(block->DataText, 0, sizeof(block->DataText));
}

void MC_KQ_WriteParIDText(MC_KQ_WriteParIDText_typ* block)
{
    ReadWriteParID(*block, fb_id::MC_KQ_WriteParIDText);
}
