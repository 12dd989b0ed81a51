/// Names travel from a user's record into a field of the manager. Neither need be terminated, and they differ in size.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace motion_library
{

/// Copies as much of a name as fits, and fills the rest of the field with at least one NUL.
template <size_t FieldSize, size_t NameSize>
void copy_name(char (&field)[FieldSize], const char (&name)[NameSize])
{
    const size_t length = strnlen(name, std::min(FieldSize - 1, NameSize));
    std::memcpy(field, name, length);
    std::memset(field + length, 0, FieldSize - length);
}

} // namespace motion_library
