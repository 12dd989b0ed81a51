/// Reads several parameters of a drive in one go.
#pragma once

#include "requests.h"

#include <cstdint>
#include <initializer_list>

namespace motion_library
{

/// Starts the reading, and returns what `McNcaction` returns; `list_answer` tells when the values are there. The caller
/// holds the list lock until then, and the object lock now.
uint16_t read_parameters(DRX40AXIS_typ* axis, std::initializer_list<par_entry_address> parameters,
                         uint16_t fb_id);

/// Passes the gate, takes the locks and sends the list; parameters of drive blocks may be among its entries. Returns
/// whether it is on its way: the list lock then stays held until `list_answer` has come, and the manager writes the values
/// to their addresses. Else nothing is held, and the block tries again in its next call. A list holds ten parameters.
[[nodiscard]] bool send_read_list(DRX40AXIS_typ* axis, uint8_t& list_key,
                                  std::initializer_list<par_entry_address> parameters, uint16_t fb_id);

} // namespace motion_library
