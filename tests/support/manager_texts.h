/// Reads the names and texts that are built into the manager.
#pragma once

#include "manager_tables.h"

#include <cstdint>
#include <cstring>
#include <string>

namespace test_support
{

template <class T>
T read(const uint8_t* at)
{
    T value;
    std::memcpy(&value, at, sizeof value);
    return value;
}

/// A row of `par_desc` or `errinf_desc`.
struct Descriptor
{
    uint16_t key;
    uint8_t type;
    uint8_t detail;
    bool operator==(const Descriptor&) const = default;
};

inline Descriptor descriptor(const uint8_t* table, size_t position)
{
    return read<Descriptor>(table + 2 + 4 * position);
}

/// Returns the length of the table when it does not have the key.
inline size_t position_of(const uint8_t* table, uint16_t key)
{
    size_t position = 0;
    while (position < read<uint16_t>(table) && descriptor(table, position).key != key)
        ++position;
    return position;
}

struct Text
{
    uint16_t number;
    std::string text;
    std::string info;
    bool operator==(const Text&) const = default;
};

/// Returns an empty text behind the end of the index.
inline Text text(const uint8_t* index, const uint8_t* pool, size_t position)
{
    if (position >= read<uint16_t>(index))
        return {};
    const uint8_t* record = index + 6 + 6 * position;
    const uint32_t place = read<uint32_t>(record + 2) & 0xFFFFFF;
    const char* text = reinterpret_cast<const char*>(pool + place);
    return {read<uint16_t>(record), text, record[5] ? text + record[5] : ""};
}

} // namespace test_support
