/// The software of a simulated drive: a boot loader and an operating system, what is burnt over them, and which of the
/// two runs.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace platform::powerlink
{

/// Values of the boot state.
namespace boot_state
{
inline constexpr uint16_t boot_loader = 16;
inline constexpr uint16_t operating_system = 32;
} // namespace boot_state

struct SoftwareModule
{
    uint32_t length = 0; ///< bytes of the image, 0 = the drive has no such module
    uint16_t version = 0;
    std::array<uint8_t, 5> date = {};

    bool present() const { return length != 0 && version != 0; }
};

/// Returns what an image says of itself; an empty module for data that are no image.
SoftwareModule module_of_image(const std::string& image);

enum class SoftwareKind
{
    boot_loader,
    operating_system
};

class DriveSoftware
{
public:
    SoftwareModule boot_loader{8192, 0x2400, {1, 2, 3, 4, 5}};
    SoftwareModule operating_system{65536, 0x5240, {1, 2, 3, 4, 5}};
    uint32_t burn_time = 200'000; ///< µs

    // What goes wrong when a test wants it.
    bool burning_fails = false;
    uint16_t version_after_burning = 0; ///< not 0: another one than that of the image

    SoftwareModule& module(SoftwareKind kind)
    {
        return kind == SoftwareKind::boot_loader ? boot_loader : operating_system;
    }

    void receive(SoftwareKind kind, const std::string& image);
    /// Returns false when nothing was received.
    bool burn(uint64_t now);
    /// 0 busy, 16 done, bit 7 error; stays until the reset.
    uint8_t burn_status(uint64_t now) const;
    /// What was burnt is current now.
    void reset(uint64_t now);

private:
    enum class Download
    {
        none,
        received,
        burning
    };
    Download download_ = Download::none;
    SoftwareKind kind_ = SoftwareKind::operating_system;
    SoftwareModule received_;
    uint64_t burnt_at_ = 0;
};

} // namespace platform::powerlink
