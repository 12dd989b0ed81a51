/// Turns what a drive tells of a component into the texts that people know it by.
#pragma once

#include "core/state/manager_records.h"

namespace nc_manager
{

/// Completes the component under way and stores its texts in the node's hardware record. An absent card or motor leaves
/// the record as it is.
void DrxHwInfo_TreatData(drive_node& node);

/// Writes product code and serial number as one text; "-" without a product code.
void write_serial_text(char (&text)[20], uint32_t product_code, uint32_t serial_number);

/// Writes two characters, or none when the revision was never written.
void write_revision_text(char (&text)[4], uint16_t revision);

} // namespace nc_manager
