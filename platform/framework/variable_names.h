/// "vorta.Com.PVName": the name of the process variable at an address.
#pragma once

#include "framework/framework_service.h"
#include "framework/framework_status.h"
#include "registry.h"
#include "runtime/stores.h"
#include "small_services.h"

#include <cstring>

namespace platform
{

class VariableNameService final : public FrameworkService<vorta::IPVNameService>
{
public:
    VariableNameService() : FrameworkService(vorta::instance_name::variable_names) {}

    /// An address inside a variable gets its offset appended, "Viewers+316", so that the elements of an array differ.
    long getPVName(char* buffer, unsigned long size, unsigned long address, unsigned long,
                   unsigned long) override
    {
        const ProcessVariables::Variable* variable = stores().variables.find(uint32_t(address));
        if (!variable)
            return framework_status::not_found;
        std::string name = variable->name;
        if (const unsigned long offset = address - reinterpret_cast<uintptr_t>(variable->address))
            name += "+" + std::to_string(offset);
        if (name.size() >= size)
            return framework_status::not_served;
        std::memcpy(buffer, name.c_str(), name.size() + 1);
        return 0;
    }
};

} // namespace platform
