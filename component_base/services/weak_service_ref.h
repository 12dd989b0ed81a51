/// A reference to a service that the communication service fills and empties as the service comes and goes.
#pragma once

#include "com_access.h"

#include <atomic>

namespace vorta
{

namespace Internal
{
/// Withdraws a reference from the communication service that the module knows.
struct StdUnregister
{
    static IComService* com() { return vortaCom::tryGet(); }
};
} // namespace Internal

/// Withdraws it only when the communication service can still be found.
struct TryUnregister
{
    static IComService* com() { return vortaCom::tryGetSafe(); }
};

/// Counts nothing on the service: it remembers one that is alive and forgets it when told.
template <class I, class Unregister>
class WeakServiceRef final : public IServiceRef
{
public:
    WeakServiceRef() = default;
    WeakServiceRef(const WeakServiceRef&) = delete;
    WeakServiceRef& operator=(const WeakServiceRef&) = delete;
    ~WeakServiceRef() override
    {
        if (IComService* com = Unregister::com())
            com->removeServiceRef(*this);
    }

    /// Returns the service with a reference for the time of its use, or nothing when there is none now.
    XpIfl::Pointer<I> get() const { return XpIfl::Pointer<I>(held()); }

    void assign(KQ::IAbstractService* service) override
    {
        if (service == held())
            return;
        if (service)
            announce();
        hold(service && isUsable(*service) ? static_cast<I*>(service) : nullptr);
    }

    long onService(KQ::IAbstractService* service) override
    {
        if (service && service == held())
            hold(nullptr);
        return 0;
    }

private:
    // The service's address with flags in its low bits: one word, which any task may read at any time.
    static constexpr uintptr_t flag_bits = 3;
    static constexpr uintptr_t added_flag = 2; ///< the communication service knows this reference

    I* held() const { return reinterpret_cast<I*>(word_.load() & ~flag_bits); }
    void hold(I* service) { word_ = reinterpret_cast<uintptr_t>(service) | (word_.load() & flag_bits); }

    void announce()
    {
        if (word_.load() & added_flag)
            return;
        if (IComService* com = vortaCom::tryGet()) {
            com->addServiceRef(*this);
            word_ |= added_flag;
        }
    }

    static bool isUsable(KQ::IAbstractService& service)
    {
        if (!service.hasInterface(I::id_))
            return false;
        const bool alive = service.acquire() > 0;
        service.release();
        return alive;
    }

    std::atomic<uintptr_t> word_ = 0;
};

} // namespace vorta
