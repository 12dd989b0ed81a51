/// What the library keeps of an encoder whose counting range is smaller than the way of its axis. The position is
/// carried over power cycles in a record of the user program.
#pragma once

#include <cstdint>

struct EndlessPosition_typ;
struct EndlessPosDrxEnc_typ;

namespace motion_library
{

/// `EncoderData::direction` has this value for an encoder that counts backwards.
inline constexpr uint32_t counts_negative = 255;

/// The position data block of an encoder, as read from the drive.
struct EncoderData
{
    uint32_t fine;          ///< fraction of a count, in 1 / `fineRange`
    uint32_t count;         ///< absolute count
    int32_t position;       ///< drive units, when the block was taken
    uint32_t countingRange; ///< counts
    int32_t divisor;        ///< counts
    int32_t multiplier;     ///< drive units
    int32_t fineRange;
    uint32_t direction; ///< `counts_negative` or positive
    uint32_t reserved;
};

/// How the positions of an axis lie to those of its encoder, beyond the counting range of that. In drive units.
struct EncoderRelation
{
    uint32_t scaleDen; ///< 0 = not known
    uint32_t scaleNum; ///< units per count, reduced
    uint32_t countRange;
    int32_t rangeInt; ///< counting range: rangeInt + rangeFrac / scaleDen
    uint32_t rangeFrac;
    uint8_t rangeBeyondDint; ///< it does not fit a DINT
    uint32_t period;         ///< of the axis, when the next two were computed
    int32_t periodStepInt;   ///< the range modulo that period
    uint32_t periodStepFrac;
    uint32_t mark;           ///< tells a record with this encoder, its scale and this period from others
    int32_t periodOffsetInt; ///< actual position minus `endlessPosition`
    uint32_t periodOffsetFrac;
    int32_t endlessPosition; ///< these four are the contents of the user's record
    int32_t phaseInt;
    uint32_t phaseFrac;
    int32_t refOffset;
};

/// What has become of the position of an axis since the begin hook took it last. Blocks tell the hook, which takes it as soon as
/// the drive is homed.
enum NewPosition : uint8_t
{
    position_taken = 0,
    periods_moved = 1,   ///< the axis is where it was, but its periods lie elsewhere
    position_homed = 2,  ///< another one comes with a homing; how it lies to the encoder is not known
    position_related = 3 ///< another one, and `found` tells how it lies to the encoder
};

/// What the library keeps in order to follow the encoder of an axis beyond its counting range. `MC_Home` finds out how the
/// two lie to each other; the begin hook takes that over once the drive is homed, and alone writes the positions of a record.
struct AxisEndlessPosition
{
    float halfRange; ///< half the counting range, drive units
    EndlessPosition_typ* endlessRecordAddress;
    uint8_t endlessRecordValid;
    uint8_t newPosition; ///< one of `NewPosition`
    int32_t lastRefOffset;
    EncoderRelation followed; ///< of the begin hook
    EncoderRelation found;    ///< of `MC_Home`
    EncoderData encData;
    uint8_t homingModeDefault; ///< this and the next: the homing method that the axis started with
    uint8_t homingFlagDefault;
};

/// Whether the begin hook keeps the record of an encoder up to date.
enum EncoderFollowing : uint8_t
{
    encoder_left_alone = 0,
    encoder_followed = 1, ///< a homing has ended
    encoder_waits = 2 ///< it is followed again when its next homing fails without giving it another position
};

/// What the library keeps in order to follow one of the further encoders of a drive channel.
struct DrxEncEndless
{
    EndlessPosDrxEnc_typ* record;
    uint8_t valid;
    uint8_t active; ///< one of `EncoderFollowing`
    int64_t range;  ///< encoder units: range + rangeFrac / encData.divisor
    uint32_t rangeFrac;
    uint32_t mark;        ///< tells a record with this encoder and its scale from others
    uint16_t valueOffset; ///< place of the actual position in the channel's cyclic values
    int32_t lastPosition;
    int64_t endlessPosition;
    uint32_t refOffsetFrac;
    int32_t refOffset;
    EncoderData encData;
};

} // namespace motion_library
