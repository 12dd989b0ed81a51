#include "tasks/mutex.h"

#include "kernel.h"
#include "tasks/exceptions.h"
#include "tasks/kernel_status.h"

namespace KQ::Core
{

Mutex::Mutex(const char* name)
{
    if (const Status error = RtkCreateCriticalSection(name, &id_))
        ThrowRuntimeException(kernelStatus(error), "RtkCreateCriticalSection() <%s> failed (Error %d)",
                              name ? name : "", static_cast<int>(error));
}

Mutex::~Mutex()
{
    if (id_)
        RtkDeleteCriticalSection(id_);
}

void Mutex::lock() { RtkEnterCriticalSection(id_); }
void Mutex::unlock() { RtkLeaveCriticalSection(id_); }

} // namespace KQ::Core
