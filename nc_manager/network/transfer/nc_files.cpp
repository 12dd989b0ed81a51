#include "network/transfer/nc_files.h"

#include "core/channels/net_phase.h"
#include "core/runtime/platform_functions.h"
#include "core/state/error_entry.h"
#include "core/state/packed_date.h"
#include "error_numbers.h"

#include <cstdio>
#include <cstring>
#include <new>

namespace nc_manager
{

struct nc_file
{
    static constexpr uint32_t buffer_size = 20000;

    uint32_t ident;
    char device[33];
    char name[128];
    bool replaces; ///< an older file has the name: this one takes it over when it is complete
    bool failed;
    uint32_t offset;   ///< written so far
    uint32_t buffered; ///< bytes that wait in the buffer
    uint8_t* buffer;   ///< 0 = everything is written at once
};

namespace
{

/// Longer than the 32 characters that a user can give as a name, so no file of his is ever taken for a temporary one.
constexpr char temporary_extension[] = ".being-written-by-the-nc-manager.tmp";

/// Calls a file function until it has ended and answers its status.
template <typename Call>
Status finish(void (*function)(Call*), Call& call)
{
    call.enable = 1;
    do {
        function(&call);
        if (call.status == platform::status::file_call_busy)
            nc_sleep_minimim_time();
    } while (call.status == platform::status::file_call_busy);
    return call.status;
}

bool is_empty(const char* text) { return text == nullptr || text[0] == '\0'; }

/// Name under which the new file is written while the older one still has its own.
struct temporary_name
{
    char text[sizeof nc_file::name + sizeof temporary_extension];

    explicit temporary_name(const nc_file& file)
    {
        std::snprintf(text, sizeof text, "%s%s", file.name, temporary_extension);
    }
};

void compose_name(char (&text)[sizeof nc_file::name], const file_place& place)
{
    char date[32] = "";
    if (place.dated)
        nc_file_date_time_string(date, sizeof date, nc_get_date_time());
    std::snprintf(text, sizeof text, "%s%s%s", place.name, date, place.extension);
}

Status close(const file_functions& files, uint32_t ident)
{
    FileCloseCall call{.ident = ident};
    return finish(files.FileClose, call);
}

Status remove(const file_functions& files, const char* device, const char* name)
{
    FileDeleteCall call{.device = device, .name = name};
    return finish(files.FileDelete, call);
}

bool exists(const file_functions& files, const char* device, const char* name)
{
    FileOpenCall call{.device = device, .name = name};
    return finish(files.FileOpen, call) == 0 && close(files, call.ident) == 0;
}

/// An older file is kept aside; what a failed write may have left of a new one goes.
Failed open_new_file(const file_functions& files, nc_file& file, nc_err_rec& error)
{
    file.replaces = exists(files, file.device, file.name);
    const temporary_name temporary(file);
    if (file.replaces && exists(files, file.device, temporary.text)) {
        if (const Status status = remove(files, file.device, temporary.text))
            return refuse(error, error::file_delete_failed, status);
    }
    FileCreateCall call{.device = file.device, .name = file.replaces ? temporary.text : file.name};
    if (const Status status = finish(files.FileCreate, call))
        return refuse(error, error::file_create_failed, status);
    file.ident = call.ident;
    return false;
}

Failed write_piece(const file_functions& files, nc_file& file, const void* data, uint32_t length,
                   uint32_t offset, nc_err_rec& error)
{
    FileDataCall call{
        .ident = file.ident, .offset = offset, .buffer = const_cast<void*>(data), .length = length};
    const Status status = finish(files.FileWrite, call);
    if (status == 0)
        return false;
    file.failed = true;
    return refuse(error, error::file_write_failed, status);
}

bool write_at_end(const file_functions& files, nc_file& file, const void* data, uint32_t length,
                  nc_err_rec& error)
{
    if (length == 0)
        return false;
    if (write_piece(files, file, data, length, file.offset, error))
        return true;
    file.offset += length;
    return false;
}

bool write_out_buffer(const file_functions& files, nc_file& file, nc_err_rec& error)
{
    const uint32_t length = file.buffered;
    file.buffered = 0;
    return write_at_end(files, file, file.buffer, length, error);
}

/// The complete file takes the place of the older one. If that fails the older one may be damaged, so the new one stays
/// under its temporary name.
Failed take_place(const file_functions& files, const nc_file& file, nc_err_rec& error)
{
    constexpr uint32_t replace = 1;
    const temporary_name temporary(file);
    FileCopyCall call{.fromDevice = file.device,
                      .from = temporary.text,
                      .toDevice = file.device,
                      .to = file.name,
                      .mode = replace};
    if (const Status status = finish(files.FileCopy, call))
        return refuse(error, error::file_write_failed, status);
    if (const Status status = remove(files, file.device, temporary.text))
        return refuse(error, error::file_delete_failed, status);
    return false;
}

Failed release(nc_file*& file, Failed failed)
{
    if (file->buffer != nullptr)
        nc_mem_free(file->buffer);
    nc_mem_free(file);
    file = nullptr;
    return failed;
}

} // namespace

Failed nc_file_create_new_file(const global_block& manager, const file_place& place, nc_file*& file,
                               nc_err_rec& error)
{
    file = nullptr;
    if (!manager.files.all_present)
        return refuse(error, error::file_functions_missing);
    if (is_empty(place.device))
        return refuse(error, error::file_device_missing);
    if (is_empty(place.name))
        return refuse(error, error::object_name_missing);

    void* memory = nullptr;
    if (nc_mem_alloc_and_clear(sizeof(nc_file), &memory) != 0)
        return refuse(error, error::data_module_memory_failed, sizeof(nc_file));
    file = new (memory) nc_file{};
    std::snprintf(file->device, sizeof file->device, "%s", place.device);
    compose_name(file->name, place);
    return open_new_file(manager.files, *file, error) ? release(file, true) : false;
}

Failed nc_file_write(const global_block& manager, nc_file& file, data_piece first, data_piece second,
                     uint32_t offset, nc_err_rec& error)
{
    if (first.data != nullptr) {
        if (write_piece(manager.files, file, first.data, first.length, offset, error))
            return true;
        offset += first.length;
    }
    return second.length != 0 && write_piece(manager.files, file, second.data, second.length, offset, error);
}

Failed nc_file_write_buffered(const global_block& manager, nc_file& file, const void* data, uint32_t length,
                              nc_err_rec& error)
{
    if (file.buffer == nullptr && file.offset == 0) {
        void* memory = nullptr;
        if (nc_mem_alloc_and_clear(nc_file::buffer_size, &memory) == 0)
            file.buffer = static_cast<uint8_t*>(memory);
    }
    if (length > nc_file::buffer_size - file.buffered && write_out_buffer(manager.files, file, error))
        return true;
    if (file.buffer == nullptr || length > nc_file::buffer_size)
        return write_at_end(manager.files, file, data, length, error);
    std::memcpy(file.buffer + file.buffered, data, length);
    file.buffered += length;
    return false;
}

Failed nc_file_close(const global_block& manager, nc_file*& file, nc_err_rec& error)
{
    const file_functions& files = manager.files;
    Failed failed = file->failed || error.number != 0 || write_out_buffer(files, *file, error);
    if (const Status status = close(files, file->ident); status != 0 && !failed)
        failed = refuse(error, error::file_close_failed, status);
    if (failed)
        remove(files, file->device, file->replaces ? temporary_name(*file).text : file->name);
    else if (file->replaces)
        failed = take_place(files, *file, error);
    return release(file, failed);
}

Failed nc_file_create(const global_block& manager, const file_place& place, data_piece first,
                      data_piece second, nc_err_rec& error)
{
    nc_file* file = nullptr;
    if (nc_file_create_new_file(manager, place, file, error))
        return true;
    nc_file_write(manager, *file, first, second, 0, error);
    return nc_file_close(manager, file, error);
}

Failed read_file(const global_block& manager, const file_place& place, uint8_t*& data, uint32_t& length,
                 nc_err_rec& error)
{
    const file_functions& files = manager.files;
    data = nullptr;
    length = 0;
    if (!files.all_present)
        return refuse(error, error::file_functions_missing);
    if (is_empty(place.device))
        return refuse(error, error::file_device_missing);

    char name[sizeof nc_file::name];
    compose_name(name, place);
    FileOpenCall opened{.device = place.device, .name = name};
    if (finish(files.FileOpen, opened) != 0)
        return refuse(error, error::file_open_failed);
    void* memory = nullptr;
    if (KqmAllocModuleMemory(opened.length, user_module_memory, &memory) != 0) {
        close(files, opened.ident);
        return refuse(error, error::data_module_memory_failed, opened.length);
    }
    FileDataCall reading{.ident = opened.ident, .buffer = memory, .length = opened.length};
    const Status status = finish(files.FileRead, reading);
    close(files, opened.ident);
    if (status != 0) {
        KqmFreeModuleMemory(memory);
        return refuse(error, error::file_read_failed);
    }
    data = static_cast<uint8_t*>(memory);
    length = opened.length;
    return false;
}

} // namespace nc_manager
