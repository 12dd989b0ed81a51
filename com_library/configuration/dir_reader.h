/// Goes through the entries in the base directory of a file device whose names fit a pattern.
#pragma once

#include <cstdint>

namespace vorta::ConfigManager
{

class IFileVisitor
{
public:
    virtual ~IFileVisitor() = default;
    /// Returns false when the file has failed; the further files are visited all the same.
    virtual bool onFile(const char* path) = 0;
};

class DirReader
{
public:
    /// In the pattern '*' stands for any characters and '?' for one, and case counts. NULL = all entries.
    DirReader(const char* device, const char* pattern, IFileVisitor& visitor);
    ~DirReader();
    DirReader(const DirReader&) = delete;
    DirReader& operator=(const DirReader&) = delete;

    /// Returns a negative status when the directory could not be opened or read.
    long read();

private:
    IFileVisitor& visitor_;
    const char* pattern_;
    uint32_t directory_ = 0;
    long openStatus_;
};

} // namespace vorta::ConfigManager
