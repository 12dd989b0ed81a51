/*
 * Keeps the installed modules in a list in which a handle is the position plus 1. The three ways
 * to enter a module fetch their entry from place_for, which reuses the one of the same name, and
 * then set its image, without which searches pass it over. Removal blanks an entry but keeps it in
 * the list, so other handles stay right. Section lookup asks the entries first and then reads the
 * image itself.
 */
#include "runtime/module_table.h"

#include <algorithm>
#include <cstring>

#include "runtime/complaints.h"

namespace platform
{
namespace
{

constexpr uint32_t program_header_size = 88;
constexpr uint32_t description_at = 48; ///< in it: section 0

bool has_image(const ModuleTable::Entry& entry) { return entry.image != nullptr; }

Status one_of(const std::vector<ModuleSection>& sections, uint32_t number, ModuleSection& out)
{
    if (number >= sections.size())
        return status::section_missing;
    out = sections[number];
    return status::done;
}

} // namespace

uint32_t ModuleTable::add(const ModuleImage& image)
{
    const std::string bytes = image.bytes();
    Entry& entry = place_for(image.name.c_str());
    entry.kind = image.kind;
    entry.memory_type = user_memory;
    entry.version = image.version;
    entry.image = keep(bytes);
    entry.size = bytes.size();
    return entry.handle;
}

Status ModuleTable::install(void* image, uint8_t memory_type, uint32_t& handle)
{
    const ImageReader reader(image);
    char name[12] = {};
    // Both tests come before place_for, so a rejected image leaves the table and the caller's
    // handle as they were.
    if (!reader.valid())
        return status::wrong_argument;
    if (!reader.name(name))
        return status::name_not_valid;
    Entry& entry = place_for(name);
    entry.kind = reader.kind();
    entry.memory_type = memory_type;
    entry.version = reader.version();
    // The image is entered where it stands, not copied as in add, so its memory must last as long
    // as the entry points to it.
    entry.image = image;
    entry.size = reader.size();
    handle = entry.handle;
    return status::done;
}

uint32_t ModuleTable::add_program(const ModuleDescription& description, const void* code,
                                  uint32_t code_length, const char* name)
{
    if (name == nullptr)
        name = description.name;
    // Version 5 with revision 2 becomes 0x0502.
    const auto version = static_cast<uint16_t>(description.version << 8 | description.revision);
    std::string header = ModuleImage{.name = name, .version = version, .kind = program_kind}.bytes();
    // The built image already has this size: 48 bytes of header and table plus 40 of section 0
    // make 88.
    header.resize(program_header_size);
    Entry& entry = place_for(name);
    entry.kind = program_kind;
    entry.memory_type = user_memory;
    entry.version = version;
    entry.size = program_header_size;
    // Section 0 gets its address further down, once the header has its final place. Section 1 is
    // the code and section 2 an empty one at its end, so extra sections are numbered from 3.
    entry.sections = {
        {nullptr, 0}, {code, code_length}, {static_cast<const uint8_t*>(code) + code_length, 0}};
    entry.sections.insert(entry.sections.end(), description.extra,
                          description.extra + description.extraCount);
    // Has to be set before keep copies the header. With two extra sections the count is 5, while
    // the table in the header knows just 3; section therefore answers for programs from the entry.
    header[section_count_at] = static_cast<char>(entry.sections.size());
    entry.image = keep(header);
    entry.sections[0] = {static_cast<uint8_t*>(entry.image) + description_at,
                         program_header_size - description_at};
    entry.object = description.object;
    entry.object_sections.assign(description.object, description.object + description.objectCount);
    return entry.handle;
}

void ModuleTable::remove(uint32_t handle)
{
    // The entry loses its image and its attachments but keeps its place. As searches by name skip
    // it, the same name entered again gets a new handle.
    if (Entry* entry = find(handle))
        *entry = {.handle = handle, .name = {}, .kind = 0, .memory_type = 0, .version = 0};
}

void ModuleTable::remove(const std::string& name)
{
    if (Entry* entry = find(name.c_str()))
        remove(entry->handle);
}

ModuleTable::Entry* ModuleTable::find(uint32_t handle)
{
    // 0 is ruled out first, since handle - 1 would wrap around.
    return handle != 0 && handle <= entries_.size() && has_image(entries_[handle - 1]) ? &entries_[handle - 1]
                                                                                       : nullptr;
}

ModuleTable::Entry* ModuleTable::find(const char* name)
{
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
        return has_image(entry) && std::strcmp(entry.name, name) == 0;
    });
    return found != entries_.end() ? &*found : nullptr;
}

const ModuleTable::Entry* ModuleTable::find_image(const void* image) const
{
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) {
        return has_image(entry) && entry.image == image;
    });
    return found != entries_.end() ? &*found : nullptr;
}

ModuleTable::Entry* ModuleTable::next_from(uint32_t handle)
{
    // 0 and 1 both begin at the first entry, 3 at index 2. Removed entries are skipped.
    for (uint32_t index = std::max(handle, 1u) - 1; index < entries_.size(); ++index)
        if (has_image(entries_[index]))
            return &entries_[index];
    return nullptr;
}

Status ModuleTable::section(const void* module, uint32_t number, ModuleSection& out) const
{
    if (module == nullptr)
        return status::module_missing;
    // The entries go first because an inner object is known by its address alone and a program's
    // extra sections are missing from its header. Removed entries hold NULL in both pointers and
    // cannot match here.
    for (const Entry& entry : entries_) {
        if (entry.image == module && entry.kind == program_kind)
            return one_of(entry.sections, number, out);
        if (entry.object == module)
            return one_of(entry.object_sections, number, out);
    }
    const ImageReader reader(module);
    uint32_t start = 0;
    if (!reader.valid())
        return status::module_missing;
    if (!reader.section(number, start, out.length))
        return status::section_missing;
    out.address = static_cast<const uint8_t*>(module) + start;
    return status::done;
}

void ModuleTable::check_attachments()
{
    for (const Entry& entry : entries_)
        if (entry.attached != 0)
            complain("module %s is still attached (%d)", entry.name, entry.attached);
}

ModuleTable::Entry& ModuleTable::place_for(const char* name)
{
    Entry* entry = find(name);
    if (entry == nullptr) {
        // The new entry has no image yet, so the caller must set one before the module can be
        // found. Growing a deque at its end leaves references to the other entries valid.
        entries_.push_back({.handle = static_cast<uint32_t>(entries_.size() + 1),
                            .name = {},
                            .kind = 0,
                            .memory_type = 0,
                            .version = 0});
        entry = &entries_.back();
        std::strncpy(entry->name, name, sizeof entry->name - 1);
    }
    // Drops what belonged to a replaced program; otherwise its inner object would still be
    // answered for. The attachment count is left alone, so a replacement does not lose it.
    entry->sections.clear();
    entry->object_sections.clear();
    entry->object = nullptr;
    return *entry;
}

void* ModuleTable::keep(const std::string& bytes)
{
    // Words of 8 bytes give the image their alignment, and the extra one makes up for the
    // division: 88 bytes get 12 words. The arrays stay put when images_ grows, so pointers to
    // older images remain valid.
    images_.push_back(std::make_unique<uint64_t[]>(bytes.size() / sizeof(uint64_t) + 1));
    std::memcpy(images_.back().get(), bytes.data(), bytes.size());
    return images_.back().get();
}

} // namespace platform
