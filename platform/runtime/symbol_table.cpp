/*
 * Answers look-ups of functions by name and provides the shared system record together with the
 * anchor word that leads to it. Library functions and kernel functions have separate look-ups.
 * Both ask the test's changes first and then a fixed list, and only a listed name goes on to
 * `dlsym`, so a function that is merely linked in stays unfound. Changes last until they are
 * restored, the record until it is renewed.
 */
#include "symbol_table.h"

#include "platform_call.h"
#include "symbols.h"

#include <algorithm>
#include <dlfcn.h>
#include <map>
#include <string_view>

using namespace platform;

namespace
{

/// Found under their own name.
constexpr std::string_view library_functions[] = {
    "plConfig",    "plCECreate", "plCEDelete",        "plState",           "plAction",      "plAcycOpen",
    "plAcycClose", "plAcycRead", "plAcycInvite",      "plAcycWrite",       "plGetNodeInfo", "FileCreate",
    "FileOpen",    "FileClose",  "FileRead",          "FileWrite",         "FileCopy",      "FileDelete",
    "ncda_wr",     "ncalloc",    "DT_TO_DTStructure", "DTStructure_TO_DT", "targetIsHxSim",
};

/// Found with an underscore in front.
constexpr std::string_view kernel_functions[] = {
    // Task classes
    "TcGetCurrentProgramId",
    "cypGetTcNo",
    "cypCreateDynamicProg",
    "cypCreateDynamicProgEx",
    "cypDeleteDynamicProg",
    "TcNo2Name",
    "TcGetHandle",
    "TcInfoGetCyclicPriority",
    "TcInfoGetCycleOutputReleaseDisplacement",
    // Clocks and configuration
    "siosGetTimeStamp",
    "siosGetTimeUsec",
    "siosGetTickUsec",
    "siosClockGetTime",
    "HXRegDirectGetLong",
    // Modules
    "moGetFirst",
    "moGetNext",
    "moFindByName",
    "moAttach",
    "moDetach",
    "moGetVersion",
    "moGetRevision",
    "moGetModulePtr",
    "moGetNameRef",
    "moGetType",
    "moGetMemType",
    "moHandleToDataObjId",
    "moOffset",
    "moReadS",
    "KQ_installEx",
    "CopyKqmModuleByName",
    // Logs and files
    "UserLogEvent",
    "eventLogIdToHandle",
    "eventLogCurrentRecordIdGet",
    "eventLogNextRecordIdGet",
    "eventLogRead",
    "eventLogBinaryDataRead",
    "hwtreeShowEx",
    "fopen",
};

/// `fopen` itself belongs to the C library.
const char* linked_name(std::string_view name) { return name == "fopen" ? "platform_fopen" : name.data(); }

template <size_t count>
bool contains(const std::string_view (&names)[count], std::string_view name)
{
    return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

// One map serves both look-ups; the underscore keeps kernel names apart from library names. The
// transparent comparison finds a C string without building a `std::string`.
std::map<std::string, void*, std::less<>>& changed_symbols()
{
    static std::map<std::string, void*, std::less<>> symbols; ///< nullptr = hidden
    return symbols;
}

void* find_library_function(const char* name)
{
    // An entry decides even when it holds nullptr. Going on to the list in that case would bring a
    // hidden function back.
    if (const auto changed = changed_symbols().find(name); changed != changed_symbols().end())
        return changed->second;
    return contains(library_functions, name) ? dlsym(RTLD_DEFAULT, name) : nullptr;
}

void* find_kernel_function(const char* name)
{
    if (const auto changed = changed_symbols().find(name); changed != changed_symbols().end())
        return changed->second;
    // The first character is tested before `name + 1` is used, so an empty name ends here.
    // "_moGetNext" finds `moGetNext`, "moGetNext" finds nothing, and "_fopen" leads to
    // `platform_fopen`.
    return name[0] == '_' && contains(kernel_functions, name + 1) ? dlsym(RTLD_DEFAULT, linked_name(name + 1))
                                                                  : nullptr;
}

SystemGlobals globals;
uint32_t globals_anchor = 0;

} // namespace

namespace platform
{

void hide_symbol(const std::string& name) { changed_symbols()[name] = nullptr; }
void replace_symbol(const std::string& name, void* function) { changed_symbols()[name] = function; }
void restore_symbols() { changed_symbols().clear(); }

SystemGlobals& system_globals() { return globals; }

void renew_system_globals(const std::string& version, uint16_t target_kind, bool service_mode)
{
    // Everything is cleared first, so no rest of a longer old version stays behind the new one.
    globals = {};
    // A version longer than its field is cut to the field's size.
    std::copy_n(version.begin(), std::min(version.size(), sizeof globals.version), globals.version);
    globals.targetKind = target_kind;
    globals.serviceMode = service_mode;
    // Also undoes an earlier withdrawal of the record by a test.
    offer_system_globals(true);
}

void offer_system_globals(bool offered)
{
    // The word has 32 bits, so the record's address must fit into them. A 0 tells callers that
    // there is no record.
    globals_anchor = offered ? uint32_t(reinterpret_cast<uintptr_t>(&globals)) : 0;
}

} // namespace platform

Status SystemGotSearch(const char* name, void** slot, uint32_t* info)
{
    PLATFORM_CALL(SystemGotSearch);
    if (!name || !slot)
        return status::wrong_argument;
    void* function = find_library_function(name);
    // A hidden function gives the same status as an unknown one, and the caller's slot keeps its
    // old value.
    if (!function)
        return status::symbol_missing;
    *slot = function;
    if (info)
        *info = 0;
    return status::done;
}

void* sysSymFindByName(const char* name)
{
    PLATFORM_CALL(sysSymFindByName);
    return name ? find_kernel_function(name) : nullptr;
}

uint32_t* GetRpsAnchorAddress(uint32_t)
{
    PLATFORM_CALL(GetRpsAnchorAddress);
    // This is the address of the word, not of the record. A caller that keeps it sees when the
    // record is withdrawn or offered again.
    return &globals_anchor;
}

bool targetIsHxSim()
{
    PLATFORM_CALL(targetIsHxSim);
    // Read from the record on each call, so the answer follows a renewal or a test's change to it.
    return globals.targetKind == platform::simulated_target;
}
