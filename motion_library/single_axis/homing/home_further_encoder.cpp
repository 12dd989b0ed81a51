// MC_KQ_HomeDrxEncoder: the drive homes the encoder by itself. It tells that it is done with one bit for each encoder,
// which a function block in the drive gathers in one value of the cyclic data.

#include "homing.h"

#include "frame/axis_request.h"
#include "frame/cyclic_data/setup_step.h"
#include "frame/cyclic_data/values.h"
#include "frame/service_request.h"
#include "frame/unit_conversion.h"
#include "single_axis/homing/home_bits.h"
#include "single_axis/position_records/encoder_data.h"
#include "single_axis/position_records/encoder_numbers.h"
#include "single_axis/position_records/further_encoder_record.h"

#include "function_block_ids.h"
#include "parameter_ids.h"
#include "position_records.h"

#include <algorithm>
#include <atomic>
#include <cmath>

namespace motion_library
{

namespace
{

// A restore passes loading_record, reading_encoder and waiting_for_encoder before starting, and is
// done after homing. The other modes go to starting first and may read the offset and the encoder
// data after the homing. The values taken from cyclic_setup belong to the shared set-up of the
// cyclic data, so the numbers here must keep clear of them.
enum State : uint8_t
{
    creating_block = 1,
    waiting_for_block = 2,
    reading_cyclic = cyclic_setup::read, ///< and the two states behind it
    loading_record = 9,
    starting = 10,
    waiting_for_start = 20,
    waiting_for_fresh_bit = 30,
    homing = 40,
    reading_offset = 50,
    waiting_for_offset = 60,
    reading_encoder = 80,
    waiting_for_encoder = 81
};

/// Parameters of an encoder, by its index. The virtual one has no position of its own.
struct EncoderParameters
{
    uint16_t start_homing;
    uint16_t homing_offset;
    uint16_t position;
};

// The row number is the encoder index. The zeros of the virtual encoder are not used: take_inputs
// clears its wish for the offset, and has_record is false for it.
constexpr EncoderParameters encoder_parameters[] = {
    {parid::virtual_encoder_command_start_homing_procedure, 0, 0},
    {parid::encoder1_command_start_homing_procedure, parid::encoder1_homing_offset,
     parid::encoder1_actual_position},
    {parid::encoder2_homing_start, parid::encoder2_homing_offset, parid::encoder2_actual_position},
    {parid::encoder3_command_start_homing_procedure, parid::encoder3_homing_offset,
     parid::encoder3_actual_position},
};

constexpr uint8_t virtual_encoder = 0;
constexpr uint8_t with_reference_pulse = 8;

struct HomeEncoder : BlockCall<MC_KQ_HomeDrxEncoder_typ>
{
    explicit HomeEncoder(MC_KQ_HomeDrxEncoder_typ& block)
        : BlockCall(block, {.fb_id = fb_id::MC_KQ_HomeDrxEncoder, .on_edge = OnEdge::wait})
    {}

    McMod& channel() const { return *object().mcMod; }
    DrxEncEndless& encoder() const { return channel().encoder[block.EncoderIndex]; }
    uint8_t& homings() const { return channel().encoderHomingCounter[block.EncoderIndex]; }
    const EncoderParameters& parameters() const { return encoder_parameters[block.EncoderIndex]; }
    uint8_t drive() const { return axis().hw_info.drive_type; }

    bool restores() const { return block.ModeLatch == home_mode::restore; }
    bool has_record() const { return block.EncoderIndex != virtual_encoder && encoder().record != nullptr; }
    bool simulated() const { return axis().simulation.mode != 0; }

    // Every homing that succeeds ends here, which makes the encoder followed again after begin or
    // wait_for_start has changed its mark.
    Step done()
    {
        encoder().active = encoder_followed;
        return go(done_state);
    }

    void empty_record()
    {
        *encoder().record = {};
        // With valid at 0, take_inputs refuses a restore from this record.
        encoder().valid = 0;
    }

    /// The encoder has its position still, unless the drive was lost when it had been asked for another one.
    void failed_in(uint8_t state)
    {
        // The mark is touched only while it is still encoder_waits and this block's homing is the
        // latest one. Otherwise wait_for_start has already decided, or the encoder belongs to a
        // newer homing.
        if (!has_axis() || encoder().active != encoder_waits || homings() != block.HomingNumber)
            return;
        // The homing command was sent but neither confirmed nor refused, so the drive may have
        // carried it out. A refusal shows as drive_error and leaves the old position in force.
        const bool may_be_elsewhere =
            !restores() && state == waiting_for_start && block.ErrorNumber != error::drive_error;
        encoder().active = may_be_elsewhere ? encoder_left_alone : encoder_followed;
        if (may_be_elsewhere && has_record())
            empty_record();
    }

    /// Another homing of the same encoder has begun.
    Step aborted()
    {
        // The mark of the encoder is left as it is, because it now belongs to the newer homing.
        report(MC_TRC_FB_INFO);
        return go(aborted_state);
    }
};

// ---- Inputs

/// What the drive is asked to do in each mode.
struct EncoderHoming
{
    uint8_t mode;
    uint8_t code;
    uint8_t bits;
};

// A mode without a row is rejected by take_inputs. Homing with a reference pulse is direct homing
// with one more bit, and a restore uses the code of the absolute encoder with an offset worked out
// from the record.
constexpr EncoderHoming encoder_homings[] = {
    {home_mode::direct, homing_mode::direct, 0},
    {home_mode::reference_pulse, homing_mode::direct, with_reference_pulse},
    {home_mode::absolute_encoder, homing_mode::absolute_encoder, 0},
    {home_mode::restore, homing_mode::absolute_encoder, 0},
};

/// Returns 0 or an error.
uint16_t take_inputs(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    if (!is_real(home.axis()))
        return error::axis_type_not_supported;
    const auto index = encoder_index(home.drive(), block.Encoder, EncoderUse::homing);
    const auto* way = std::ranges::find(encoder_homings, block.HomingMode, &EncoderHoming::mode);
    // The position is rounded to a whole number first, so 12.5 becomes 13, and one that does not
    // fit the drive's type is refused.
    if (!index || way == std::end(encoder_homings) ||
        !to_dint(std::round(block.Position), block.DrivePosition))
        return error::input_parameter_invalid;

    block.EncoderIndex = *index;
    block.ModeLatch = block.HomingMode;
    block.ModeCode = way->code;
    block.ModeBits = way->bits;
    block.OffsetLatch = block.ReferenceOffset;
    // The virtual encoder has no offset parameter, so a wish to read one is dropped without an
    // error.
    block.ReadOffsetLatch = block.EncoderIndex == virtual_encoder ? 0 : block.ReadHomingOffset;
    if (home.restores()) {
        if (!home.has_record() || home.encoder().valid == 0)
            return error::permanent_variable_invalid;
        // In simulation a restore becomes a direct homing to the recorded endless position, which
        // commanded_position supplies.
        if (home.simulated())
            block.ModeCode = homing_mode::direct;
    }
    return 0;
}

Step begin(HomeEncoder& home)
{
    if (const uint16_t error = take_inputs(home))
        return home.fail(error);
    // An encoder that had been left alone stays so. Failed_in reacts to encoder_waits only, so a
    // failure does not make such an encoder followed.
    if (home.encoder().active == encoder_followed)
        home.encoder().active = encoder_waits;
    // The new number makes an older homing of this encoder abort when it next compares. The
    // increment is atomic, so two blocks that begin at once get different numbers. The counter is
    // one byte and goes from 255 to 0, which does no harm to a test for equality.
    home.block.HomingNumber = ++std::atomic_ref(home.homings());
    return home.go(creating_block);
}

// ---- The function block in the drive

constexpr DriveBlockRow home_bits_block[] = {{DriveBlockKind::bit}};

Step create_block(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    ParameterList list = home.list();
    if (!list)
        return Step::wait;
    DriveBlocks blocks(block.AxisLatch, home.fb_id(), home_bits_block);
    // A booking that fails without an error number is tried again with the next call.
    if (const Booking booking = blocks.book(); !booking)
        return booking.error != 0 ? home.fail(booking.error) : Step::wait;
    block.DfxIndex = blocks.index(DriveBlockKind::bit);
    // When create returns false, nothing is wired or sent, and the cyclic data are set up right
    // away.
    if (!blocks.create(list, dfx::bit::mode))
        return home.go(reading_cyclic);
    wire_home_bits(list, blocks, home.drive());
    return home.send(list, ListKind::setup_no_shadows, waiting_for_block, with_drive_blocks);
}

Step read_cyclic(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    // The request is a local object, so it is built anew on each call in the three states of the
    // set-up. The offsets it points to lie in the block and in the encoder's data, where they
    // outlast the call.
    CyclicReadRequest request = read_request(home);
    request.newEdge = home.new_edge();
    request.entry[0] = {
        .parId = home_bits_parameter(block.DfxIndex), .size = 1, .valueOffset = &block.ValueOffset};
    // The position of the encoder is needed only for a record, so without one the gathered byte is
    // the sole entry.
    if (home.has_record())
        request.entry[1] = {
            .parId = home.parameters().position, .size = 4, .valueOffset = &home.encoder().valueOffset};
    return set_up_reading(home, request, home.restores() ? loading_record : starting);
}

/// Not earlier: a drive that starts clears what is known of its encoders.
Step load_encoder_record(HomeEncoder& home)
{
    load_record(home.encoder());
    // In simulation the encoder data are not read, since the recorded position is commanded
    // directly.
    return home.go(home.simulated() ? starting : reading_encoder);
}

// ---- The homing

struct __attribute__((packed)) HomingCommand
{
    // Packed, the fields take 4 + 1 + 1 = 6 bytes. Otherwise the struct would be padded to 8
    // bytes, and the value given to the list would have another size.
    int32_t position;
    uint8_t code;
    uint8_t bits;
};

// With an absolute encoder the number sent is an offset: the input ReferenceOffset, or for a
// restore the one that wait_for_encoder took from the record. In the other cases it is the
// position itself.
int32_t commanded_position(const HomeEncoder& home)
{
    if (home.restores() && home.simulated())
        return static_cast<int32_t>(home.encoder().endlessPosition);
    return home.block.ModeCode == homing_mode::absolute_encoder ? home.block.OffsetLatch
                                                                : home.block.DrivePosition;
}

Step start(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    ParameterList list = home.list();
    if (!list)
        return Step::wait;
    // Kept because wait_for_start needs the number that was sent. If the list does not go out and
    // this step runs again, commanded_position returns the same number.
    block.OffsetLatch = commanded_position(home);
    list.set(home.parameters().start_homing,
             HomingCommand{block.OffsetLatch, block.ModeCode, block.ModeBits});
    return home.send(list, ListKind::setup_no_shadows, waiting_for_start);
}

Step wait_for_start(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    const ListAnswer answer = home.take_answer();
    if (answer == ListAnswer::pending)
        return Step::wait;
    if (answer != ListAnswer::done)
        return home.fail(error::drive_error);
    // The time for the fresh bit counts from the confirmation of the drive, not from the sending
    // of the list.
    block.TimeStamp = p_nc_list->cycle_time_stamp;
    DrxEncEndless& encoder = home.encoder();
    // A restore keeps the encoder waiting, since its record remains valid. In the other modes the
    // old position is gone, and the encoder is left alone until done; a later failure leaves it
    // that way.
    encoder.active = home.restores() ? encoder_waits : encoder_left_alone;
    if (home.restores()) {
        encoder.lastPosition = block.OffsetLatch;
        // For an absolute encoder OffsetLatch is only the offset: 1000 with an encoder position of
        // 250 gives 1250. In simulation it is the whole position already, so nothing is added.
        if (!home.simulated())
            encoder.lastPosition += static_cast<int32_t>(CalculateAbsoluteEncoderPosition(encoder.encData));
    } else if (home.has_record()) {
        home.empty_record(); // until the homing has ended, no position is worth to be restored
    }
    return home.go(waiting_for_fresh_bit, Step::wait);
}

/// Returns nothing when the drive has restarted between two calls.
std::optional<uint8_t> home_bits(const HomeEncoder& home)
{
    return cyclic_value<uint8_t>(&home.axis(), home_bits_parameter(home.block.DfxIndex),
                                 home.block.ValueOffset);
}

bool is_homed(const HomeEncoder& home)
{
    // A missing value counts as not homed here; watch asks home_bits again to tell the two apart.
    return (home_bits(home).value_or(0) & home_bit(home.drive(), home.block.EncoderIndex)) != 0;
}

/// Time in which every record of the cyclic data has come once.
uint32_t refresh_time(const HomeEncoder& home)
{
    const CyclicDataArea& cyclic = home.channel().cyclic;
    const McObj& object = home.object();
    const uint8_t task_class =
        object.mcNode->ncModule->cyclic[object.ncObject->channel].from_drive.task_class;
    // The slower of the two cycles counts. With 2000 us, a divider of 2 and 3 records in use, a
    // full round takes 2000 * 2 * 3 = 12000 us.
    return std::max(object.netCycleUs, cycle_time_of(task_class)) * cyclic.cycleDivider * cyclic.recordsInUse;
}

/// The bit may still be that of the last homing.
Step wait_for_fresh_bit(HomeEncoder& home)
{
    // The unsigned difference stays right when the time stamp wraps: from 0xFFFFFFF0 to 0x10 it
    // gives 32 ticks.
    const uint32_t elapsed = p_nc_list->cycle_time_stamp - home.block.TimeStamp;
    // A bit that is not set cannot be left over from the last homing, so the block goes on at
    // once. A set bit counts only after a full round of the cyclic data, converted here from
    // microseconds to ticks.
    if (is_homed(home) && elapsed <= refresh_time(home) / p_nc_list->us_per_tick)
        return Step::wait;
    return home.go(homing);
}

Step watch(HomeEncoder& home)
{
    if (!is_homed(home))
        return home_bits(home) ? Step::wait : home.fail(error::connection_lost);
    // A record needs the homing offset even if the user did not ask for it, because begin_record
    // takes it later. A restore has its offset from the record already.
    const bool offset_wanted = home.block.ReadOffsetLatch == 1 || home.has_record();
    return home.restores() || !offset_wanted ? home.done() : home.go(reading_offset);
}

Step read_offset(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    const ServiceRequest offset = {
        .action = ncREAD, .par_id = home.parameters().homing_offset, .value = &block.HomingOffsetLatch};
    const ServiceStart start = send_service_request(block.AxisLatch, block.ListLockKey, offset, home.fb_id());
    return start == ServiceStart::accepted ? home.go(waiting_for_offset, Step::wait) : Step::wait;
}

Step wait_for_offset(HomeEncoder& home)
{
    const ServiceAnswer answer =
        take_service_answer(&home.axis(), home.block.ListLockKey, home.parameters().homing_offset);
    if (answer == ServiceAnswer::pending)
        return Step::wait;
    if (answer != ServiceAnswer::done)
        return home.fail(error::parameter_list_failed);
    // Position data are read only to begin a record, and not in simulation.
    return home.has_record() && !home.simulated() ? home.go(reading_encoder) : home.done();
}

// ---- Position data of the encoder

Step read_encoder(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    AxisRequest request(block.AxisLatch, block.ListLockKey);
    if (!request)
        return Step::wait;
    // The data block belongs to the axis and is shared, so it is filled only after the request has
    // been granted.
    nc_data_block& data = block.AxisLatch->data_block;
    data.block_par_id = parid::encoder_position_data_block;
    data.index1_par_id = parid::encoder_index_position_data_block;
    data.index1_value = block.EncoderIndex;
    data.index2_par_id = 0;
    // The transfer stops before the field reserved, so the drive does not write that field or
    // anything behind it.
    data.buffer_length = offsetof(EncoderData, reserved);
    data.buffer = &home.encoder().encData;
    const bool sent = request.send(ncDATA_BLOCK, ncREAD, nullptr, home.fb_id(), data.done, data.error);
    return sent ? home.go(waiting_for_encoder, Step::wait) : Step::wait;
}

Step wait_for_encoder(HomeEncoder& home)
{
    const nc_data_block& data = home.axis().data_block;
    // Both flags at 0 mean that the answer is still to come.
    if (data.done == 0 && data.error == 0)
        return Step::wait;
    DrxEncEndless& encoder = home.encoder();
    if (data.error != 0 || !scale_encoder(encoder))
        return home.fail(error::parameter_list_failed);
    // Given back before the way goes on, since a restore continues with start, which asks for a
    // list of its own.
    home.release_list();
    if (home.restores()) {
        if (!is_of_this_encoder(encoder)) {
            encoder.active = encoder_left_alone; // the record would become one of this encoder
            return home.fail(error::permanent_variable_invalid);
        }
        restore_position(encoder);
        // The restored offset replaces the one from the input, and start sends it as the offset of
        // the absolute encoder.
        home.block.OffsetLatch = encoder.refOffset;
        return home.go(starting);
    }
    // This relies on wait_for_offset having filled HomingOffsetLatch before.
    begin_record(encoder, home.block.HomingOffsetLatch);
    return home.done();
}

// ---- All states

Step run_home(HomeEncoder& home)
{
    MC_KQ_HomeDrxEncoder_typ& block = home.block;
    if (block.State == creating_block && !home.ready(check::initialised))
        return Step::wait;
    // What has begun is seen to its end, since the next homing builds on it.
    const bool sets_up = block.State == waiting_for_block || block.State == waiting_for_start ||
                         block.State == cyclic_setup::read_list ||
                         block.State == cyclic_setup::read_confirmation;
    // Idle_state is left out because its number is still that of the last run. Example: a block
    // with number 7 in waiting_for_start finds the counter at 8; it still takes the answer and
    // aborts in waiting_for_fresh_bit.
    if (block.State != idle_state && !sets_up && home.homings() != block.HomingNumber)
        return home.aborted();
    switch (block.State) {
    case idle_state: return begin(home);
    case creating_block: return create_block(home);
    case waiting_for_block: return home.after_list(reading_cyclic, error::parameter_list_failed);
    case cyclic_setup::read:
    case cyclic_setup::read_list:
    case cyclic_setup::read_confirmation: return read_cyclic(home);
    case loading_record: return load_encoder_record(home);
    case starting: return start(home);
    case waiting_for_start: return wait_for_start(home);
    case waiting_for_fresh_bit: return wait_for_fresh_bit(home);
    case homing: return watch(home);
    case reading_offset: return read_offset(home);
    case waiting_for_offset: return wait_for_offset(home);
    case reading_encoder: return read_encoder(home);
    default: return wait_for_encoder(home);
    }
}

} // namespace
} // namespace motion_library

void MC_KQ_HomeDrxEncoder(MC_KQ_HomeDrxEncoder_typ* block)
{
    using namespace motion_library;
    unless_idle(*block, [=] {
        HomeEncoder home(*block);
        // Taken before the run, because failed_in has to know in which state the call began, and
        // State holds error_state afterwards. The comparison below also makes sure that failed_in
        // runs only in the call that brings the error.
        const uint8_t state = block->State;
        home.run([&] { return run_home(home); });
        if (state != error_state && block->State == error_state)
            home.failed_in(state);
        // Copied after every run, so an offset that has been read shows at the output in the same
        // call in which the block gets done.
        block->HomingOffset = block->HomingOffsetLatch;
    });
}
