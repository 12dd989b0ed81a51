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

/// What `MC_Home` has done to the position of an axis since the begin hook took it last.
enum NewPosition : uint8_t
{
    homing_begun = 1, ///< the record still has the position before
    homing_ended = 2,
    restored_from_record = 3
};

/// What the library keeps in order to follow the encoder of an axis beyond its counting range.
struct AxisEndlessPosition
{
    float halfRangeUser; ///< half the counting range, user units
    EndlessPosition_typ* endlessRecordAddress;
    uint8_t endlessRecordValid;
    uint8_t rangeBeyondDint; ///< the range in drive units does not fit a DINT
    uint8_t homedByFb;       ///< a homing has ended, and the begin hook has not taken its position yet
    uint8_t newPosition;     ///< `NewPosition` or 0
    uint8_t periodsMoved;    ///< the periods of the axis lie elsewhere, and the record has not followed yet
    int32_t rangeInt;        ///< counting range, drive units: rangeInt + rangeFrac / scaleDen
    uint32_t rangeFrac;
    uint32_t period;       ///< of the axis, when the next two were computed
    int32_t periodStepInt; ///< the range modulo that period
    uint32_t periodStepFrac;
    uint32_t countRange;
    uint32_t scaleNum; ///< drive units per count, reduced
    uint32_t scaleDen;
    int32_t periodOffsetInt; ///< actual position minus `endlessPosition`
    uint32_t periodOffsetFrac;
    int32_t lastRefOffset;
    int32_t endlessPosition; ///< these four are the contents of the user's record
    int32_t phaseInt;
    uint32_t phaseFrac;
    int32_t refOffset;
    EncoderData encData;
    uint8_t endlessRefreshed;  ///< set by the begin hook whenever it refreshed the position
    uint8_t homingModeDefault; ///< this and the next: the homing method that the axis started with
    uint8_t homingFlagDefault;
};

/// What the library keeps in order to follow one of the further encoders of a drive channel.
struct DrxEncEndless
{
    EndlessPosDrxEnc_typ* record;
    uint8_t valid;
    uint8_t active; ///< a homing of the encoder finished: the begin hook keeps the record up to date
    int64_t range;  ///< encoder units: range + rangeFrac / encData.divisor
    uint32_t rangeFrac;
    uint16_t valueOffset; ///< place of the actual position in the channel's cyclic values
    int32_t lastPosition;
    int64_t endlessPosition;
    uint32_t refOffsetFrac;
    int32_t refOffset;
    EncoderData encData;
};

} // namespace motion_library
