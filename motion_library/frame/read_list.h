/// Reads several parameters of a drive in one go.
#pragma once

#include "requests.h"

#include <cstdint>
#include <initializer_list>

namespace motion_library
{

/// As `McNcaction`; the answer is `list_answer`. The caller holds the list lock until then, and the object lock now.
uint16_t read_parameters(DRX40AXIS_typ* axis, std::initializer_list<par_entry_address> parameters,
                         uint16_t fb_id);

} // namespace motion_library
