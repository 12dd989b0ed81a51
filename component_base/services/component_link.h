/// Links to components, which user programs keep in their variables and may overwrite: each is checked before use.
#pragma once

#include "registry.h"

namespace vorta
{

namespace link_status
{
/// There is no communication service, or no such component.
inline constexpr long activation = static_cast<long>(0xC0910001);
inline constexpr long null = static_cast<long>(0xC0910002);    ///< no link given
inline constexpr long invalid = static_cast<long>(0xC0910003); ///< the address can't be one
inline constexpr long changed = static_cast<long>(0xC0910004); ///< another link than before, while in use
inline constexpr long corrupt = static_cast<long>(0xC0910005); ///< the second word doesn't match the first
} // namespace link_status

namespace Internal
{
/// Returns 0 for a link that is well-formed, else a `link_status`.
long validateLink(const unsigned long (&link)[2]);
} // namespace Internal

/// Returns the linked component, or nothing when the link is not well-formed or names none.
XpIfl::Pointer<IRegistry> vtLinkCast(VtComIdentType& link);

namespace VtLinkPolicies
{

/// The link of a block whose component must stay the same as long as it is active.
class ImmutableLink
{
public:
    /// Returns 0, or `link_status::changed` when the link is not that of the first use. The link must be well-formed.
    long check(const VtComIdentType& link);

private:
    bool firstUse_ = true;
    unsigned long address_ = 0;
};

/// The link of a block that follows each change of it.
class MutableLink
{
public:
    virtual ~MutableLink() = default;
    virtual void autoReset() {}
    virtual void linkChanged() {}

private:
    [[maybe_unused]] bool firstUse_ = true;
    [[maybe_unused]] unsigned long words_[2] = {};
};

} // namespace VtLinkPolicies
} // namespace vorta
