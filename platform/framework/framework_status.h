/// What goes wrong in the framework's services.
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
inline constexpr long not_found = error(0xC0900003);
inline constexpr long not_xml = error(0xC0900004);
inline constexpr long pending = error(0x9000FFFF); ///< begun, and not yet done
inline constexpr long walk_stopped = 0x4090060D;   ///< by the visitor; this one is not negative

} // namespace platform::framework_status
