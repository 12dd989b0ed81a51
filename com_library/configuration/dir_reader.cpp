#include "configuration/dir_reader.h"

#include "files.h"
#include "text/text_functions.h"

namespace vorta::ConfigManager
{
namespace
{

constexpr uint32_t entry_size = 272; ///< an entry begins with its name

/// Returns a status of the file system as a status word; 0 stays 0.
constexpr long fileStatus(::Status status) { return status ? static_cast<long>(0xC0000000 | status) : 0; }

} // namespace

DirReader::DirReader(const char* device, const char* pattern, IFileVisitor& visitor)
    : visitor_(visitor), pattern_(pattern), openStatus_(fileStatus(DirOpen(device, "", &directory_)))
{}

DirReader::~DirReader()
{
    if (!openStatus_)
        DirClose(directory_);
}

long DirReader::read()
{
    if (openStatus_)
        return openStatus_;
    alignas(uint32_t) char entry[entry_size];
    for (;;) {
        if (const ::Status status = DirReadEx(directory_, entry, sizeof entry))
            return status == platform::status::end_of_directory ? 0 : fileStatus(status);
        if (!pattern_ || comparePattern(entry, pattern_, true))
            visitor_.onFile(entry);
    }
}

} // namespace vorta::ConfigManager
