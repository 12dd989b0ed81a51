// Entries of the module: it publishes its start function in the configuration record of the NC manager, which
// then starts the emulation and runs its cycle.

#include "error_numbers.h"
#include "logbook.h"
#include "module/emulation_start.h"
#include "module_entry.h"
#include "selectors.h"
#include "state/emulation.h"
#include "symbols.h"

namespace drive_emulation
{

namespace
{

constexpr uint16_t first_channel = 1;

PXC_NcCfg* accept(uint16_t status, PXC_NcCfg* record, const char* text)
{
    if (status == 0)
        return record;
    if (status != platform::status::no_nc_object) // without a manager there is nothing to emulate
        ER_write_string(error::log_error_text, status, platform::severity::warning, 0, text);
    return nullptr;
}

} // namespace

PXC_NcCfg* pxcCfgPtr(uint16_t type, uint16_t subtype)
{
    using provider = uint16_t (*)(uint16_t type, uint16_t subtype, PXC_NcCfg * *out);
    using allocator = uint16_t (*)(uint16_t kind, uint16_t node, uint16_t type, uint16_t channel, void** out);

    PXC_NcCfg* record = nullptr;
    void* function = nullptr;
    if (SystemGotSearch("tmkGetPxcCfgPtr", &function, nullptr) == 0) {
        const uint16_t status = reinterpret_cast<provider>(function)(type, subtype, &record);
        return accept(status, record, "DrxPxc: Error when accessing DrxDrv NcConfig");
    }
    if (SystemGotSearch("ncalloc", &function, nullptr) == 0) {
        void* address = nullptr;
        const uint16_t status =
            reinterpret_cast<allocator>(function)(ncalloc_network_kind, ncalloc_any, type, subtype, &address);
        return accept(status, static_cast<PXC_NcCfg*>(address),
                      "DrxPxc: Error when accessing DRX40MAN NcConfig");
    }
    ER_write_string(error::log_error_text, 0, platform::severity::warning, 0,
                    "DrxPxc: NcConfig access function not available");
    return nullptr;
}

} // namespace drive_emulation

using namespace drive_emulation;

extern "C" int32_t DRX40PXC_init(int32_t phase)
{
    if (phase != 1)
        return 0;
    if (PXC_NcCfg* record = pxcCfgPtr(NCALLOC_PXC_CFG, first_channel)) {
        record->interface_version = pxc_interface_version;
        record->start = ncPxcStart;
    }
    return 0;
}

extern "C" int32_t DRX40PXC_exit()
{
    if (pxc.configuration != nullptr) {
        pxc.configuration->start = nullptr;
        pxc.configuration->cyclic = nullptr;
        pxc.configuration = nullptr;
    }
    return 0;
}

const ModuleDescription platform_module_description = {.name = "drx40pxc", .version = 0x52, .revision = 0x40};
PLATFORM_MODULE_ENTRIES(DRX40PXC_init, DRX40PXC_exit)
