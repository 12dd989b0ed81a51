/*
 * Keeps named blocks of zeroed memory, each followed by guard bytes. add creates a block,
 * PVx_access hands its address to the user program by name, and check later finds out from the
 * guard bytes whether somebody wrote past the end.
 */
#include "runtime/process_variables.h"

#include <algorithm>
#include <cstring>

#include "runtime/complaints.h"
#include "runtime/guard_bytes.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"
#include "variables.h"

namespace platform
{
namespace
{

constexpr uint32_t alignment = 16;

} // namespace

void* ProcessVariables::add(const std::string& name, uint32_t length, uint32_t dimension)
{
    // A name that exists keeps its memory, length and dimension, even when the new length differs.
    if (const Variable* existing = find(name.c_str())) {
        if (existing->length != length)
            complain("variable %s exists with %u bytes, not %u", name.c_str(), existing->length, length);
        return existing->address;
    }
    Variable variable{name, nullptr, length, dimension, nullptr};
    // Aligning the start can skip some bytes, hence the extra room; the + 1 makes up for the
    // division that rounds down.
    variable.memory = std::make_unique<uint64_t[]>((length + guard_size + alignment) / sizeof(uint64_t) + 1);
    // Rounds up to a multiple of 16: 0x1008 becomes 0x1010, and 0x1010 stays.
    const auto start =
        (reinterpret_cast<uintptr_t>(variable.memory.get()) + alignment - 1) & ~uintptr_t{alignment - 1};
    variable.address = reinterpret_cast<uint8_t*>(start);
    std::memset(variable.address + length, guard_fill, guard_size);
    variables_.push_back(std::move(variable));
    return variables_.back().address;
}

const ProcessVariables::Variable* ProcessVariables::find(const char* name) const
{
    const auto found = std::find_if(variables_.begin(), variables_.end(),
                                    [&](const Variable& variable) { return variable.name == name; });
    return found != variables_.end() ? &*found : nullptr;
}

const ProcessVariables::Variable* ProcessVariables::find(uint32_t address) const
{
    const auto found = std::find_if(variables_.begin(), variables_.end(), [&](const Variable& variable) {
        // An address before the variable wraps round to a huge difference, so one comparison
        // checks both ends.
        return address - reinterpret_cast<uintptr_t>(variable.address) < variable.length;
    });
    return found != variables_.end() ? &*found : nullptr;
}

void ProcessVariables::check() const
{
    for (const Variable& variable : variables_) {
        // The guard starts right after the last byte, without padding, so even one byte too many
        // is noticed.
        const uint8_t* guard = variable.address + variable.length;
        if (!guard_is_whole(guard, guard + guard_size))
            complain("wrote behind the variable %s", variable.name.c_str());
    }
}

} // namespace platform

using namespace platform;

Status PVx_access(uint32_t, const char* name, uint32_t, void** address, uint32_t* length, uint32_t* dimension)
{
    PLATFORM_CALL(PVx_access);
    const auto* variable = name != nullptr ? stores().variables.find(name) : nullptr;
    if (variable == nullptr)
        return status::no_such_variable;
    *address = variable->address;
    *length = variable->length;
    *dimension = variable->dimension;
    return status::done;
}
