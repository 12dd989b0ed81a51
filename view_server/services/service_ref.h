/// A reference to a framework service that is bound when it is used, and again after the service was away.
#pragma once

#include "services/weak_service_ref.h"

#include <optional>

namespace vorta
{

template <class I>
class ServiceRef
{
public:
    explicit constexpr ServiceRef(const char* serviceName) : serviceName_(serviceName) {}

    /// Between these two the reference can be bound.
    void open() { reference_.emplace(); }
    void close() { reference_.reset(); }

    /// Returns the service, looked up if needed; empty when it is not there. It stays for as long as the answer is
    /// held.
    XpIfl::Pointer<I> bind()
    {
        if (!reference_)
            return {};
        if (auto service = reference_->get())
            return service;
        IComService* com = vortaCom::tryGet();
        if (!com || com->bindService(serviceName_, I::id_.classification, *reference_) < 0)
            return {};
        return reference_->get();
    }

    /// Without a look-up.
    XpIfl::Pointer<I> held() const { return reference_ ? reference_->get() : XpIfl::Pointer<I>(); }

private:
    std::optional<WeakServiceRef<I, TryUnregister>> reference_;
    const char* serviceName_;
};

} // namespace vorta
