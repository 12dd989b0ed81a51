// The blocks that download and save cam profiles: each latches its inputs, sends one request and waits for the answer.

#include "cam/profiles/cam_transfers.h"
#include "cam/profiles/polynomials.h"
#include "frame/block_frame.h"

#include "cam_download.h"
#include "function_block_ids.h"

#include <cstring>

namespace motion_library
{
namespace
{

using FromMemory = MC_KQ_DownloadCamProfileData_typ;
using ByName = MC_KQ_DownloadCamProfileObj_typ;
using TableSelect = MC_CamTableSelect_typ;
using Save = MC_KQ_SaveCamProfileObj_typ;

// Kept in `State` between calls, beside `idle_state` and `done_state`. The save block uses the
// same two steps as the downloads.
enum TransferState : uint8_t
{
    sending = 1,
    waiting_for_answer
};

/// The cam automat runs only the profiles up to this index.
constexpr uint8_t last_coupling_index = 14;

// Index 0 is refused; `DownloadCam` returns 0 for "no download done in this call", so it can't be
// an index as well.
bool is_cam_index(uint16_t index) { return index >= 1 && index <= cam_profiles; }

// Each download block takes its inputs, which returns 0 or an error, and says what it has taken.

uint16_t take_inputs(FromMemory& block)
{
    // The bit is cleared before the range check: 0x8005 is taken as 5, while 0x8000 becomes 0 and
    // is refused.
    constexpr uint16_t ignored_bit = 0x8000;
    // Only the address is latched, not the profile behind it. The caller's data has to stay in
    // place at least until the request has been accepted.
    block.DataLatch = block.DataAddress;
    block.IndexLatch = block.Index & ~ignored_bit;
    if (block.DataLatch == nullptr)
        return error::data_address_invalid;
    if (!is_cam_index(block.IndexLatch))
        return error::data_object_index_invalid;
    // This reads through the pointer, so it has to come after the null check.
    return has_valid_polynomial_count(*block.DataLatch) ? 0 : error::cam_polynomial_count_invalid;
}

// Built from the latches alone, so a request that is repeated in a later call is the same even if
// the inputs have changed since.
CamDownload download_of(const FromMemory& block)
{
    return {nullptr, block.DataLatch, block.PeriodicLatch, static_cast<uint8_t>(block.IndexLatch)};
}

uint16_t take_inputs(ByName& block)
{
    // Copies the full width of the latch whatever the length of the name, so the check below sees
    // the text that is sent later.
    std::memcpy(block.NameLatch, block.DataObjectName, sizeof block.NameLatch);
    block.IndexLatch = block.Index;
    if (!is_cam_name(block.NameLatch))
        return error::cam_name_missing;
    return is_cam_index(block.IndexLatch) ? 0 : error::data_object_index_invalid;
}

CamDownload download_of(const ByName& block)
{
    return {block.NameLatch, nullptr, block.PeriodicLatch, static_cast<uint8_t>(block.IndexLatch)};
}

uint16_t take_inputs(TableSelect& block)
{
    std::memcpy(block.NameLatch, block.CamTable, sizeof block.NameLatch);
    return is_cam_name(block.NameLatch) ? 0 : error::cam_name_missing;
}

// This block has no index input. It passes the bounds 1 and 14 instead of one index, and learns
// the index used from the answer.
CamDownload download_of(const TableSelect& block)
{
    return {block.NameLatch, nullptr, block.PeriodicLatch, 1, last_coupling_index};
}

// The steps common to the three download blocks; the overloads of `take_inputs` and `download_of`
// supply what differs. `index` is handed on to the answer call only, so it keeps the caller's 0 in
// the earlier steps.
template <class Block>
Step download_step(BlockCall<Block>& call, Block& block, uint8_t& index)
{
    switch (block.State) {
    case idle_state:
        block.PeriodicLatch = block.Periodic;
        if (const uint16_t failure = take_inputs(block))
            return call.fail(failure);
        return call.go(sending);

    case sending:
        switch (send_cam_download(&call.axis(), block.DataObjectLockKey, download_of(block), call.fb_id())) {
        case DownloadStart::accepted: return call.go(waiting_for_answer, Step::wait);
        // `State` stays at `sending`, so the next call tries again with the same latches.
        case DownloadStart::later: return Step::wait;
        default: return call.fail(error::cam_download_failed);
        }

    default:
        switch (take_cam_download_answer(&call.axis(), block.DataObjectLockKey, index)) {
        case ServiceAnswer::pending: return Step::wait;
        case ServiceAnswer::done: return call.go(done_state);
        default: return call.fail(error::cam_download_failed);
        }
    }
}

/// Returns the index in the call in which the download is done, else 0.
template <class Block>
uint8_t DownloadCam(Block& block, uint16_t fb_id)
{
    uint8_t index = 0;
    run_block(block, {.fb_id = fb_id, .always_checked = check::ready},
              [&index](BlockCall<Block>& call, Block&) { return download_step(call, call.block, index); });
    return index;
}

/// Returns the decimal digits as hexadecimal ones.
uint32_t dec2hex(uint16_t value) { return value == 0 ? 0 : dec2hex(value / 10) << 4 | value % 10; }

uint16_t take_inputs(Save& block)
{
    // Four decimal digits at most, so that the converted version fits in 16 bits: 1234 becomes
    // 0x1234 and 9999 becomes 0x9999.
    constexpr uint16_t highest_version = 9999;
    std::memcpy(block.NameLatch, block.DataObjectName, sizeof block.NameLatch);
    block.DataLatch = block.DataAddress;
    block.VersionLatch = block.Version;
    if (!IsGlobalPointerAvailable(ncDATA_MODULE_SERVICE))
        return error::initialization_failed;
    if (block.DataLatch == nullptr)
        return error::data_address_invalid;
    if (block.VersionLatch > highest_version)
        return error::input_parameter_invalid;
    return has_valid_polynomial_count(*block.DataLatch) ? 0 : error::cam_polynomial_count_invalid;
}

Step show_save_answer(BlockCall<Save>& call, Save& block)
{
    const SaveAnswer answer = take_cam_save_answer(block.DataModuleLockKey);
    if (answer.state == ServiceAnswer::pending)
        return Step::wait;
    if (answer.state == ServiceAnswer::done) {
        block.Ident = answer.ident;
        return call.go(done_state);
    }
    // The record is filled before `GetErrorType` gets it, and before the block fails with an error
    // that refers to it.
    block.ErrorRecord = {.Number = answer.error.number, .Info = answer.error.info};
    GetErrorType(block.ErrorRecord);
    return call.fail(error::see_error_record);
}

Step SaveDatModFun(BlockCall<Save>& call, Save& block)
{
    switch (block.State) {
    case idle_state:
        if (const uint16_t failure = take_inputs(block))
            return call.fail(failure);
        return call.go(sending);

    case sending:
        // A request that is not taken leaves the state as it is and is repeated in the next call.
        if (!send_cam_save(block.DataModuleLockKey, block.NameLatch, *block.DataLatch,
                           dec2hex(block.VersionLatch), call.fb_id()))
            return Step::wait;
        return call.go(waiting_for_answer, Step::wait);

    default: return show_save_answer(call, block);
    }
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_DownloadCamProfileData(MC_KQ_DownloadCamProfileData_typ* block)
{
    DownloadCam(*block, fb_id::MC_KQ_DownloadCamProfileData);
}

void MC_KQ_DownloadCamProfileObj(MC_KQ_DownloadCamProfileObj_typ* block)
{
    DownloadCam(*block, fb_id::MC_KQ_DownloadCamProfileObj);
}

void MC_CamTableSelect(MC_CamTableSelect_typ* block)
{
    const uint8_t index = DownloadCam(*block, fb_id::MC_CamTableSelect);
    // The index is nonzero only in the call that finishes the download. If that gives 3, later
    // calls return 0, but `Done` holds the 3 in the output; once `Done` falls, 0 is written.
    if (index != 0 || !block->Done)
        block->CamTableID = index;
}

void MC_KQ_SaveCamProfileObj(MC_KQ_SaveCamProfileObj_typ* block)
{
    run_block(*block, {.fb_id = fb_id::MC_KQ_SaveCamProfileObj}, SaveDatModFun);
    // Runs after the block, since it goes by the `Done` and `Error` of this call: `Ident` lasts as
    // long as `Done`, and the error record as long as `Error`.
    if (!block->Done)
        block->Ident = 0;
    if (!block->Error)
        block->ErrorRecord = {};
}
