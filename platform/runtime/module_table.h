/// The controller's module table behind modules.h: what is installed, in which order, and where its sections lie.
/// A module that is replaced keeps its place and its handle; the old image stays readable.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "module_entry.h"
#include "runtime/module_image.h"
#include "status_numbers.h"

namespace platform
{

inline constexpr uint8_t user_memory = 65;

class ModuleTable
{
public:
    struct Entry
    {
        uint32_t handle;
        char name[12];
        uint8_t kind;
        uint8_t memory_type;
        uint16_t version;
        void* image = nullptr; ///< NULL = removed
        uint32_t size = 0;
        std::vector<ModuleSection> sections = {}; ///< of a program; data modules are read from their image
        const void* object = nullptr;             ///< a program's inner object
        std::vector<ModuleSection> object_sections = {};
        int attached = 0;
    };

    /// Returns the module's handle.
    uint32_t add(const ModuleImage& image);
    /// Enters an image that stands in memory, under the name in its header.
    Status install(void* image, uint8_t memory_type, uint32_t& handle);
    /// Enters a loaded program; `name` other than that of its description for a second copy.
    uint32_t add_program(const ModuleDescription& description, const void* code, uint32_t code_length,
                         const char* name = nullptr);
    void remove(uint32_t handle);
    void remove(const std::string& name);

    Entry* find(uint32_t handle);
    Entry* find(const char* name);
    const Entry* find_image(const void* image) const;
    /// Returns the first module from this handle on; NULL = end.
    Entry* next_from(uint32_t handle);
    /// A section of an installed module, of an inner object or of an image anywhere in memory.
    Status section(const void* module, uint32_t number, ModuleSection& out) const;

    /// Complains about modules that somebody has attached and not detached.
    void check_attachments();

private:
    Entry& place_for(const char* name);
    void* keep(const std::string& bytes);

    std::deque<Entry> entries_; // index = handle - 1
    std::vector<std::unique_ptr<uint64_t[]>> images_;
};

} // namespace platform
