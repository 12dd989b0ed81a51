/*
 * Looks up the controller's functions by name, stores their addresses in HxFunct, and wraps the
 * kernel's memory calls. InitHxFunct() goes from the indispensable to the optional: a complete set
 * of module functions, then the required functions, then those whose absence only leaves an empty
 * slot or a cleared flag. Tables pair a symbol name with the offset of its slot, so that
 * find_set() can fill any group with one loop.
 */
#include "core/runtime/platform_functions.h"

#include "core/state/logbook_entries.h"

#include "memory.h"
#include "symbols.h"

#include <cctype>
#include <cstddef>
#include <cstring>

namespace nc_manager
{
namespace
{

struct function_slot
{
    const char* name;
    size_t offset; ///< in HxFunct
};

// Name and offset come from the same member, so they cannot drift apart. The symbol gets a leading
// underscore: `moGetFirst` is looked up as "_moGetFirst".
#define HX_FUNCTION(function)                                                                                \
    {                                                                                                        \
        "_" #function, offsetof(HxFunct, function)                                                           \
    }

constexpr function_slot new_module_set[] = {
    HX_FUNCTION(moGetFirst),   HX_FUNCTION(moGetNext),
    HX_FUNCTION(moFindByName), HX_FUNCTION(moHandleToDataObjId),
    HX_FUNCTION(moGetNameRef), HX_FUNCTION(moGetModulePtr),
    HX_FUNCTION(moGetType),    HX_FUNCTION(moGetMemType),
    HX_FUNCTION(moAttach),     HX_FUNCTION(moDetach),
    HX_FUNCTION(moOffset),     HX_FUNCTION(moReadS),
    HX_FUNCTION(moGetVersion), HX_FUNCTION(moGetRevision),
    HX_FUNCTION(KQ_installEx),
};

constexpr function_slot old_module_set[] = {
    HX_FUNCTION(KQ_install),
    HX_FUNCTION(SS_get_tab),
    HX_FUNCTION(MO_modul_search),
};

constexpr function_slot required[] = {
    HX_FUNCTION(TcGetCurrentProgramId),
    HX_FUNCTION(cypGetTcNo),
};

constexpr function_slot programs[] = {
    HX_FUNCTION(cypCreateDynamicProg),
    HX_FUNCTION(cypDeleteDynamicProg),
    HX_FUNCTION(cypCreateDynamicProgEx),
};

constexpr function_slot optional[] = {
    HX_FUNCTION(UserLogEvent),       HX_FUNCTION(siosGetTimeUsec),
    HX_FUNCTION(siosGetTickUsec),    HX_FUNCTION(TcNo2Name),
    HX_FUNCTION(TcGetHandle),        HX_FUNCTION(TcInfoGetCycleOutputReleaseDisplacement),
    HX_FUNCTION(HXRegDirectGetLong), HX_FUNCTION(CopyKqmModuleByName),
};

#undef HX_FUNCTION

// The slots have different function pointer types; an untyped address lets one loop fill them all.
void* slot_of(HxFunct& functions, const function_slot& function)
{
    return reinterpret_cast<uint8_t*>(&functions) + function.offset;
}

/// Looks a set up and answers a bit for each function that is missing.
template <size_t Count>
uint32_t find_set(HxFunct& functions, const function_slot (&set)[Count],
                  when_missing missing = when_missing::silent)
{
    // Bit i stands for set[i], so a set can have at most 32 entries; the largest here has 15. When
    // only `moGetNext` is missing from the new set, the result is 1 << 1 = 2.
    uint32_t missing_functions = 0;
    for (size_t i = 0; i < Count; ++i) {
        if (get_p_hx_function(set[i].name, slot_of(functions, set[i]), missing))
            missing_functions |= 1u << i;
    }
    return missing_functions;
}

template <size_t Count>
void log_missing(const function_slot (&set)[Count], uint32_t missing_functions)
{
    // Each missing function gets its own entry, and all of them carry the whole mask as info.
    for (size_t i = 0; i < Count; ++i) {
        if (missing_functions & 1u << i)
            ER_write_string(log_number::function_missing, missing_functions, platform::severity::error, 0,
                            log_text("\"%s\" (see info)", set[i].name));
    }
}

/// Module functions: the new set, else the old one. Returns true when neither is complete.
bool find_module_functions(HxFunct& functions)
{
    // Both sets are looked up silently, because a gap in the new set is no error as long as the
    // old set is complete. Only when both have gaps are the missing functions of both logged.
    const uint32_t missing_new = find_set(functions, new_module_set);
    if (missing_new == 0)
        return false;
    const uint32_t missing_old = find_set(functions, old_module_set);
    if (missing_old == 0) {
        // The module look-up branches on this flag. It must be set here, since some slots of the
        // new set may be filled even though the set is incomplete.
        functions.old_module_set = 1;
        return false;
    }
    log_missing(new_module_set, missing_new);
    log_missing(old_module_set, missing_old);
    return true;
}

} // namespace

Failed get_p_global_function(const char* name, void* slot, when_missing missing)
{
    void* function = nullptr;
    uint32_t info = 0;
    const Status status = SystemGotSearch(name, &function, &info);
    if (status == 0) {
        // The slot is written only on success, so a default that the caller put there survives a
        // failed search.
        std::memcpy(slot, &function, sizeof function);
        return false;
    }
    if (missing == when_missing::log_error)
        log_error(log_text("\"%s\" (see info)", name), status);
    if (missing == when_missing::log_warning)
        log_warning(log_text("\"%s\" (see info)", name), status);
    return true;
}

Failed get_p_hx_function(const char* name, void* slot, when_missing missing)
{
    void* const function = sysSymFindByName(name);
    // Written even when the symbol is missing: a null slot is how later code, such as the test for
    // `dynamic_programs` below, sees that a function is not there.
    std::memcpy(slot, &function, sizeof function);
    if (function != nullptr)
        return false;
    if (missing == when_missing::log_error)
        log_error(name);
    if (missing == when_missing::log_warning)
        log_warning(name);
    return true;
}

Failed InitHxFunct(HxFunct& functions)
{
    if (find_module_functions(functions))
        return true;
    // The first missing function ends the start, so later ones in the table are not logged.
    for (const function_slot& function : required) {
        if (get_p_hx_function(function.name, slot_of(functions, function), when_missing::log_error))
            return true;
    }
    get_p_hx_function("_siosGetTimeStamp", &functions.siosGetTimeStamp, when_missing::log_warning);
    get_p_hx_function("_siosClockGetTime", &functions.siosClockGetTime, when_missing::silent);
    get_p_global_function("DT_TO_DTStructure", &functions.DT_TO_DTStructure, when_missing::silent);
    get_p_global_function("DTStructure_TO_DT", &functions.DTStructure_TO_DT, when_missing::silent);
    find_set(functions, programs);
    // A program that could not be deleted again is of no use, so deletion is required along with
    // either of the two ways to create one. Otherwise install_in_task_class() uses a kernel task.
    functions.dynamic_programs = functions.cypDeleteDynamicProg &&
                                 (functions.cypCreateDynamicProg || functions.cypCreateDynamicProgEx);
    // The mask is dropped: a missing function leaves a null slot and does not stop the start.
    find_set(functions, optional);
    return false;
}

bool HX_has_min_version(const char* version, const char* minimum)
{
    // Both strings need at least four characters. The digits decide first: "B450" is below "A460"
    // because 450 < 460, whatever the letters are.
    const int digits = std::memcmp(version + 1, minimum + 1, 3);
    if (digits != 0)
        return digits > 0;
    // Only the letter of `version` is raised to upper case, so `minimum` must be given with a
    // capital: "b460" meets "A460".
    return std::toupper(static_cast<unsigned char>(version[0])) >= minimum[0];
}

uint16_t nc_mem_alloc_and_clear(uint32_t size, void** address)
{
    constexpr uint32_t plain = 3;
    return static_cast<uint16_t>(RtkAllocateMemory(size, platform::memory_zeroed | plain, address));
}

uint16_t nc_mem_free(void* address) { return static_cast<uint16_t>(RtkFreeMemory(address, 0)); }

} // namespace nc_manager
