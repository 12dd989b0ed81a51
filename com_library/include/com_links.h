/// Wires components together. The block that owns a component puts out a link to it, and other blocks take the link
/// in. A link doesn't keep its component alive.
#pragma once

#include "com_types.h"

/// Parents that a program can name without a link: the value stands in `VtComIdentType::address`.
namespace com_parent
{
inline constexpr uint32_t none = 0;
inline constexpr uint32_t main_registry = 1;    ///< "vorta.Com.Main"
inline constexpr uint32_t default_registry = 2; ///< "vorta.Com.Default"
} // namespace com_parent

/// Moves the child below the parent and returns the status. A child whose address is 0 gets a new component, and its
/// link is filled. When the parent refuses a child that has already left its old one, the child has no parent.
COM_FUNCTION int32_t VtComLink(VtComIdentType* parent, VtComIdentType* child);

/// Does `VtComLink` in every call, which is cheap while the child is where it belongs. As long as the parent refuses the
/// child, every call logs an event.
struct VtComLinkToParent
{
    static constexpr char exported_name[] = "VtComLinkToParent";

    VtComIdentType Parent;    ///< in, a link or one of `com_parent`
    VtComIdentType* VtLink;   ///< in, the child
    VtComIdentType VtLinkOut; ///< out, a copy of the child's link, whatever the status is
    int32_t StatusID;         ///< out
};
COM_BLOCK(VtComLinkToParent);

/// Finds a component by its name at a rising `Execute`. The outputs stay until `Execute` falls.
struct VtComGetLink
{
    static constexpr char exported_name[] = "VtComGetLink";

    const char* ComponentName; ///< in
    VtComIdentType VtLink;     ///< out
    int32_t StatusID;          ///< out
    uint8_t Execute;           ///< in
    uint8_t Error;             ///< out
    uint8_t Done;              ///< out, also together with `Error`
    uint8_t ExecuteLatch;      ///< internal
};
COM_BLOCK(VtComGetLink);
