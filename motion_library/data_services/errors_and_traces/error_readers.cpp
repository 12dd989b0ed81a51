// The two blocks that show the errors of an object one after the other. Both live in the same circle: wait for a record,
// fetch its text, show it until it is acknowledged.

#include "axis_errors.h"

#include "data_services/errors_and_traces/error_texts.h"
#include "data_services/errors_and_traces/pending_records.h"
#include "frame/block_frame.h"
#include "frame/text_fields.h"

#include "function_block_ids.h"

#include <algorithm>

namespace motion_library
{

namespace
{

// Leads two blocks through the pending records of an axis, or for `records` also of the manager.
// `numbers` shows an error number and one total, `records` a whole record and a count for each
// kind. Both compare the record on display with `message.shown` at each call, and leave it when it
// has changed or their own acknowledgement was accepted. `end_record` then wipes the text and
// returns to `waiting_for_record`. Without a wish for text, `waiting_for_text` is skipped.
constexpr uint8_t waiting_for_record = 10;
constexpr uint8_t waiting_for_text = 20;
constexpr uint8_t showing_record = 30;

/// The whole state `waiting_for_text`.
template <class Block>
Step take_text(BlockCall<Block>& call, const nc_err_summary& summary, bool& shown)
{
    // An empty result means that the answer is still due. Zero means that the text has arrived,
    // and only then does `shown` tell the program that the record is complete.
    const std::optional<uint16_t> error = take_text_answer(summary, call.block.MessageLockKey);
    if (!error)
        return Step::wait;
    if (*error != 0)
        return call.fail(*error);
    shown = true;
    return call.go(showing_record, call.enabled() ? Step::wait : Step::next);
}

namespace numbers // MC_ReadAxisError
{

using Block = MC_ReadAxisError_typ;
using Call = BlockCall<Block>;

constexpr uint16_t fewest_columns = 4;
constexpr uint16_t usual_columns = 80;

// After `take_inputs` a name in the latch also implies a buffer with a length, so this one test is
// enough.
bool wants_text(const Block& block) { return block.NameLatch[0] != 0; }

/// Tells two records of one number apart, whose texts differ. The block has no room for a whole one.
uint16_t checksum_of(const nc_err_rec& record)
{
    // The stored and the compared value both pass through here, so leaving out the top bit does
    // not disturb the comparison.
    constexpr uint16_t kept_bits = 0x7FFF;
    return CalculateChecksum(&record, sizeof(record)) & kept_bits;
}

Step take_inputs(Call& call, Block& block)
{
    copy_name(block.NameLatch, block.DataObjectName);
    // No buffer is in use yet. The address is entered only when a request for text has been
    // accepted.
    block.DataAddressLatch = nullptr;
    const bool has_buffer = block.DataAddress != nullptr;
    if (!has_buffer && block.NameLatch[0] != 0)
        return call.fail(error::data_address_invalid);
    // Address and length must be given together or not at all; either one alone is refused.
    if (has_buffer != (block.DataLength != 0))
        return call.fail(error::input_parameter_invalid);
    // A buffer without a name falls back on the text module set for the axis. If that is empty
    // too, the start fails.
    if (has_buffer && block.NameLatch[0] == 0) {
        copy_name(block.NameLatch, call.object().errorTextModule);
        if (block.NameLatch[0] == 0)
            return call.fail(error::data_object_name_missing);
    }
    call.report(MC_TRC_FB_DONE);
    return call.go(waiting_for_record);
}

Step request_text(Call& call, Block& block)
{
    const nc_err_summary& summary = call.axis().message;
    ErrorTextConfig text = {.Format = summary.format,
                            .Columns = summary.columns,
                            .DataLength = block.DataLength,
                            .DataAddress = block.DataAddress};
    // The axis setting is kept if it is at least 4 and fits the buffer. Otherwise 80 columns are
    // used, or fewer in a small buffer: a setting of 0 gives 80 with 200 bytes and 50 with 50
    // bytes.
    if (text.Columns < fewest_columns || text.Columns > text.DataLength)
        text.Columns = std::min(usual_columns, text.DataLength);
    copy_name(text.DataObjectName, block.NameLatch);
    if (request_text_of_shown(call.axis().head, text, block.MessageLockKey, call.fb_id()) !=
        action_status::accepted)
        return Step::wait;
    // Latched only after acceptance, these two tell `end_record` which memory to wipe, even if the
    // inputs have changed by then.
    block.DataAddressLatch = text.DataAddress;
    block.DataLengthLatch = text.DataLength;
    return call.go(waiting_for_text, Step::wait);
}

Step wait_for_record(Call& call, Block& block)
{
    // The pulse is dropped only when the input is false again. While it is still held, the noted
    // edge stays and can acknowledge a record that turns up now.
    if (!block.Acknowledge)
        edge::take(block.AcknowledgeLatch); // a pulse that found no record is not for the next one
    const bool pending = block.AxisErrorCount != 0;
    // A copy is taken so that the number and the checksum come from the same reading of the
    // record.
    const nc_err_rec oldest = call.axis().message.shown;
    if (pending && oldest.number == 0)
        return Step::wait; // it is just being replaced by the next
    block.AxisErrorID = pending ? oldest.number : 0;
    // Having no error is a valid answer with the number 0. If text is wanted, `Valid` stays false
    // until `take_text` sets it.
    block.Valid = !pending || !wants_text(block);
    if (!pending)
        return Step::wait;
    block.RecordChecksum = checksum_of(oldest);
    return wants_text(block) ? request_text(call, block) : call.go(showing_record, Step::wait);
}

Step end_record(Call& call, Block& block, Step step)
{
    clear_text(block.DataAddressLatch, block.DataLengthLatch);
    block.AxisErrorID = 0;
    block.Valid = false;
    return call.go(waiting_for_record, step);
}

Step show_record(Call& call, Block& block)
{
    const nc_err_rec& oldest = call.axis().message.shown;
    // The number alone would not do: a following record with the same number but other details has
    // to be shown as a new one.
    const bool is_same = oldest.number == block.AxisErrorID && checksum_of(oldest) == block.RecordChecksum;
    if (block.AxisErrorCount == 0 || !is_same) {
        // The pulse was meant for the record that has gone. Left in the latch, it would
        // acknowledge the next one before the program has seen it.
        edge::take(block.AcknowledgeLatch); // another block has acknowledged it
        return end_record(call, block, Step::next);
    }
    // The command is sent only if an edge is waiting. If the manager does not accept it, the edge
    // stays in the latch and the next call tries again.
    if (!edge::waits(block.AcknowledgeLatch) ||
        McNcaction(&call.axis(), ncMESSAGE, ncACKNOWLEDGE, call.fb_id()) != action_status::accepted)
        return Step::wait;
    edge::take(block.AcknowledgeLatch);
    return end_record(call, block, Step::wait);
}

Step step(Call& call, Block& block)
{
    // The count is renewed before the state is looked at, so every state decides on the count of
    // this call.
    block.AxisErrorCount = pending_records(call.axis().message);
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case waiting_for_record: return wait_for_record(call, block);
    case waiting_for_text: return take_text(call, call.axis().message, block.Valid);
    default: return show_record(call, block);
    }
}

} // namespace numbers

namespace records // MC_KQ_ReadAxisError
{

using Block = MC_KQ_ReadAxisError_typ;
using Call = BlockCall<Block>;

// Used as an upper limit for `Mode`, which works only while the flags fill the lowest bits without
// a gap. The same holds for the formats below.
constexpr uint16_t all_modes = error_reading::with_text | error_reading::acknowledge_all;
constexpr uint16_t all_formats = text_format::terminated_lines | text_format::wrap_at_blanks;

const nc_user_head& reader_of(const Call& call)
{
    return call.has_axis() ? call.axis().head : p_mc_list->netGlobal->head;
}

const nc_err_summary& summary_of(const Call& call)
{
    return call.has_axis() ? call.axis().message : p_mc_list->netGlobal->message;
}

bool wants_text(const Block& block) { return (block.ModeLatch & error_reading::with_text) != 0; }

uint16_t error_of(const ErrorTextConfig& text)
{
    if (text.DataAddress == nullptr)
        return error::data_address_invalid;
    if (text.DataLength == 0)
        return error::data_length_too_low;
    // Zero columns are an error here, whereas `MC_ReadAxisError` replaces an unsuitable width by
    // itself.
    return text.Columns == 0 || text.Format > all_formats ? error::input_parameter_invalid : 0;
}

Step take_inputs(Call& call, Block& block)
{
    // A buffer left from an earlier run is given back before a new configuration is latched, and
    // also when the new inputs are refused.
    give_back_buffer(block.ConfigurationLatch);
    if (!call.has_axis() && !IsGlobalPointerAvailable(nc_object_type::manager))
        return call.fail(error::initialization_failed);
    block.ModeLatch = block.Mode;
    if (block.ModeLatch > all_modes)
        return call.fail(error::input_parameter_invalid);
    if (wants_text(block)) {
        const ErrorTextConfig text = block.Configuration;
        if (const uint16_t error = error_of(text))
            return call.fail(error);
        block.ConfigurationLatch = text;
    }
    block.AcknowledgesAll = false;
    // `Valid` says only that the block is working and its counts can be read. Whether there is a
    // record to read is told by `ErrorRecordValid`.
    block.Valid = true;
    call.report(MC_TRC_FB_DONE);
    return call.go(waiting_for_record);
}

/// Returns whether a record is pending.
bool show_counts(Block& block, const nc_err_summary& summary)
{
    block.FunctionErrorCount = summary.fb_errors;
    block.AxisErrorCount = summary.errors;
    block.AxisWarningCount = summary.warnings;
    return any(block.FunctionErrorCount, block.AxisErrorCount, block.AxisWarningCount);
}

Step request_text(Call& call, Block& block)
{
    ErrorTextConfig& text = block.ConfigurationLatch;
    const ErrorTextConfig given = block.Configuration;
    // The program may give another buffer for each record. The length is taken over only together
    // with a new address, a null address keeps the old buffer, and the format and columns stay
    // those of the start.
    if (given.DataAddress != nullptr && given.DataAddress != text.DataAddress) {
        text.DataAddress = given.DataAddress;
        text.DataLength = given.DataLength;
    }
    switch (request_text_of_shown(reader_of(call), text, block.MessageLockKey, call.fb_id())) {
    case action_status::accepted: return call.go(waiting_for_text, Step::wait);
    case action_status::busy: return Step::wait;
    default: return call.fail(error::input_parameter_invalid);
    }
}

Step wait_for_record(Call& call, Block& block)
{
    const nc_err_summary& summary = summary_of(call);
    // With nothing pending, the old record is cleared and a running acknowledgement of all ends,
    // so that later errors need a new pulse.
    if (!show_counts(block, summary)) {
        block.ErrorRecord = {};
        block.AcknowledgesAll = false;
        return Step::wait;
    }
    // The record is already visible while its text is being fetched; `ErrorRecordValid` follows
    // when the text is there.
    block.ErrorRecord = error_record_of(summary.shown);
    if (block.ErrorRecord.Number == 0)
        return Step::wait; // it is just being replaced by the next
    if (wants_text(block))
        return request_text(call, block);
    block.ErrorRecordValid = true;
    return call.go(showing_record, Step::wait);
}

Step end_record(Call& call, Block& block)
{
    // Only the text and the valid flag go here. The record itself is replaced or cleared by
    // `wait_for_record`.
    clear_text(block.ConfigurationLatch.DataAddress, block.ConfigurationLatch.DataLength);
    block.ErrorRecordValid = false;
    return call.go(waiting_for_record, Step::wait);
}

bool is_same(const ErrorRecord_typ& shown, const nc_err_rec& oldest)
{
    // Number, parameter and info decide. Two successive records that agree in all three are taken
    // for the same one.
    return shown.Number == oldest.number && shown.ParID == oldest.par_id && shown.Info == oldest.info;
}

Step show_record(Call& call, Block& block)
{
    const nc_err_summary& summary = summary_of(call);
    if (!show_counts(block, summary) || !is_same(block.ErrorRecord, summary.shown))
        return end_record(call, block); // another block has acknowledged it
    // A held input acknowledges one record only, because `AcknowledgeUsed` blocks it until the
    // input has been false. `AcknowledgesAll` passes by both conditions.
    if (!block.AcknowledgesAll && (!block.Acknowledge || block.AcknowledgeUsed))
        return Step::wait;
    switch (McNcaction(reader_of(call), ncMESSAGE, ncACKNOWLEDGE, call.fb_id())) {
    case action_status::accepted: break;
    case action_status::busy: return Step::wait;
    default: return call.fail(error::input_parameter_invalid);
    }
    block.AcknowledgeUsed = true;
    // With the mode flag set and records left, the following ones need no pulse: if three are
    // pending, one pulse takes the first, and the others are each shown and then acknowledged in
    // turn.
    block.AcknowledgesAll =
        (block.ModeLatch & error_reading::acknowledge_all) != 0 && pending_records(summary) != 0;
    return end_record(call, block);
}

Step step(Call& call, Block& block)
{
    switch (block.State) {
    case idle_state: return take_inputs(call, block);
    case waiting_for_record: return wait_for_record(call, block);
    case waiting_for_text: return take_text(call, summary_of(call), block.ErrorRecordValid);
    default: return show_record(call, block);
    }
}

} // namespace records

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_ReadAxisError(MC_ReadAxisError_typ* block)
{
    // The edge is noted before the step runs and in every state, so a short pulse is kept even
    // while the text is still awaited.
    edge::note(block->AcknowledgeLatch, block->Acknowledge);
    run_block(*block, {.fb_id = fb_id::MC_ReadAxisError, .lost_drive = LostDrive::ignored}, numbers::step);
    // The number and the count are cleared whenever the block is not busy, which includes the case
    // that it has failed.
    if (!block->Busy)
        block->AxisErrorID = block->AxisErrorCount = 0;
}

void MC_KQ_ReadAxisError(MC_KQ_ReadAxisError_typ* block)
{
    // Seeing the input false is what allows the next acknowledgement, so this has to happen before
    // the step tests it.
    if (!block->Acknowledge)
        block->AcknowledgeUsed = false;
    run_block(*block,
              {.fb_id = fb_id::MC_KQ_ReadAxisError,
               .lost_drive = LostDrive::ignored,
               .axis_input = AxisInput::or_all_axes},
              records::step, block->ErrorRecordValid);
    // A running block keeps its outputs. What follows clears the record and the counts after the
    // end, with or without an error.
    if (!has_ended(*block))
        return;
    block->ErrorRecord = {};
    block->FunctionErrorCount = block->AxisErrorCount = block->AxisWarningCount = 0;
    if (!block->Error) // beside an error the buffer may tell its reason
        give_back_buffer(block->ConfigurationLatch);
}
