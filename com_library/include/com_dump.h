/// Writes what all services and components tell about themselves into a file, for those who look for a fault.
#pragma once

#include "com_types.h"

/// Writes a dump at a rising `Dump`; the result stays until `Dump` falls. The library follows one dump at a time: when a
/// second instance starts one meanwhile, both instances report how that one ends.
struct VtComDump
{
    static constexpr char exported_name[] = "VtComDump";

    char DeviceName[21]; ///< in
    char FileName[43];   ///< in
    int32_t StatusID;    ///< out
    uint8_t DumpLatch;   ///< internal
    uint8_t Enable;      ///< in
    uint8_t Dump;        ///< in
    uint8_t Active;      ///< out, the block is enabled, or a dump is still being written
    uint8_t Error;       ///< out
    uint8_t CommandBusy; ///< out
    uint8_t CommandDone; ///< out, never together with `Error`
};
COM_BLOCK(VtComDump);
