#include "network/transfer/data_objects.h"

#include "core/runtime/platform_modules.h"
#include "error_numbers.h"
#include "network/transfer/nc_files.h"

namespace nc_manager
{
namespace
{

bool read_module(const global_block& manager, const data_object& source, object_data& result,
                 nc_err_rec& error)
{
    void* data = nullptr;
    nc_mod_props properties;
    if (search_nc_mod(manager.functions, source.name, source.nc_type, error, data_section, data,
                      result.length, properties)) {
        error.number += error::data_module_missing;
        return true;
    }
    result.data = static_cast<const uint8_t*>(data);
    result.ident = properties.index;
    result.memory_type = properties.memory_type;
    return false;
}

} // namespace

object_data::~object_data()
{
    if (file != nullptr)
        KqmFreeModuleMemory(file);
}

Failed nc_get_datobj_data(const global_block& manager, const data_object& source, object_data& result,
                          nc_err_rec& error)
{
    error = {};
    if (source.kind == data_object_kind::module)
        return read_module(manager, source, result, error);
    uint8_t* data = nullptr;
    if (read_file(manager, {.device = source.device, .name = source.name, .extension = source.extension},
                  data, result.length, error))
        return true;
    result.data = data;
    result.file = data;
    return false;
}

} // namespace nc_manager
