/// A data module as the engineering tool would deliver it, from a short description:
///
///     ModuleImage{.name = "drx40cfg", .nc_type = 11, .sections = {{2, configuration}}}
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace platform
{

inline constexpr uint8_t data_module_kind = 'F';
inline constexpr uint8_t program_kind = 'P';

// Places in the header of an image.
inline constexpr uint32_t kind_at = 2;
inline constexpr uint32_t section_count_at = 13;

struct ModuleImage
{
    std::string name; ///< at most 10 characters
    uint8_t nc_type = 0;
    uint8_t owner = 128; ///< 128 = NC manager, 144 = CNC software
    uint16_t version = 0x5240;
    std::map<int, std::string> sections = {}; ///< content by number, from 1 on; what is left out is empty
    std::string info = {};                    ///< what follows type and owner in the module's information
    uint8_t kind = data_module_kind;
    /// Not in the form of data modules, but plain bytes (images of drive software); `sections` and `info` don't count.
    std::string raw = {};

    /// Returns the image in one piece. Each section begins at a multiple of 4.
    std::string bytes() const;
};

/// Reading of an image in this form, wherever it lies.
class ImageReader
{
public:
    explicit ImageReader(const void* image) : image_(static_cast<const uint8_t*>(image)) {}

    bool valid() const;
    uint8_t kind() const { return image_[kind_at]; }
    uint32_t size() const;
    uint32_t section_count() const { return image_[section_count_at]; }
    /// Returns false when the image has no such section or its place makes no sense.
    bool section(uint32_t number, uint32_t& start, uint32_t& length) const;
    /// From the module's information, 0 when it cannot be read.
    uint8_t nc_type() const;
    uint16_t version() const;
    /// Returns false when the name is none.
    bool name(char (&text)[12]) const;

private:
    const uint8_t* image_;
};

} // namespace platform
