/// How user programs and libraries reach the NC objects of the manager (`ncalloc`, `ncaccess`) and the data objects,
/// that is the data modules seen by NC type and name (`ncda_...`). All callable in a cycle.
#pragma once

#include <cstdint>

extern "C" {

/// The status is the manager's, and so is what `*out` holds then: some statuses come with an address.
/// 10690 = no manager.
uint16_t ncalloc(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out);
uint16_t ncaccess(uint8_t mode, const char* name, void** out);

uint16_t ncda_id(uint16_t nc_type, const char* name, uint32_t* ident);
uint16_t ncda_inf(uint32_t ident, void** data, uint32_t* length, uint32_t* third);
/// `offset` counts from the start of the data.
uint16_t ncda_wr(uint32_t ident, const void* data, uint32_t length, uint32_t offset);

} // extern "C"
