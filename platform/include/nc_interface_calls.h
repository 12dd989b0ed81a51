/// How user programs and libraries reach the NC objects of the manager (`ncalloc`, `ncaccess`) and the data objects,
/// that is the data modules seen by NC type and name (`ncda_...`). All callable in a cycle.
#pragma once

#include <cstdint>

extern "C" {

/// These pass the question on to the manager and return its status, or 10690 when there is no manager. Some statuses
/// other than 0 come with an address in `*out`, too.
uint16_t ncalloc(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out);
uint16_t ncaccess(uint8_t mode, const char* name, void** out);

/// Finds the data object of this type and name.
uint16_t ncda_id(uint16_t nc_type, const char* name, uint32_t* ident);
/// Tells where the data of a data object lie, and their length.
uint16_t ncda_inf(uint32_t ident, void** data, uint32_t* length, uint32_t* third);
/// Writes into a data object; `offset` counts from the start of its data.
uint16_t ncda_wr(uint32_t ident, const void* data, uint32_t length, uint32_t offset);

} // extern "C"
