/// A multi-axis trace as a text for charts and spreadsheets.
#pragma once

#include "failed.h"
#include "network/trace/multi_axis_trace.h"

#include <cstdint>
#include <span>

namespace nc_manager
{

/// Writes the text file that the user has asked for. `data` = the whole trace as it is saved in binary form. Returns
/// true when it fails, see `trace.error`.
Failed mutrc_convert_bin_to_text_file(const global_block& manager, multi_axis_trace& trace,
                                      std::span<const uint8_t> data);

/// One recorded value; `type` as a recorder tells it. The values of an unknown type are shown as 0.
inline constexpr size_t longest_value_text = 340;
void ParIdTrace_GetParDatString(char (&text)[longest_value_text], uint8_t type, const void* value);

} // namespace nc_manager
