/// Data modules that the manager makes: traces, uploaded blocks, parameter tables, and what a user program keeps. A module
/// is built apart and installed when it is complete; one of the same name is replaced then, and stays if anything fails.
#pragma once

#include "core/state/manager_records.h"
#include "data_module.h"
#include "failed.h"
#include "requests.h"

#include <cstdint>

namespace nc_manager
{

/// Module memory that keeps its contents.
inline constexpr uint8_t user_module_memory = 65;

inline constexpr uint16_t usual_module_version = 0x1000;

struct data_piece
{
    const void* data = nullptr; ///< 0 = `length` zeros
    uint32_t length = 0;
};

struct new_data_module
{
    const char* name; ///< at most 10 characters
    nc_module_info info;
    data_piece data[2] = {}; ///< one behind the other
    uint16_t version = usual_module_version;
    uint8_t memory_type = user_module_memory;
};

struct created_data_module
{
    uint32_t ident;
    uint8_t* data;
};

/// Builds a module and installs it. Returns true when it fails.
Failed ncdatmod_create(const global_block& manager, const new_data_module& description,
                       created_data_module& created, nc_err_rec& error);

/// Only builds it: whoever fills its data later installs it then. 0 = failed.
nc_module_header* build_data_module(const new_data_module& description, nc_err_rec& error);

/// Installs a module that stands in module memory. Returns true when it fails; the caller still owns the memory then.
Failed kqmod_checksum_and_install(const global_block& manager, void* module, uint32_t& ident,
                                  nc_err_rec& error);

/// Whether a new module of this type may have the name: it is free, or a module of the same type has it. Returns true
/// when refused.
bool name_is_taken(const global_block& manager, const char* name, uint8_t nc_type, nc_err_rec& error);

/// Returns the bytes of a module whose data end here: the controller keeps its checksums behind them.
constexpr uint64_t module_size(uint64_t end_of_data)
{
    constexpr uint64_t bytes_per_checksum = 508;
    return end_of_data + 4 * (1 + (end_of_data - 1) / bytes_per_checksum);
}

constexpr uint64_t round_up_to_words(uint64_t length) { return (length + 3) & ~uint64_t{3}; }

} // namespace nc_manager
