/// Drives with safety functions report their safety errors to the safety controller, which writes them into a log of its
/// own. Those that name an axis become errors of that axis, so that the motion application sees them like any other.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Binds the controller's safety log, once in the start. What stands in it already is not carried over.
void init_Custos_LogErr_To_AxStruct(global_block& manager);

/// Carries over what is new in the log; idle task.
void read_safety_logger(global_block& manager);

/// Numbers that the safety controller gives its errors, and those that the axes show; ordered by key.
struct safety_code_table
{
    struct translation
    {
        uint32_t key; ///< low byte of the code x 65536 + low word of the information
        uint16_t code;
        uint16_t reserved;
    };
    uint32_t count;
    translation entry[1]; ///< `count` of them
};

/// Returns the number that an axis shows for a safety error, or 0xFFFF when no table has it.
uint16_t Custos_error_new_from_table(const global_block& manager, uint8_t code, uint32_t info);

} // namespace nc_manager
