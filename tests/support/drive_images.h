/// Makes the controller's modules with the software of drives: "drx40bsl" and "drx40sys".
#pragma once

#include "bench/controller.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace test_support
{

/// One image, and the drives that it is for. The length counts from the start of its block.
struct DriveImage
{
    uint16_t announced_by;
    uint32_t length;
    uint16_t version;
    uint8_t drive_type; ///< exactly this one
    std::array<uint8_t, 5> date = {1, 2, 3, 4, 5};
    uint8_t revisions = 0x0F; ///< lowest and highest, a digit each
};

class ImageBlock
{
public:
    static constexpr uint32_t information_at = 100;

    ImageBlock& byte(uint32_t at, uint8_t value)
    {
        bytes_[at] = static_cast<char>(value);
        return *this;
    }
    ImageBlock& information(uint32_t at, uint8_t value) { return byte(information_at + at, value); }
    ImageBlock& word(uint32_t at, uint32_t value)
    {
        for (uint32_t i = 0; i < 4; ++i)
            byte(at + i, value >> (24 - 8 * i));
        return *this;
    }
    const std::string& bytes() const { return bytes_; }

private:
    std::string bytes_ = std::string(512, '\0');
};

inline std::string image_bytes(const DriveImage& image)
{
    ImageBlock block;
    block.word(14, image.length).word(32, ImageBlock::information_at);
    block.information(0, image.version >> 8).information(6, image.version & 0xFF);
    for (uint32_t i = 0; i < image.date.size(); ++i)
        block.information(7 + i, image.date[i]);
    block.information(29, 255)
        .information(30, image.announced_by >> 8)
        .information(31, image.announced_by & 0xFF);
    block.information(32, image.revisions).information(33, image.drive_type);
    std::string all = block.bytes();
    for (uint32_t i = all.size(); i < image.length; ++i)
        all += static_cast<char>(i);
    return all;
}

/// A module with several images; `version` is that of the module.
inline platform::ModuleImage system_module(const std::string& name, uint16_t version,
                                           const std::vector<DriveImage>& images)
{
    ImageBlock head;
    head.byte(2, 'O').byte(17, images.size() + 1).word(36, ImageBlock::information_at).word(40, 512);
    head.information(4, version >> 8).information(10, version & 0xFF).information(33, 254);
    std::string all = head.bytes();
    for (const DriveImage& image : images)
        all += image_bytes(image);
    return {.name = name, .version = version, .raw = all};
}

} // namespace test_support
