#include "network/cycle/network_cycle.h"

#include "core/startup/platform_functions.h"

namespace nc_manager
{

bool NcNetCyc_SIOS_GetHxFunct(global_block& manager)
{
    HxFunct& functions = manager.functions;
    const struct
    {
        const char* name;
        void* slot;
    } needed[] = {
        {"_siosGetTickUsec", &functions.siosGetTickUsec},
        {"_siosTakeDataTypeMutex", &functions.siosTakeDataTypeMutex},
        {"_siosReleaseDataTypeMutex", &functions.siosReleaseDataTypeMutex},
        {"_siosCheckCycleTimeOn", &functions.siosCheckCycleTimeOn},
        {"_siosActivateNotification", &functions.siosActivateNotification},
        {"_siosSubscribeNotification", &functions.siosSubscribeNotification},
        {"_siosUnsubscribeNotification", &functions.siosUnsubscribeNotification},
        {"_imgConsumerAlloc", &functions.imgConsumerAlloc},
        {"_imgConsumerAct", &functions.imgConsumerAct},
        {"_TcNo2Name", &functions.TcNo2Name},
        {"_TcGetHandle", &functions.TcGetHandle},
        {"_TcInfoGetCyclicPriority", &functions.TcInfoGetCyclicPriority},
    };
    for (const auto& function : needed) {
        if (get_p_hx_function(function.name, function.slot, when_missing::silent))
            return true;
    }
    // The stream itself is not part of this manager.
    return true;
}

bool NcNetCyc_SIOS_TaskInstall(global_block&) { return true; }

void NcNetCyc_Global_Funct(global_block&, uint8_t) {}

void NcNetCyc_NcMod_Funct(drive_node&) {}

bool CamTransfer_TaskInstall(global_block&) { return true; }

} // namespace nc_manager
