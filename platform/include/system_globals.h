/// The record that the operating system shares with its modules: its version, the kind of target and the list of
/// NC elements.
#pragma once

#include <cstddef>

#include "status_numbers.h"

namespace platform
{
inline constexpr uint16_t simulated_target = 3; ///< `SystemGlobals::targetKind`
}

struct SystemGlobals
{
    char version[4]; ///< "A460", not terminated
    uint8_t reserved_4[10];
    uint16_t targetKind; ///< `platform::simulated_target` or another
    uint32_t ncElements; ///< address of the first element of the NC list, 0 = empty
    uint8_t reserved_20;
    uint8_t serviceMode;
    uint8_t reserved_22[42];
};
static_assert(offsetof(SystemGlobals, targetKind) == 14 && offsetof(SystemGlobals, ncElements) == 16);
static_assert(offsetof(SystemGlobals, serviceMode) == 21 && sizeof(SystemGlobals) == 64);

extern "C" {

/// Returns the address of the word that holds the record's address.
uint32_t* GetRpsAnchorAddress(uint32_t zero);

} // extern "C"
