/*
 * Keeps an axis position continuous while the encoder's counting range wraps round, and mirrors it
 * in a record from which it can be loaded again. register_record ties a record to the axis,
 * load_record takes its values over, and refresh_endless_position recalculates the position and
 * writes it back. They share object.endless, where endlessRecordValid decides whether a refresh
 * touches the record, and fractions count in 1/scaleDen. A refresh corrects by one range at most,
 * so it has to run at least once per range.
 */
#include "single_axis/homing/endless_position.h"

#include "single_axis/homing/encoder_position.h"
#include "single_axis/homing/position_record.h"
#include "single_axis/homing/position_restore.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "position_records.h"

namespace motion_library
{

namespace
{

/// After a homing without a record, the encoder's range is not known yet.
bool can_follow(const McObj& object) { return !has_encoder(axis_of(object)) || object.endless.scaleDen != 0; }

/// The position has been set, or is in another period: it belongs to the present place of the encoder.
void follow_periods(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    const bool was_periodic = endless.period != 0;
    // was_periodic has to be read before this call, as the comparison below needs the state from
    // before and after it.
    relate_to_period(object, endless.scaleDen);
    if (was_periodic != (endless.period != 0)) {
        forget_encoder(object); // the record would mean something else now
    } else if (was_periodic) {
        endless.phaseInt = 0;
        endless.phaseFrac = 0;
        const int64_t encoder = axis_of(object).status.position - endless.periodOffsetInt;
        // Chooses the offset so that offset plus place in the period matches the encoder again.
        // With a period of 360, the encoder at 1000 and the axis at 100, the remaining 900 leave
        // 180 within the period; 180 + 100 = 280 is also where 1000 lies.
        endless.refOffset = split_position(encoder - object.modulo.inside, endless.period).inside;
    }
}

void update_position(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    AxisEndlessPosition& endless = object.endless;
    // Without an encoder there are no ranges to count, so the place in the period is the whole
    // result. If rangeBeyondDint is set and there is no period, no branch applies and the position
    // stays as it was.
    if (!has_encoder(axis)) {
        endless.endlessPosition = object.modulo.inside;
    } else if (object.modulo.period != 0) {
        endless.endlessPosition = axis.status.position - endless.periodOffsetInt;
        ModuloMT(object);
    } else if (endless.rangeBeyondDint == 0) {
        endless.endlessPosition = axis.status.position - endless.refOffset;
        HandleEncoderOverflow(object);
    }
}

/// Returns whether the position can be one of this axis. It can't in most cases if the period was longer, or there was one.
bool fits_period(const EndlessPosition_typ::Data& stored, uint32_t period)
{
    // The cast checks both ends at once: -1 becomes 4294967295, which is not below any period.
    const auto lies_inside = [=](int32_t value) { return static_cast<uint32_t>(value) < period; };
    return period != 0 ? lies_inside(stored.phaseInt) && lies_inside(stored.refOffset) : stored.phaseInt == 0;
}

/// Somebody else wrote into the record.
void report_overwritten(McObj& object)
{
    writeNetTraceInfo(fb_id::MC_InitFunction << 16 | MC_TRC_FB_ERROR, &axis_of(object),
                      error::endless_position_overwritten);
}

void refresh_record(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    // Has to be read before store_record writes the record anew. Damage is only reported here,
    // since the values in object.endless replace the contents if the axis can be followed.
    const bool whole = is_whole(endless.endlessRecordAddress->copy[0]);
    if (!whole)
        report_overwritten(object);
    if (endless.periodsMoved != 0 && endless.scaleDen != 0)
        follow_periods(object);
    // Asked only after follow_periods, which may have forgotten the encoder and set scaleDen to 0.
    // An axis with an encoder then leaves its cleared record unwritten.
    if (can_follow(object)) {
        update_position(object);
        store_record(object);
    } else if (!whole) {
        // There are no values to write, so the record itself has to prove usable; otherwise later
        // refreshes pass it by.
        endless.endlessRecordValid = validate(*endless.endlessRecordAddress);
    }
}

} // namespace

void register_record(McObj& object, EndlessPosition_typ* record)
{
    AxisEndlessPosition& endless = object.endless;
    endless.endlessRecordValid = 0; // the begin hook leaves the record alone
    // Keeps the compiler from moving the new address ahead of the cleared flag. It orders the
    // steps for code that interrupts this thread, not for another core.
    std::atomic_signal_fence(std::memory_order_seq_cst);
    endless.endlessRecordAddress = record;
    const bool valid = validate(*record);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    // Set last, so that the flag doesn't vouch for a record whose check is still running.
    endless.endlessRecordValid = valid;
}

bool load_record(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.endlessRecordAddress == nullptr)
        return false;
    // Registering the same record again repeats its check, so a flag from earlier is not relied
    // on.
    register_record(object, endless.endlessRecordAddress);
    if (endless.endlessRecordValid == 0)
        return false;
    const EndlessPosition_typ::Data& stored = endless.endlessRecordAddress->copy[0].data;
    // object.modulo.period must be set by now. The values are taken over only after this test, so
    // a refused record leaves the position, phase and offset in object.endless as they were.
    if (has_encoder(axis_of(object)) && !fits_period(stored, object.modulo.period))
        return false;
    endless.endlessPosition = stored.endlessPosition;
    endless.phaseInt = stored.phaseInt;
    endless.phaseFrac = stored.phaseFrac;
    endless.refOffset = stored.refOffset;
    return true;
}

void store_record(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    // The address must not be null here; unlike forget_encoder, this function doesn't test it.
    write_record(*endless.endlessRecordAddress, {.endlessPosition = endless.endlessPosition,
                                                 .phaseInt = endless.phaseInt,
                                                 .phaseFrac = endless.phaseFrac,
                                                 .refOffset = endless.refOffset});
    endless.endlessRecordValid = 1;
}

void forget_encoder(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.endlessRecordAddress != nullptr)
        *endless.endlessRecordAddress = {};
    endless.endlessRecordValid = 0;
    // A scaleDen of 0 marks the range as unknown, which makes can_follow refuse an axis with an
    // encoder.
    endless.scaleDen = 0;
}

void refresh_endless_position(McObj& object)
{
    if (object.endless.endlessRecordValid != 0)
        refresh_record(object);
    // Set even without a valid record: it tells that the refresh has run, not that a position was
    // stored.
    object.endless.endlessRefreshed = 1;
}

void step_phase(McObj& object, int ranges)
{
    AxisEndlessPosition& endless = object.endless;
    const int64_t period = object.modulo.period;
    // Held in 64 bits so that the sum can't overflow before it is brought back into the period.
    int64_t phase = endless.phaseInt;
    if (ranges > 0)
        phase +=
            endless.periodStepInt + add_fraction(endless.phaseFrac, endless.periodStepFrac, endless.scaleDen);
    else if (ranges < 0)
        phase -= endless.periodStepInt +
                 subtract_fraction(endless.phaseFrac, endless.periodStepFrac, endless.scaleDen);
    // One correction is enough as long as a step is shorter than the period. With a period of 360,
    // 300 + 100 gives 400 and then 40; backwards, 40 - 100 gives -60 and then 300.
    if (phase >= period)
        phase -= period;
    else if (phase < 0)
        phase += period;
    endless.phaseInt = static_cast<int32_t>(phase);
}

void step_reference(McObj& object, int ranges)
{
    // phaseFrac holds the fraction of refOffset here, as an axis without a period has no phase.
    // With a range of 1000 1/3 units, three steps from a zero fraction add 1000, 1000 and 1001.
    AxisEndlessPosition& endless = object.endless;
    if (ranges > 0)
        endless.refOffset +=
            endless.rangeInt + add_fraction(endless.phaseFrac, endless.rangeFrac, endless.scaleDen);
    else if (ranges < 0)
        endless.refOffset -=
            endless.rangeInt + subtract_fraction(endless.phaseFrac, endless.rangeFrac, endless.scaleDen);
}

void ModuloMT(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    // The offset and the phase must move with the position, or the next refresh would find the
    // same overrun again. With a range of 1000 and an offset of 1000, a status position of 2005
    // gives 1005; it becomes 5 and the offset 2000.
    if (endless.endlessPosition >= endless.rangeInt) {
        endless.endlessPosition -= endless.rangeInt;
        endless.periodOffsetInt +=
            endless.rangeInt + add_fraction(endless.periodOffsetFrac, endless.rangeFrac, endless.scaleDen);
        step_phase(object, 1);
    } else if (endless.endlessPosition < 0) {
        endless.endlessPosition += endless.rangeInt;
        endless.periodOffsetInt -= endless.rangeInt + subtract_fraction(endless.periodOffsetFrac,
                                                                        endless.rangeFrac, endless.scaleDen);
        step_phase(object, -1);
    }
}

void HandleEncoderOverflow(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    // update_position subtracts refOffset at each refresh, so moving it makes the correction last.
    // With a range of 1000 and an offset of 0, 1005 becomes 5 with an offset of 1000, and -3
    // becomes 997 with an offset of -1000.
    if (endless.endlessPosition >= endless.rangeInt) {
        endless.endlessPosition -= endless.rangeInt;
        step_reference(object, 1);
    } else if (endless.endlessPosition < 0) {
        endless.endlessPosition += endless.rangeInt;
        step_reference(object, -1);
    }
}

} // namespace motion_library
