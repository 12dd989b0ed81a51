/// The cyclic data of a drive channel: which parameters the drive sends and takes in every network cycle, and where
/// their values lie.
///
/// The drive sends one *record* of values a cycle, the one that the controller asked for in its last data. The first
/// write slot carries that wish.
#pragma once

#include <cstdint>

namespace motion_library
{

/// Size of the cyclic data of one kind of drive interface.
struct McCycLayout
{
    uint8_t records;
    uint8_t recordBytes;
    uint8_t recordStride;   ///< bytes of a record in the value area
    uint8_t recordEntries;  ///< a record has so many entries at most
    uint8_t oneByteEntries; ///< so many of them may have one byte
    uint8_t twoByteEntries; ///< so many of them may have two bytes
    uint8_t readSlots;
    uint8_t reserved_7;
    uint8_t writeBytes;
    uint8_t writeSlots;
    uint8_t reserved_10[2];
};
static_assert(sizeof(McCycLayout) == 12);

inline constexpr int most_records = 16;
inline constexpr int most_read_slots = 192;
inline constexpr int most_write_slots = 10;
inline constexpr int most_write_bytes = 30;
inline constexpr int value_area_bytes = 640;
/// The marks of `cyclic_mark` come round after so many cycles. It is a prime, because a block whose task class lasts a
/// multiple of it would see the same mark in every call.
inline constexpr int cyclic_marks = 251;

/// A parameter that the drive sends.
struct CyclicReadSlot
{
    uint16_t parId;        ///< 0 = free
    uint16_t recordOffset; ///< of the value in the drive's record
    uint16_t valueOffset;  ///< of the value in the value area
    uint8_t size;          ///< 1, 2 or 4 bytes
    uint8_t valid;         ///< the drive has confirmed the slot; it stays where it is from then on
    uint8_t countsRecord;  ///< this slot raised `recordsInUse`
    uint8_t reserved[3];
    void* destination; ///< variable of the user program, 0 = none
};
static_assert(sizeof(CyclicReadSlot) == 16);

/// A parameter that the drive takes.
struct CyclicWriteSlot
{
    uint16_t parId; ///< 0 = free
    uint8_t valid;
    uint8_t reserved;
    uint32_t offset;    ///< of the value in the data to the drive
    const void* source; ///< variable of the user program, 0 = `value`
    uint8_t value[4];
};
static_assert(sizeof(CyclicWriteSlot) == 16);

/// How much of one record is taken.
struct RecordUse
{
    uint8_t oneByte; ///< this and the next two count the entries of each size
    uint8_t twoByte;
    uint8_t fourByte;
    uint8_t bytes;

    int entries() const { return oneByte + twoByte + fourByte; }
};

/// Which record was asked for with which sequence number.
struct RecordRequest
{
    uint16_t sequence;
    uint8_t record;
    uint8_t reserved;
};

/// How far the begin hook has set up the cyclic data of a channel.
enum class CyclicSetup : uint8_t
{
    none = 0,
    done = 1, ///< the record selector works: further slots may be set up
    running = 2
};

/// All cyclic data of one drive channel: the slots, the values that have arrived, and the requests that are open.
struct CyclicDataArea
{
    uint8_t selectorSlot; ///< write slot of the record selector: 0, also its place in the data
    uint8_t selectorValid;
    uint8_t fromDriveBytes; ///< room of a record
    alignas(4) uint8_t values[value_area_bytes];
    CyclicReadSlot readSlot[most_read_slots]; ///< those of a record stand together, filled from the front
    RecordUse record[most_records];
    uint16_t ringWrite;
    uint16_t ringRead;
    RecordRequest ring[16];
    CyclicSetup cyclicConfigured;
    uint8_t readAllocations;
    uint8_t recordsInUse;
    uint8_t nextRecord;
    uint8_t lastSent; ///< this and the next are sequence numbers of frames
    uint8_t lastAnswered;
    uint8_t sentMark;         ///< counts like `lastSent`, but comes round after `cyclic_marks`
    uint8_t confirmationMark; ///< `sentMark` when the drive had taken the newest slots
    uint8_t lastRecord;
    uint8_t cycleDivider; ///< packing runs in every n-th call
    uint8_t dividerCountdown;
    uint8_t toDriveBytes;
    uint8_t byteMap[most_write_bytes]; ///< size of the value that begins here, 0 = free
    CyclicWriteSlot writeSlot[most_write_slots];
    uint8_t writeSlotsInUse;
};

} // namespace motion_library
