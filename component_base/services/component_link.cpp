#include "services/component_link.h"

#include "services/service_cast.h"

namespace vorta
{
namespace
{

constexpr unsigned long lowest_address = 1024;

/// Fetched once; false as long as there is no communication service.
bool getLinkMask(unsigned long& mask)
{
    static constinit bool known = false;
    static constinit unsigned long value = 0;
    if (!known) {
        IComService* com = vortaCom::tryGet();
        if (!com)
            return false;
        value = com->linkMask();
        known = true;
    }
    mask = value;
    return true;
}

} // namespace

long Internal::validateLink(const unsigned long (&link)[2])
{
    unsigned long mask = 0;
    if (!getLinkMask(mask))
        return link_status::activation;
    if (link[1] != (link[0] ^ mask))
        return link_status::corrupt;
    if (link[0] < lowest_address)
        return link_status::invalid;
    return 0;
}

XpIfl::Pointer<IRegistry> vtLinkCast(VtComIdentType& link)
{
    const unsigned long words[2] = {link.address, link.check};
    if (Internal::validateLink(words))
        return {};
    return serviceCast<IRegistry>(words[0]);
}

long VtLinkPolicies::ImmutableLink::check(const VtComIdentType& link)
{
    if (firstUse_) {
        firstUse_ = false;
        address_ = link.address;
    }
    return link.address == address_ ? 0 : link_status::changed;
}

} // namespace vorta
