/// The controller's file devices: each is a folder of the host. The file calls, the directory functions and whoever
/// else reads or writes files go through this table, so no name leads out of its device.
#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "status_numbers.h"

namespace platform
{

/// One device, as tests use it.
class Files
{
public:
    explicit Files(std::filesystem::path folder) : folder_(std::move(folder)) {}

    std::string read(const std::string& name) const;
    void write(const std::string& name, std::string_view content);
    bool exists(const std::string& name) const;
    /// Returns the names in the device's folder, ordered by bytes; folders included.
    std::vector<std::string> names(const std::string& folder = "") const;
    std::string folder() const { return folder_.string(); }

    /// A full device takes no further bytes.
    void full(bool full) { full_ = full; }
    bool is_full() const { return full_; }

    /// Returns the host's path of a file; empty when the name would leave the device.
    std::filesystem::path path(std::string name) const;

private:
    std::filesystem::path folder_;
    bool full_ = false;
};

class FileDevices
{
public:
    FileDevices() = default;
    FileDevices(const FileDevices&) = delete;
    FileDevices& operator=(const FileDevices&) = delete;
    /// Removes the temporary folders.
    ~FileDevices();

    /// Returns the device; a new one gets a temporary folder that ends with the controller.
    Files& device(const std::string& name);
    /// Returns a device on a folder of the user, which stays.
    Files& device(const std::string& name, const std::filesystem::path& folder);
    /// Returns the device of that name, or NULL. "USER" exists from the start.
    Files* find(const char* name);
    /// Gives the host's path. Returns 7201 for an unknown device, or 7202 for a name that leaves the device.
    Status path(const char* device, const char* name, std::filesystem::path& out);

private:
    std::map<std::string, Files> devices_;
    std::vector<std::filesystem::path> temporary_folders_;
};

} // namespace platform
