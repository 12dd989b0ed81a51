// Parameter tables and sequences. The three blocks have one life; each says what it latches, asks for and notes.

#include "parameter_lists.h"

#include "frame/block_frame.h"
#include "frame/data_object_request.h"

#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{

namespace
{

// The blocks go from idle_state to requesting, then to waiting_for_manager, then to done_state. A
// failed check or answer leaves this path through call.fail.
constexpr uint8_t requesting = 1;
constexpr uint8_t waiting_for_manager = 2;

constexpr uint32_t bytes_of_sequence_entry = 6; ///< in the drive
// SequencePlace indexes sequenceLength after take_index has checked the index against
// parameter_sequences. The two sizes must agree, or an accepted index could reach past the array.
static_assert(parameter_sequences == std::extent_v<decltype(McMod::sequenceLength)>);

// What differs between the three blocks. The error here is the one for a failed answer; bad inputs
// have errors of their own in latch_inputs and fill.
struct DataObjectUse
{
    uint16_t fb_id;
    uint16_t subject;
    uint16_t action;
    uint16_t error;
};

// `latch_inputs` and `fill` return 0 or an error.

uint16_t latch_inputs(MC_KQ_InitParTabObj_typ& block)
{
    std::memcpy(block.NameLatch, block.DataObjectName, sizeof(block.NameLatch));
    // Only the first character is tested, so an empty name fails before a request is made.
    return block.NameLatch[0] != 0 ? 0 : error::data_object_name_missing;
}

template <class SequenceBlock>
uint16_t latch_inputs(SequenceBlock& block)
{
    // Only the pointer is latched. The index, length and entries behind it are read in fill, maybe
    // some calls later, so the user's record must still exist then.
    block.ParSequLatch = block.ParSequ;
    return block.ParSequLatch != nullptr ? 0 : error::data_address_invalid;
}

uint16_t fill(DataObjectRequest& request, MC_KQ_InitParTabObj_typ& block)
{
    request.name_object(block.NameLatch);
    return 0;
}

/// Returns whether the user's index is one of the drive's.
template <class SequenceBlock>
bool take_index(DataObjectRequest& request, SequenceBlock& block)
{
    // The user counts from 1 and SequencePlace from 0: index 1 gives place 0. Index 0 would give
    // 255 after the cast, so the place may be used only if the return value is true.
    request->index = block.ParSequLatch->index;
    block.SequencePlace = static_cast<uint8_t>(request->index - 1);
    return request->index >= 1 && request->index <= parameter_sequences;
}

uint16_t fill(DataObjectRequest& request, MC_KQ_DownloadParSequ_typ& block)
{
    if (!take_index(request, block)) {
        request->error = 1;
        return error::data_object_index_invalid;
    }
    request->length = block.ParSequLatch->length;
    request->data = block.ParSequLatch->entries;
    request->format = block.ParSequLatch->format;
    return 0;
}

uint16_t fill(DataObjectRequest& request, MC_KQ_InitParSequ_typ& block)
{
    const auto& lengths = object_of(block.AxisLatch).mcMod->sequenceLength;
    // The length is nonzero only for a sequence with at least one whole entry noted, which
    // take_data_object_answer does after a download. The && also keeps an index out of range from
    // reaching the array.
    return take_index(request, block) && lengths[block.SequencePlace] != 0 ? 0
                                                                           : error::data_object_index_invalid;
}

template <class Block>
Step request_data_object(BlockCall<Block>& call, Block& block, const DataObjectUse& use)
{
    // Each Step::wait before the send leaves the state at requesting, so the next call tries again
    // and fills the request anew from the latches.
    if (!call.ready(check::initialised))
        return Step::wait;
    DataObjectRequest request(block.AxisLatch, block.DataObjectLockKey);
    if (!request)
        return Step::wait;
    if (const uint16_t error = fill(request, block))
        return call.fail(error);
    return request.send(use.subject, use.action, use.fb_id) ? call.go(waiting_for_manager, Step::wait)
                                                            : Step::wait;
}

template <class Block>
Step take_data_object_answer(BlockCall<Block>& call, Block& block, uint16_t error)
{
    const ServiceAnswer answer = data_object_answer(block.AxisLatch);
    if (answer != ServiceAnswer::done)
        return answer == ServiceAnswer::pending ? Step::wait : call.fail(error);
    if constexpr (std::is_same_v<Block, MC_KQ_DownloadParSequ_typ>) {
        McObj& object = call.object();
        // The result counts bytes: 20 bytes make 3 entries, and 5 bytes make none.
        const uint32_t entries = object.dataObjectRequest.result / bytes_of_sequence_entry;
        // Stored before the test for zero, so that a download without a whole entry also replaces
        // an older length. MC_KQ_InitParSequ then refuses this sequence.
        object.mcMod->sequenceLength[block.SequencePlace] = static_cast<uint16_t>(entries);
        if (entries == 0) // the length was less than that of one entry
            return call.fail(error);
    }
    return call.go(done_state);
}

template <class Block>
void run_data_object_block(Block& block, const DataObjectUse& use)
{
    run_block(block, {.fb_id = use.fb_id}, [&](BlockCall<Block>& call, Block&) {
        switch (block.State) {
        case idle_state: {
            const uint16_t error = latch_inputs(block);
            return error == 0 ? call.go(requesting) : call.fail(error);
        }
        case requesting: return request_data_object(call, block, use);
        default: return take_data_object_answer(call, block, use.error);
        }
    });
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitParTabObj(MC_KQ_InitParTabObj_typ* block)
{
    run_data_object_block(*block, {fb_id::MC_KQ_InitParTabObj, ncPAR_TABLE, ncDOWNLOAD,
                                   error::parameter_table_download_failed});
}

void MC_KQ_DownloadParSequ(MC_KQ_DownloadParSequ_typ* block)
{
    run_data_object_block(
        *block, {fb_id::MC_KQ_DownloadParSequ, ncPAR_SEQUENCE, ncDOWNLOAD, error::sequence_download_failed});
}

void MC_KQ_InitParSequ(MC_KQ_InitParSequ_typ* block)
{
    run_data_object_block(*block,
                          {fb_id::MC_KQ_InitParSequ, ncPAR_SEQUENCE, ncINIT, error::sequence_init_failed});
}
