#include "services/com_access.h"

#include "services/service_cast.h"

namespace vorta
{

IComService* getComService()
{
    return serviceCast<IComService>(
               GetServiceRegistry()->findService(instance_name::com, classification::service))
        .get();
}

IComService* vortaCom::get()
{
    static IComService* const com = getComService();
    return com;
}

IComService* vortaCom::tryGet()
{
    static constinit IComService* com = nullptr;
    if (!com)
        com = getComService();
    return com;
}

IComService* vortaCom::tryGetSafe() { return getComService(); }

} // namespace vorta
