/// The user program's process variables: zeroed memory that stays where it is for the whole run.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>

namespace platform
{

class ProcessVariables
{
public:
    struct Variable
    {
        std::string name;
        uint8_t* address;
        uint32_t length;    ///< bytes in all
        uint32_t dimension; ///< array elements, 1 = no array
        std::unique_ptr<uint64_t[]> memory;
    };

    /// Returns the address of the new variable, or of the one that has this name already.
    void* add(const std::string& name, uint32_t length, uint32_t dimension = 1);
    const Variable* find(const char* name) const;
    /// Returns the variable in which an address lies.
    const Variable* find(uint32_t address) const;

    /// Complains about each variable behind which somebody has written.
    void check() const;

private:
    std::deque<Variable> variables_;
};

} // namespace platform
