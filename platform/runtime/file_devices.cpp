/*
 * Keeps a table of named devices, each mapped to a host folder, and turns file names on them into
 * host paths. FileDevices::path looks the device up with find and lets Files::path normalise the
 * name; an empty path means refused and becomes a status. A device without a given folder gets a
 * temporary one, listed apart so that the destructor deletes these and spares the folders of the
 * user.
 */
#include "runtime/file_devices.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "runtime/complaints.h"

namespace platform
{
namespace
{

constexpr const char* user_device = "USER";

std::filesystem::path make_temporary_folder()
{
    std::string name = (std::filesystem::temp_directory_path() / "device_XXXXXX").string();
    if (mkdtemp(name.data()) == nullptr)
        complain("no temporary folder for a file device");
    return name;
}

} // namespace

std::string Files::read(const std::string& name) const
{
    std::ostringstream content;
    // A file that cannot be opened reads as an empty string.
    content << std::ifstream(path(name), std::ios::binary).rdbuf();
    return content.str();
}

void Files::write(const std::string& name, std::string_view content)
{
    const auto target = path(name);
    std::filesystem::create_directories(target.parent_path());
    std::ofstream(target, std::ios::binary)
        .write(content.data(), static_cast<std::streamsize>(content.size()));
}

bool Files::exists(const std::string& name) const
{
    const auto target = path(name);
    return !target.empty() && std::filesystem::exists(target);
}

std::vector<std::string> Files::names(const std::string& folder) const
{
    std::vector<std::string> found;
    std::error_code error;
    // A missing folder gives an empty list here, not an exception.
    for (const auto& entry : std::filesystem::directory_iterator(path(folder), error))
        found.push_back(entry.path().filename().string());
    std::sort(found.begin(), found.end());
    return found;
}

std::filesystem::path Files::path(std::string name) const
{
    std::replace(name.begin(), name.end(), '\\', '/');
    // A leading slash has to go, because appending an absolute path would replace folder_
    // altogether.
    name.erase(0, name.find_first_not_of('/'));
    const auto relative = std::filesystem::path(name).lexically_normal();
    // Normalising leaves ".." in front only when the name climbs out: "a/../b" becomes "b", but
    // "a/../../b" becomes "../b" and is refused.
    if (!relative.empty() && *relative.begin() == "..")
        return {};
    return folder_ / relative;
}

FileDevices::~FileDevices()
{
    std::error_code ignored;
    for (const auto& folder : temporary_folders_)
        std::filesystem::remove_all(folder, ignored);
}

Files& FileDevices::device(const std::string& name)
{
    const auto found = devices_.find(name);
    if (found != devices_.end())
        return found->second;
    temporary_folders_.push_back(make_temporary_folder());
    return device(name, temporary_folders_.back());
}

Files& FileDevices::device(const std::string& name, const std::filesystem::path& folder)
{
    // Assigning to a known name keeps the address of its Files, so pointers held elsewhere stay
    // valid, but it clears the full mark.
    return devices_.insert_or_assign(name, Files(folder)).first->second;
}

Files* FileDevices::find(const char* name)
{
    if (name == nullptr)
        return nullptr;
    if (std::string_view(name) == user_device)
        return &device(user_device);
    const auto found = devices_.find(name);
    return found != devices_.end() ? &found->second : nullptr;
}

Status FileDevices::path(const char* device, const char* name, std::filesystem::path& out)
{
    const Files* files = find(device);
    if (files == nullptr)
        return status::device_unknown;
    out = name != nullptr ? files->path(name) : std::filesystem::path();
    return out.empty() ? status::file_missing : status::done;
}

} // namespace platform
