/// Entries of the parameter lists and sequences that user programs and the motion library pass. Their form depends on the
/// list: a value, its address, or a text.
#pragma once

#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

/// Numbers with which a list reports a bad entry.
struct list_errors
{
    uint16_t text_too_long;
    uint16_t text_invalid;
    uint16_t value_too_long;
    uint16_t address_zero;
};

/// The numbers of the subject ncPAR_LIST.
extern const list_errors parameter_list_errors;

uint16_t par_id_of_entry(const void* entry);

/// Gives the entry's value as the drive wants it, 8 bytes, the rest 0. Returns 0 or the number of the error.
uint16_t read_list_entry(const global_block& manager, uint16_t mode, const void* entry, uint8_t* data,
                         uint16_t& length, const list_errors& errors);

/// Stores what the drive has answered into the entry. Returns 0 or the number of the error.
uint16_t write_list_entry(const global_block& manager, uint16_t mode, void* entry, const void* data,
                          const list_errors& errors);

} // namespace nc_manager
