#include "single_axis/position_records/axis_record.h"

#include "single_axis/position_records/encoder_range.h"
#include "single_axis/position_records/record_copies.h"
#include "state/library_records.h"

#include "error_numbers.h"
#include "function_block_ids.h"
#include "position_records.h"
#include "publish.h"

namespace motion_library
{

namespace
{

/// Stands in the record of an axis without an encoder: no fraction is as large. Another axis can't use the position.
constexpr uint32_t without_encoder = 0xFFFFFFFF;

/// After a homing without a record, it is not known how the axis lies to its encoder.
bool can_follow(const McObj& object)
{
    return !has_encoder(axis_of(object)) || object.endless.followed.scaleDen != 0;
}

void update_position(McObj& object)
{
    const DRX40AXIS_typ& axis = axis_of(object);
    EncoderRelation& encoder = object.endless.followed;
    if (!has_encoder(axis)) {
        encoder.endlessPosition = object.modulo.inside;
    } else if (encoder.period != 0) {
        encoder.endlessPosition = axis.status.position - encoder.periodOffsetInt;
        ModuloMT(encoder);
    } else if (encoder.rangeBeyondDint == 0) {
        encoder.endlessPosition = axis.status.position - encoder.refOffset;
        HandleEncoderOverflow(encoder);
    }
}

void store_record(McObj& object)
{
    const EncoderRelation& encoder = object.endless.followed;
    const bool has_fraction = has_encoder(axis_of(object));
    write_record(*object.endless.endlessRecordAddress,
                 {.endlessPosition = encoder.endlessPosition,
                  .phaseInt = encoder.phaseInt,
                  .phaseFrac = has_fraction ? encoder.phaseFrac | encoder.mark : without_encoder,
                  .refOffset = encoder.refOffset});
    object.endless.endlessRecordValid = 1;
}

/// Returns whether the position can be one of an axis with an encoder. It can't if the axis was simulated. Older records have no
/// mark: of them, this refuses most that belong to a longer period, or to one at all.
bool fits_encoder(const EndlessPosition_typ::Data& stored, uint32_t period)
{
    const auto lies_inside = [=](int32_t value) { return static_cast<uint32_t>(value) < period; };
    if (stored.phaseFrac == without_encoder)
        return false;
    return period != 0 ? lies_inside(stored.phaseInt) && lies_inside(stored.refOffset) : stored.phaseInt == 0;
}

/// Returns whether the position is that of an axis without an encoder. Older records have no mark of that.
bool was_without_encoder(const EndlessPosition_typ::Data& stored)
{
    const bool has_no_relation = stored.phaseInt == 0 && stored.phaseFrac == 0 && stored.refOffset == 0;
    return stored.phaseFrac == without_encoder || has_no_relation;
}

/// Somebody else wrote into the record.
void report_overwritten(McObj& object)
{
    writeNetTraceInfo(fb_id::MC_InitFunction << 16 | MC_TRC_FB_ERROR, &axis_of(object),
                      error::endless_position_overwritten);
}

} // namespace

void register_record(McObj& object, EndlessPosition_typ* record)
{
    AxisEndlessPosition& endless = object.endless;
    endless.endlessRecordValid = 0; // the begin hook leaves the record alone
    std::atomic_signal_fence(std::memory_order_seq_cst);
    endless.endlessRecordAddress = record;
    const bool valid = validate(*record);
    std::atomic_signal_fence(std::memory_order_seq_cst);
    endless.endlessRecordValid = valid;
}

bool is_record_behind(const McObj& object)
{
    const bool is_taken =
        published(object.endless.newPosition) == position_taken && object.initState == init_position_valid;
    return axis_of(object).homing.homed == 1 && !is_taken;
}

bool load_record(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.endlessRecordAddress == nullptr)
        return false;
    register_record(object, endless.endlessRecordAddress);
    if (endless.endlessRecordValid == 0)
        return false;
    const EndlessPosition_typ::Data& stored = endless.endlessRecordAddress->copy[0].data;
    if (!(has_encoder(axis_of(object)) ? fits_encoder(stored, object.modulo.period)
                                       : was_without_encoder(stored)))
        return false;
    endless.found.endlessPosition = stored.endlessPosition;
    endless.found.phaseInt = stored.phaseInt;
    endless.found.phaseFrac = stored.phaseFrac;
    endless.found.refOffset = stored.refOffset;
    return true;
}

void begin_endless_position(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    endless.followed = endless.found;
    endless.followed.periodOffsetInt = axis_of(object).status.position - endless.found.endlessPosition;
    endless.followed.periodOffsetFrac = 0;
    if (!has_encoder(axis_of(object)))
        endless.followed.scaleDen = 0; // a simulation may end
    update_position(object);
    store_record(object);
}

void forget_encoder(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.endlessRecordAddress != nullptr)
        *endless.endlessRecordAddress = {};
    endless.endlessRecordValid = 0;
    endless.followed.scaleDen = 0;
}

bool take_new_periods(McObj& object)
{
    if (published(object.endless.newPosition) != periods_moved)
        return false;
    replace_new_position(object, periods_moved, position_taken);
    EncoderRelation& encoder = object.endless.followed;
    if (encoder.scaleDen == 0)
        return true;
    const bool was_periodic = encoder.period != 0;
    relate_to_period(encoder, object.endless.encData, object.modulo.period);
    if (was_periodic != (encoder.period != 0)) {
        forget_encoder(object); // the record would mean something else now
    } else if (was_periodic) {
        encoder.phaseInt = 0;
        encoder.phaseFrac = 0;
        const int64_t place = object.modulo.actual - encoder.periodOffsetInt;
        encoder.refOffset = split_position(place - object.modulo.inside, encoder.period).inside;
    }
    return true;
}

void refresh_endless_position(McObj& object)
{
    AxisEndlessPosition& endless = object.endless;
    if (endless.endlessRecordValid == 0)
        return;
    const bool whole = is_whole(endless.endlessRecordAddress->copy[0]);
    if (!whole)
        report_overwritten(object);
    if (can_follow(object)) {
        update_position(object);
        store_record(object);
    } else if (!whole) {
        endless.endlessRecordValid = validate(*endless.endlessRecordAddress);
    }
}

} // namespace motion_library
