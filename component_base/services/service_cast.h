/// Turns an object of the framework into the interface that a caller needs; the result is empty when the object doesn't
/// serve it.
#pragma once

#include "com_access.h"

namespace vorta
{

template <class I>
XpIfl::Pointer<I> serviceCast(const XpIfl::Pointer<KQ::IAbstractService>& service)
{
    if (!service || !service->hasInterface(I::id_))
        return {};
    return XpIfl::Pointer<I>(static_cast<I*>(service.get()));
}

/// Returns the interface of the object whose address a checked link holds.
template <class I>
XpIfl::Pointer<I> serviceCast(unsigned long address)
{
    return serviceCast<I>(
        XpIfl::Pointer<KQ::IAbstractService>(reinterpret_cast<KQ::IAbstractService*>(address)));
}

/// Looks a service up by name. Empty when it is absent, has another interface, or there is no communication service.
template <class I>
XpIfl::Pointer<I> findService(IComService* com, const char* name)
{
    if (!com)
        return {};
    return serviceCast<I>(com->getService(name, I::id_.classification));
}

} // namespace vorta
