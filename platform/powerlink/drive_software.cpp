/*
 * Reads the header of a software image and plays its download as a small state machine on the
 * caller's clock. receive() keeps what the image says, burn() sets the time at which it ends,
 * burn_status() compares that time with the present one, and reset() installs the result. The
 * bytes of the image are not kept.
 */
#include "powerlink/drive_software.h"

#include <algorithm>

namespace platform::powerlink
{
namespace
{

constexpr uint8_t burn_busy = 0;
constexpr uint8_t burn_done = 16;
constexpr uint8_t burn_error = 0x80;

// Places in an image block and in the information that it points to; numbers have their high byte first.
constexpr size_t length_at = 14;
constexpr size_t information_at = 32;
constexpr size_t version_at = 0;
constexpr size_t revision_at = 6;
constexpr size_t date_at = 7;
constexpr size_t information_size = 34;

uint32_t read_u32(const std::string& from, size_t at)
{
    uint32_t value = 0;
    for (size_t i = 0; i < 4; ++i)
        value = value << 8 | static_cast<uint8_t>(from[at + i]);
    return value;
}

} // namespace

SoftwareModule module_of_image(const std::string& image)
{
    if (image.size() < information_at + 4)
        return {};
    const size_t information = read_u32(image, information_at);
    // The offset comes from the image, so it is compared first: the subtraction would wrap around
    // otherwise. In 100 bytes the information can begin at 66 at the latest.
    if (information > image.size() || image.size() - information < information_size)
        return {};
    SoftwareModule module{read_u32(image, length_at)};
    // Bytes 0x52 and 0x40 give version 0x5240.
    module.version = static_cast<uint16_t>(static_cast<uint8_t>(image[information + version_at]) << 8 |
                                           static_cast<uint8_t>(image[information + revision_at]));
    std::copy_n(image.begin() + static_cast<long>(information + date_at), module.date.size(),
                module.date.begin());
    return module;
}

void DriveSoftware::receive(SoftwareKind kind, const std::string& image)
{
    kind_ = kind;
    // Data that are no image are received too: burning them starts and then ends in an error.
    received_ = module_of_image(image);
    download_ = Download::received;
}

bool DriveSoftware::burn(uint64_t now)
{
    if (download_ != Download::received)
        return false;
    download_ = Download::burning;
    burnt_at_ = now + burn_time;
    return true;
}

uint8_t DriveSoftware::burn_status(uint64_t now) const
{
    if (download_ != Download::burning || now < burnt_at_)
        return burn_busy;
    return burning_fails || !received_.present() ? burn_error : burn_done;
}

void DriveSoftware::reset(uint64_t now)
{
    // Before the end of burning, or after an error, the old module stays and the download is
    // dropped.
    if (burn_status(now) == burn_done) {
        if (version_after_burning != 0)
            received_.version = version_after_burning;
        module(kind_) = received_;
    }
    download_ = Download::none;
}

} // namespace platform::powerlink
