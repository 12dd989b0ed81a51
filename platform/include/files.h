/// Files of the controller: a device name stands for a folder, file names may hold sub-folders.
/// The File... calls work in steps: the caller zeroes the record, sets `enable` and repeats while `status` is
/// `platform::status::file_call_busy`.
#pragma once

#include "status_numbers.h"

#include <cstdint>

struct FileCreateCall
{
    const char* device;
    const char* name;
    uint32_t ident;
    uint16_t status;
    uint8_t enable;
};

struct FileOpenCall
{
    const char* device;
    const char* name;
    uint32_t mode;
    uint32_t ident;
    uint32_t length;
    uint16_t status;
    uint8_t enable;
};

/// The record of both FileRead and FileWrite.
struct FileDataCall
{
    uint32_t ident;
    uint32_t offset;
    void* buffer;
    uint32_t length;
    uint16_t status;
    uint8_t enable;
};

struct FileCloseCall
{
    uint32_t ident;
    uint16_t status;
    uint8_t enable;
};

struct FileDeleteCall
{
    const char* device;
    const char* name;
    uint16_t status;
    uint8_t enable;
};

struct FileCopyCall
{
    const char* fromDevice;
    const char* from;
    const char* toDevice;
    const char* to;
    uint32_t mode; ///< 1 = replaces an existing file
    uint16_t status;
    uint8_t enable;
};

extern "C" {

void FileCreate(FileCreateCall*);
void FileOpen(FileOpenCall*);
void FileClose(FileCloseCall*);
void FileRead(FileDataCall*);
void FileWrite(FileDataCall*);
void FileCopy(FileCopyCall*);
void FileDelete(FileDeleteCall*);

Status DirOpen(const char* device, const char* path, uint32_t* id);
/// Reads the next entry of a directory, which begins with the name. Returns `end_of_directory` when there is none.
Status DirReadEx(uint32_t id, void* entry, uint32_t size272);
Status DirClose(uint32_t id);

/// Opens a file; modules find the function as "_fopen". "C:\name" is the file `name` of the device "C:".
void* platform_fopen(const char* name, const char* mode);
/// Writes the hardware tree as text into a file of platform_fopen and closes it.
void hwtreeShowEx(void* file, uint32_t seven, uint32_t zero, uint32_t one);

} // extern "C"
