/// Files that the manager writes. A file that exists already is replaced only when the new one has been written completely:
/// until then the new one has a name of its own.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"
#include "network/transfer/data_modules.h"

#include <cstdint>

namespace nc_manager
{

struct file_place
{
    const char* device;
    const char* name;
    const char* extension = "";
    bool dated = false; ///< date and time follow the name
};

/// A file that is being written, with its buffer.
struct nc_file;

/// All return true when they failed.
Failed nc_file_create_new_file(const global_block& manager, const file_place& place, nc_file*& file,
                               nc_err_rec& error);

/// Writes two pieces, one behind the other, at once.
Failed nc_file_write(const global_block& manager, nc_file& file, data_piece first, data_piece second,
                     uint32_t offset, nc_err_rec& error);

/// Appends to the file, through its buffer.
Failed nc_file_write_buffered(const global_block& manager, nc_file& file, const void* data, uint32_t length,
                              nc_err_rec& error);

/// Writes out the buffer and ends the file, which is gone afterwards. If `error` holds an error already, or some write has
/// failed, nothing is left of it and an older file stays. The first error counts.
Failed nc_file_close(const global_block& manager, nc_file*& file, nc_err_rec& error);

/// Writes a whole file.
Failed nc_file_create(const global_block& manager, const file_place& place, data_piece first,
                      data_piece second, nc_err_rec& error);

/// Reads the contents of a file into module memory, which the caller frees.
Failed read_file(const global_block& manager, const file_place& place, uint8_t*& data, uint32_t& length,
                 nc_err_rec& error);

} // namespace nc_manager
