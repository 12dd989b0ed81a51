/// What every saved trace begins with, as a data module and as a file.
#pragma once

#include "core/state/manager_records.h"
#include "trace_records.h"

#include <cstdint>
#include <cstring>

namespace nc_manager
{

struct trace_file_header
{
    enum trace_kind : uint16_t
    {
        network = 1,
        multi_axis = 2
    };

    char mark[16];
    uint16_t software;      ///< 0x8000 = this manager
    uint16_t header_length; ///< bytes, with the names of the recordings
    uint16_t manager_version;
    uint16_t kind;
    uint16_t count; ///< of recordings
    uint8_t reserved_26[22];
};
static_assert(sizeof(trace_file_header) == 48);

inline trace_file_header make_trace_header(const global_block& manager, trace_file_header::trace_kind kind,
                                           uint16_t count, uint16_t header_length)
{
    trace_file_header header{.software = 0x8000,
                             .header_length = header_length,
                             .manager_version = manager.manager_version,
                             .kind = kind,
                             .count = count};
    std::strcpy(header.mark, "MTrcBinDat01");
    return header;
}

/// Names of the user, with a terminator in any case.
struct save_names
{
    char name[sizeof TraceSaveRecord::name + 1] = {};
    char device[sizeof TraceSaveRecord::device + 1] = {};

    explicit save_names(const TraceSaveRecord& save)
    {
        std::memcpy(name, save.name, sizeof save.name);
        std::memcpy(device, save.device, sizeof save.device);
    }
};

} // namespace nc_manager
