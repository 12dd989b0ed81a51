/// Negative answers of the framework's services.
#pragma once

namespace platform::framework_status
{

constexpr long error(unsigned long word) { return static_cast<long>(word); }

inline constexpr long service_missing = error(0xC09003E9);
inline constexpr long not_attached = error(0xC09003F3);
inline constexpr long name_taken = error(0xC09003F7);
inline constexpr long not_served = error(0xC09003E8);
inline constexpr long text_missing = error(0xC0900001);
inline constexpr long unit_unknown = error(0xC0900002);

} // namespace platform::framework_status
