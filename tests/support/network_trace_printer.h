/// Prints the manager's network trace: what was asked of the drives, what they answered, and who wanted it.
///
///     print_network_trace(); // in a failing test, or when a machine stands where it should not
///
///     1204.113 ms  node  1  FB_MC_Power: ncCONTROLLER, ncSWITCH_ON
///     1205.000 ms  node  1  write 93 "CTRL Controller: Command" 02 01 00 00 00 00
#pragma once

#include "actions.h"
#include "manager_texts.h"
#include "network_trace_reader.h"

#include <algorithm>
#include <cstdio>

namespace test_support
{

inline std::string action_name(uint16_t number)
{
#define NAMED(name)                                                                                          \
    {                                                                                                        \
        name, #name                                                                                          \
    }
    static const struct
    {
        uint16_t number;
        const char* name;
    } names[] = {NAMED(ncMESSAGE),    NAMED(ncMOVE),        NAMED(ncCONTROLLER),  NAMED(ncHOMING),
                 NAMED(ncSIMULATION), NAMED(ncSERVICE),     NAMED(ncNETWORK),     NAMED(ncPAR_LIST),
                 NAMED(ncSTOP),       NAMED(ncHALT),        NAMED(ncACKNOWLEDGE), NAMED(ncSWITCH_ON),
                 NAMED(ncSWITCH_OFF), NAMED(ncSTART),       NAMED(ncWRITE),       NAMED(ncREAD),
                 NAMED(ncINIT),       NAMED(ncDATA_BLOCK),  NAMED(ncCAM_DATA),    NAMED(ncNET_COUPLING),
                 NAMED(ncDOWNLOAD),   NAMED(ncPAR_SEQUENCE)};
#undef NAMED
    for (const auto& known : names)
        if (known.number == number)
            return known.name;
    return std::to_string(number);
}

inline std::string block_name(uint16_t id)
{
    const uint8_t* row = nc_manager::MC_FB_INFO_BIN_DAT + sizeof(uint32_t);
    for (uint32_t i = read<uint32_t>(nc_manager::MC_FB_INFO_BIN_DAT); i > 0; --i, row += 44)
        if (read<uint32_t>(row) == id)
            return reinterpret_cast<const char*>(row) + sizeof(uint32_t);
    return "?";
}

inline std::string describe(const TraceEntry& entry, uint32_t place_in_interface)
{
    const auto values = [&](size_t from) {
        std::string text;
        for (size_t i = from; i < sizeof entry.data; ++i) {
            char byte[4];
            std::snprintf(byte, sizeof byte, " %02x", entry.data[i]);
            text += byte;
        }
        return text;
    };
    constexpr uint32_t cyclic = 1282, acyclic = 2410, information = 6000, errors = 6254;
    if (place_in_interface >= cyclic && place_in_interface < information) {
        static const char* const kinds[] = {"write", "  written", "read", "  is"};
        const uint32_t first = place_in_interface < acyclic ? cyclic : acyclic;
        const Text name = text(nc_manager::etx_001_03, nc_manager::etx_001_04,
                               position_of(nc_manager::par_desc, entry.info()));
        return std::string(kinds[(place_in_interface - first) % 4]) + " " + std::to_string(entry.info()) +
               " \"" + name.text + "\"" + values(2);
    }
    if (place_in_interface > errors)
        return "error " + std::to_string(entry.value<uint16_t>()) + values(4);
    if (place_in_interface < cyclic)
        return "status word" + values(2);
    switch (entry.info()) {
    case 65491:
        return block_name(entry.value<uint16_t>()) + ": " + action_name(entry.value<uint16_t>(4)) + ", " +
               action_name(entry.value<uint16_t>(6));
    case 65489:
    case 65490:
        return "program: " + action_name(entry.value<uint16_t>()) + ", " +
               action_name(entry.value<uint16_t>(4));
    case 65492: return "  refused with " + std::to_string(entry.value<uint16_t>());
    default: return "information " + std::to_string(entry.info()) + values(2);
    }
}

/// Prints the newest entries.
inline void print_network_trace(size_t most = 500, std::FILE* file = stderr)
{
    const std::vector<TraceEntry> entries = network_trace();
    for (size_t i = entries.size() - std::min(most, entries.size()); i < entries.size(); ++i) {
        const uint32_t place = entries[i].code % 10'000;
        const uint32_t node = place >= 6254   ? place - 6254
                              : place >= 6000 ? place - 6000
                              : place >= 2410 ? (place - 2410) / 4
                              : place >= 1282 ? (place - 1282) / 4
                                              : place - 253;
        std::fprintf(file, "%10.3f ms  node %2u  %s\n", entries[i].time / 1000.0, unsigned(node),
                     describe(entries[i], place).c_str());
    }
}

} // namespace test_support
