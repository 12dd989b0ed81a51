/*
 * Turns a system module of the controller into a list of `ncsysmod_drx_desc`, one per image.
 * `open_system_module` comes first, then `init_ncsysmod`, which finds the describing block, checks
 * type and version and reads the images; `clear_ncsysmod_struct` gives everything back. Reading
 * goes through `ncMoRead` in blocks of 512 bytes, and an offset found in the file is used only if
 * a full block can be read there. A module that can't be used ends with `image_count` 0.
 */
#include "network/drive_startup/system_module_image.h"

#include "core/configuration/version_check.h"
#include "core/runtime/platform_functions.h"
#include "core/state/network_trace.h"
#include "data_module.h"
#include "error_numbers.h"
#include "parameter_ids.h"

#include <algorithm>
#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint8_t redirected = 'A';
constexpr uint8_t system_module_type = 'O';
constexpr uint8_t several_images = 254;

/// The head of a module, and of each image in it. Numbers have their high byte first.
class module_block
{
public:
    static constexpr uint32_t size = 512;
    // The last byte taken from the information is at index 33, so 34 bytes must lie inside the
    // block.
    static constexpr uint32_t information_size = 34;

    uint8_t* data() { return bytes_; }
    uint8_t byte(uint32_t offset) const { return bytes_[offset]; }
    uint32_t number(uint32_t offset) const
    {
        // Copied because numbers may stand unaligned, as the length at 14 does. The bytes 00 00 02
        // 00 give 512.
        big_u32 value;
        std::memcpy(&value, bytes_ + offset, sizeof value);
        return value;
    }
    /// The information that the block refers to, 0 when it isn't inside the block.
    const uint8_t* information(uint32_t reference) const
    {
        const uint32_t offset = number(reference);
        // The largest offset is 512 - 34 = 478, whose information ends with byte 511. Nothing is
        // added to the number from the file, so a huge value can't wrap around and pass.
        return offset <= size - information_size ? bytes_ + offset : nullptr;
    }

private:
    uint8_t bytes_[size];
};

// Places in the block of a module.
constexpr uint32_t type_at = 2;
constexpr uint32_t image_count_at = 17; ///< + 1
constexpr uint32_t module_information_at = 36;
constexpr uint32_t next_block_at = 40; ///< first image, or the module behind a redirection

// Places in the block of an image.
constexpr uint32_t image_length_at = 14;
constexpr uint32_t image_information_at = 32;

bool read_block(const global_block& manager, const system_module& module, uint32_t offset,
                module_block& block)
{
    return ncMoRead(manager, module, block.data(), offset, module_block::size) ==
           static_cast<int32_t>(module_block::size);
}

nc_err_rec by_kind(system_module_kind kind, uint16_t boot_loader_error, uint16_t system_error)
{
    return {0, kind == system_module_kind::boot_loader ? boot_loader_error : system_error, 0};
}

nc_err_rec unreadable(system_module_kind kind)
{
    return by_kind(kind, error::bsloader_module_unreadable, error::system_module_unreadable);
}

/// The block that describes the module, behind a redirection if there is one. Returns false when there is none.
bool find_system_block(global_block& manager, system_module& module, module_block& block, uint32_t& offset)
{
    offset = 0;
    if (!read_block(manager, module, offset, block))
        return false;
    write_info_net_trace_pardat1B(*manager.global_node, trace_scope::global, 0, 0,
                                  trace_info::system_module_type, block.byte(type_at));
    // One redirection is followed. The block behind it must itself be of type 'O', so redirections
    // can't lead in a circle. `offset` ends at the block that counts, which in a module with one
    // image is also that of the image.
    if (block.byte(type_at) == redirected) {
        offset = block.number(next_block_at);
        if (!read_block(manager, module, offset, block))
            return false;
    }
    if (block.byte(type_at) == system_module_type)
        return true;
    module.error =
        by_kind(module.kind, error::bsloader_module_without_system, error::system_module_without_system);
    return false;
}

bool take_version(global_block& manager, system_module& module, const uint8_t* information)
{
    // High and low byte stand apart: 0x12 at 4 and 0x34 at 10 give 0x1234. Versions of boot
    // loaders are not compared with the manager's.
    module.version = information[4] << 8 | information[10];
    if (module.kind == system_module_kind::boot_loader ||
        versions_fit(module.version, manager.manager_version))
        return true;
    write_info_net_trace_pardat4B(*manager.global_node, trace_scope::global, 0, 0,
                                  parid::system_module_version, module.version);
    module.error = {0, error::target_system_version_incompatible, 0};
    return false;
}

/// Returns false when the description of the image makes no sense.
bool init_ncsysmod_drx(const module_block& block, uint32_t offset, ncsysmod_drx_desc& image)
{
    const uint8_t* const information = block.information(image_information_at);
    const uint32_t length = block.number(image_length_at);
    // `length` includes the image's own block. The minimum also makes sure that `read_images`
    // moves forward from one image to the next.
    if (!information || length < module_block::size)
        return false;
    image = {.offset = offset,
             .length = length,
             .announce_par_id = static_cast<uint16_t>(information[30] << 8 | information[31]),
             .version = static_cast<uint16_t>(information[0] << 8 | information[6]),
             .drive_type = information[29],
             .hw_revision = information[32],
             .exact_type = information[33]};
    std::memcpy(image.date, information + 7, sizeof image.date);
    // The range has its lower end in the high half: 0x25 stands for types 2 to 5. With 255 both
    // ends become `exact_type`, which can be a full byte and not just 0 to 15.
    const bool exact = image.drive_type == type_is_exact;
    image.min_drive_type = exact ? image.exact_type : image.drive_type >> 4;
    image.max_drive_type = exact ? image.exact_type : image.drive_type & 0xF;
    image.min_hw_revision = image.hw_revision >> 4;
    image.max_hw_revision = image.hw_revision & 0xF;
    return true;
}

bool read_images(const global_block& manager, system_module& module, uint32_t offset, uint16_t count)
{
    if (nc_mem_alloc_and_clear(count * sizeof(ncsysmod_drx_desc), reinterpret_cast<void**>(&module.images)) !=
        0)
        return false;
    // `image_count` is the loop counter, so it covers just the finished descriptions. Images lie
    // end to end: one at 1024 with length 4096 puts the next at 5120.
    for (; module.image_count < count; ++module.image_count) {
        module_block block;
        ncsysmod_drx_desc& image = module.images[module.image_count];
        if (!read_block(manager, module, offset, block)) {
            module.image_count =
                0; // cut off: no drive gets anything, and those whose system fits can still run
            return true;
        }
        if (!init_ncsysmod_drx(block, offset, image))
            return false;
        offset += image.length;
    }
    return true;
}

} // namespace

Failed open_system_module(const global_block& manager, const char* name, system_module& module)
{
    get_ncmod_properties_by_name(manager.functions, name, module.properties);
    if (!module.properties.address)
        return true;
    // With the old set of module functions nothing is attached, and `ncMoRead` copies from the
    // module's address instead.
    if (!manager.functions.old_module_set) {
        module.attached = manager.functions.moAttach(module.properties.handle) == 0;
        return !module.attached;
    }
    return false;
}

void init_ncsysmod(global_block& manager, system_module& module)
{
    module_block block;
    uint32_t offset;
    if (!find_system_block(manager, module, block, offset))
        return;
    const uint8_t* const information = block.information(module_information_at);
    if (!information) {
        module.error = unreadable(module.kind);
        return;
    }
    if (!take_version(manager, module, information))
        return;
    // Set as soon as type and version fit, before the images are read: it says that the module is
    // there, not that it has something for a given drive.
    manager.download.modules_present |= module.kind == system_module_kind::boot_loader
                                            ? module_presence::boot_loader
                                            : module_presence::operating_system;

    const bool several = information[33] == several_images;
    // The stored number is one too high: 4 means three images. A 0 gives -1, which the test `count
    // < 1` refuses, hence the signed type.
    const int count = several ? block.byte(image_count_at) - 1 : 1;
    const uint32_t first = several ? block.number(next_block_at) : offset;
    if (count < 1 || !read_images(manager, module, first, count)) {
        module.error = unreadable(module.kind);
        // Descriptions read before the failure are not used; their memory stays with
        // `module.images` until `clear_ncsysmod_struct`.
        module.image_count = 0;
    }
}

int32_t ncMoRead(const global_block& manager, const system_module& module, void* buffer, uint32_t offset,
                 uint32_t length)
{
    if (!module.properties.address)
        return -1;
    if (module.attached)
        return manager.functions.moReadS(module.properties.handle, buffer, offset, length);
    const uint32_t size = size_in_module_table(module.properties);
    // Tested first so that `size - offset` can't fall below zero. In a module of 1000 bytes, 512
    // from offset 800 give 200, and offset 1000 gives 0.
    if (offset > size)
        return -1;
    const uint32_t count = std::min(length, size - offset);
    std::memcpy(buffer, static_cast<const uint8_t*>(module.properties.address) + offset, count);
    return static_cast<int32_t>(count);
}

void clear_ncsysmod_struct(const global_block& manager, system_module& module)
{
    // The structure is zeroed at the end, so a second call finds neither memory nor an attachment
    // to release.
    if (module.images)
        nc_mem_free(module.images);
    if (module.attached)
        manager.functions.moDetach(module.properties.handle);
    module = {};
}

bool ncmod_compatibel_to_ncsysmod_drx(const drive_node& node, const ncsysmod_drx_desc& image)
{
    return node.drive_type >= image.min_drive_type && node.drive_type <= image.max_drive_type &&
           node.hw_revision >= image.min_hw_revision && node.hw_revision <= image.max_hw_revision;
}

} // namespace nc_manager
