/*
 * Runs the controller's file calls, directory functions and platform_fopen on files of the host.
 * The File functions go through step, so a request needs two enabled calls: the first only marks
 * it busy, the second works and leaves the result in call->status. Creating or opening a file
 * enters it in open_files, and the ident from there leads later reads, writes and the close to it;
 * directories use open_directories in the same way but answer at once. Names become host paths
 * through stores().files.
 */
#include "files.h"

#include <cstdio>
#include <cstring>
#include <memory>

#include "runtime/complaints.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"

using namespace platform;

namespace
{

struct HostFileCloser
{
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using HostFile = std::unique_ptr<std::FILE, HostFileCloser>;

// The device is not owned; it is kept so that each write can ask whether the device is full at
// that moment.
struct OpenFile
{
    HostFile file;
    const Files* device;
};

// The names are a snapshot from DirOpen, so files that come or go later do not disturb the
// reading; next is the place of the name to hand out.
struct OpenDirectory
{
    std::vector<std::string> names;
    size_t next = 0;
};

/// What is open, by ident. Idents are never used again.
template <class Thing>
class OpenThings
{
public:
    uint32_t add(Thing thing)
    {
        things_.emplace(++last_ident_, std::move(thing));
        return last_ident_;
    }
    Thing* find(uint32_t ident)
    {
        const auto found = things_.find(ident);
        if (found != things_.end())
            return &found->second;
        complain("used the ident %u of nothing that is open", ident);
        return nullptr;
    }
    bool remove(uint32_t ident) { return things_.erase(ident) != 0; }

private:
    std::map<uint32_t, Thing> things_;
    uint32_t last_ident_ = 0;
};

OpenThings<OpenFile> open_files;
OpenThings<OpenDirectory> open_directories;

/// One step of a file call: the first one answers "busy", the second one does the work.
template <class Call, class Work>
void step(Call* call, Work work)
{
    // Without enable the status stays as it is, so a busy call waits for the next enabled one.
    // With enable held, the status runs busy, result, busy, result: the work is done again on
    // every second call.
    if (call->enable == 0)
        return;
    if (call->status == status::file_call_busy)
        call->status = static_cast<uint16_t>(work());
    else
        call->status = status::file_call_busy;
}

Status open(const char* device, const std::filesystem::path& path, const char* mode, uint32_t& ident)
{
    HostFile file(std::fopen(path.c_str(), mode));
    if (!file)
        return status::host_error;
    // The same device name has already passed stores().files.path, so find does not return NULL
    // here.
    ident = open_files.add({std::move(file), stores().files.find(device)});
    return status::done;
}

Status create(FileCreateCall& call)
{
    std::filesystem::path path;
    if (const Status failed = stores().files.path(call.device, call.name, path))
        return failed;
    // Must come before the open, since mode w+b would empty an existing file.
    if (std::filesystem::exists(path))
        return status::file_exists;
    return open(call.device, path, "w+b", call.ident);
}

Status open_existing(FileOpenCall& call)
{
    std::filesystem::path path;
    if (const Status failed = stores().files.path(call.device, call.name, path))
        return failed;
    if (!std::filesystem::is_regular_file(path))
        return status::file_missing;
    call.length = static_cast<uint32_t>(std::filesystem::file_size(path));
    return open(call.device, path, "r+b", call.ident);
}

Status read(const FileDataCall& call)
{
    OpenFile* open_file = open_files.find(call.ident);
    if (open_file == nullptr)
        return status::no_such_object;
    std::FILE* file = open_file->file.get();
    // Offsets count from the start of the file on every call; the seek is also what C demands
    // between reading and writing one stream.
    if (std::fseek(file, static_cast<long>(call.offset), SEEK_SET) != 0)
        return status::host_error;
    // A short read is an error: 4 bytes from offset 8 of a 10-byte file put 2 bytes in the buffer
    // and give host_error.
    return std::fread(call.buffer, 1, call.length, file) == call.length ? status::done : status::host_error;
}

Status write(const FileDataCall& call)
{
    OpenFile* open_file = open_files.find(call.ident);
    if (open_file == nullptr)
        return status::no_such_object;
    std::FILE* file = open_file->file.get();
    if (open_file->device->is_full() || std::fseek(file, static_cast<long>(call.offset), SEEK_SET) != 0)
        return status::host_error;
    // Flushing brings the bytes to the host now, so a failure shows in this call's status and
    // other readers of the file see them.
    const bool written =
        std::fwrite(call.buffer, 1, call.length, file) == call.length && std::fflush(file) == 0;
    return written ? status::done : status::host_error;
}

Status copy(const FileCopyCall& call)
{
    constexpr uint32_t replace = 1;
    std::filesystem::path from, to;
    if (const Status failed = stores().files.path(call.fromDevice, call.from, from))
        return failed;
    if (const Status failed = stores().files.path(call.toDevice, call.to, to))
        return failed;
    if (!std::filesystem::is_regular_file(from))
        return status::file_missing;
    // Any mode other than 1 refuses an existing target, which is why the copy below may always
    // overwrite.
    if (std::filesystem::exists(to) && call.mode != replace)
        return status::file_exists;
    if (stores().files.find(call.toDevice)->is_full())
        return status::host_error;
    std::error_code error;
    std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing, error);
    return error ? status::host_error : status::done;
}

Status remove(const FileDeleteCall& call)
{
    std::filesystem::path path;
    if (const Status failed = stores().files.path(call.device, call.name, path))
        return failed;
    std::error_code error;
    if (!std::filesystem::is_regular_file(path))
        return status::file_missing;
    return std::filesystem::remove(path, error) ? status::done : status::host_error;
}

} // namespace

void FileCreate(FileCreateCall* call)
{
    PLATFORM_CALL_ELSE(FileCreate, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return create(*call); });
}

void FileOpen(FileOpenCall* call)
{
    PLATFORM_CALL_ELSE(FileOpen, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return open_existing(*call); });
}

void FileClose(FileCloseCall* call)
{
    PLATFORM_CALL_ELSE(FileClose, call->status = static_cast<uint16_t>(steered_status); return );
    // Removing the entry destroys its HostFile, which closes the stream; a second close of the
    // ident finds nothing.
    step(call, [&] { return open_files.remove(call->ident) ? status::done : status::no_such_object; });
}

void FileRead(FileDataCall* call)
{
    PLATFORM_CALL_ELSE(FileRead, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return read(*call); });
}

void FileWrite(FileDataCall* call)
{
    PLATFORM_CALL_ELSE(FileWrite, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return write(*call); });
}

void FileCopy(FileCopyCall* call)
{
    PLATFORM_CALL_ELSE(FileCopy, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return copy(*call); });
}

void FileDelete(FileDeleteCall* call)
{
    PLATFORM_CALL_ELSE(FileDelete, call->status = static_cast<uint16_t>(steered_status); return );
    step(call, [&] { return remove(*call); });
}

Status DirOpen(const char* device, const char* path, uint32_t* id)
{
    PLATFORM_CALL(DirOpen);
    std::filesystem::path folder;
    // A NULL path ends here with file_missing, so names below gets a real string.
    if (const Status failed = stores().files.path(device, path, folder))
        return failed;
    if (!std::filesystem::is_directory(folder))
        return status::file_missing;
    *id = open_directories.add({stores().files.find(device)->names(path)});
    return status::done;
}

Status DirReadEx(uint32_t id, void* entry, uint32_t size)
{
    PLATFORM_CALL(DirReadEx);
    OpenDirectory* directory = open_directories.find(id);
    if (directory == nullptr)
        return status::no_such_object;
    if (directory->next == directory->names.size())
        return status::end_of_directory;
    std::memset(entry, 0, size);
    // Cuts long names to size - 1 characters: with size 8, "report.txt" arrives as "report." and
    // the zero left by memset.
    std::strncpy(static_cast<char*>(entry), directory->names[directory->next++].c_str(), size - 1);
    return status::done;
}

Status DirClose(uint32_t id)
{
    PLATFORM_CALL(DirClose);
    return open_directories.remove(id) ? status::done : status::no_such_object;
}

// The stream belongs to the caller: it is not in open_files, has no ident and is not stopped by a
// full device.
void* platform_fopen(const char* name, const char* mode)
{
    PLATFORM_CALL(platform_fopen);
    const char* colon = name != nullptr ? std::strchr(name, ':') : nullptr;
    if (colon == nullptr)
        return nullptr;
    std::filesystem::path path;
    const std::string device(name, colon + 1);
    return stores().files.path(device.c_str(), colon + 1, path) == status::done
               ? std::fopen(path.c_str(), mode)
               : nullptr;
}
