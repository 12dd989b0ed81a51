#include "runtime/runtime_queries.h"

#include "symbols.h"
#include "system_globals.h"

#include <algorithm>
#include <iterator>

namespace KQ::Core
{
namespace
{

/// NULL until the controller has published its record.
const SystemGlobals* _GetSysGlobalsPtr()
{
    static constinit const uint32_t* anchor = nullptr;
    if (!anchor)
        anchor = GetRpsAnchorAddress(0);
    return anchor ? reinterpret_cast<const SystemGlobals*>(*anchor) : nullptr;
}

bool _IsHxSim_legacy()
{
    const SystemGlobals* globals = _GetSysGlobalsPtr();
    return globals && globals->targetKind == platform::simulated_target;
}

bool _IsHxSim_resolve();

bool (*fnCall_IsHxSim)() = _IsHxSim_resolve;

/// Newer controllers tell it themselves.
bool _IsHxSim_resolve()
{
    void* function = GetAddressOfSymbol("targetIsHxSim");
    fnCall_IsHxSim = function ? reinterpret_cast<bool (*)()>(function) : _IsHxSim_legacy;
    return fnCall_IsHxSim();
}

} // namespace

bool IsServiceMode()
{
    const SystemGlobals* globals = _GetSysGlobalsPtr();
    return globals && globals->serviceMode != 0;
}

bool IsHxSim() { return fnCall_IsHxSim(); }

const char* GetHxVersionStr()
{
    static constinit char text[6] = "";
    if (text[0])
        return text;
    const SystemGlobals* globals = _GetSysGlobalsPtr();
    // The four characters are one signed number of the controller: it is positive when they are there.
    if (!globals || globals->version[0] <= 0 || globals->version[3] < 0)
        return nullptr;
    const char* version = globals->version;
    const char shown[] = {version[0], version[1], '.', version[2], version[3]};
    std::copy(std::begin(shown), std::end(shown), text);
    return text;
}

void GetRealtime(CRealtime& time)
{
    RtkGetRealTimeClock(&time);
    time.weekday %= 7;
}

unsigned long GetUsecCounter() { return RtkReadUsecCounter(); }

void* GetAddressOfSymbol(const char* name)
{
    void* address = nullptr;
    return name && SystemGotSearch(name, &address, nullptr) == 0 ? address : nullptr;
}

} // namespace KQ::Core

bool IsServiceMode() { return KQ::Core::IsServiceMode(); }
bool IsHxSim() { return KQ::Core::IsHxSim(); }
const char* GetHxVersionStr() { return KQ::Core::GetHxVersionStr(); }
