/// The source of a download: a data module, or a file that is read into memory.
#pragma once

#include "core/state/manager_records.h"
#include "failed.h"

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace nc_manager
{

/// The values of `nc_data_block::target_kind`.
namespace data_object_kind
{
inline constexpr uint16_t module = 0;
inline constexpr uint16_t file = 1;
} // namespace data_object_kind

/// Names in the structures of users may fill their fields: here they have a terminator.
template <size_t Size>
struct terminated_text
{
    char text[Size + 1] = {};

    explicit terminated_text(const char (&field)[Size]) { std::memcpy(text, field, Size); }
};

/// Where the data come from.
struct data_object
{
    const char* name;
    uint8_t nc_type; ///< of the module that is expected
    uint16_t kind = data_object_kind::module;
    const char* device = "";    ///< of a file
    const char* extension = ""; ///< of a file
};

/// The data while they are in use; contents of a file are freed at the end.
class object_data
{
public:
    object_data() = default;
    ~object_data();
    object_data(const object_data&) = delete;
    object_data& operator=(const object_data&) = delete;

    const uint8_t* data = nullptr;
    uint32_t length = 0;
    uint32_t ident = 0;      ///< of a module
    uint8_t memory_type = 0; ///< of a module
    void* file = nullptr;    ///< contents of a file
};

/// Gets the data of a module or a file. Returns true when that fails.
Failed nc_get_datobj_data(const global_block& manager, const data_object& source, object_data& result,
                          nc_err_rec& error);

} // namespace nc_manager
