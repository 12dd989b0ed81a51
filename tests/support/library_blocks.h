/// The names of all function blocks that the motion library exports, from the manager's table of block names.
#pragma once

#include "manager_tables.h"

#include <cstring>
#include <set>
#include <string>
#include <vector>

inline std::vector<std::string> library_block_names()
{
    struct Row
    {
        uint32_t id;
        char name[40];
    };
    constexpr uint32_t unused_row = 0xFFFFFFFF;
    const std::set<uint32_t> only_names = {1,   34,  66,  67,  74,  117,
                                           131, 132, 142, 143, 144, 149}; // in error texts

    std::vector<std::string> names;
    for (const uint8_t* at = nc_manager::MC_FB_INFO_BIN_DAT + sizeof(uint32_t);; at += sizeof(Row)) {
        Row row;
        std::memcpy(&row, at, sizeof row);
        if (row.id == unused_row)
            return names;
        if (!only_names.contains(row.id))
            names.emplace_back(row.name + std::strlen("FB_"));
    }
}
