/// What the blocks of the component library have in common: their status words and the parts of their records. In a
/// block's record the BOOLs come last, one byte each. A record filled with zeros is an idle block.
#pragma once

#include "registry.h"

#include <cstdint>

/// These declare an exported function, and the function of the block whose record is `struct name`.
#define COM_FUNCTION extern "C" __attribute__((visibility("default")))
#define COM_BLOCK(name) COM_FUNCTION void name(struct name* block)

/// The library's own values of `StatusID`. Status words of the framework (facility 0x090) appear there too.
enum VtComErrorEnum : int32_t
{
    vtCOM_NO_ERROR = 0,
    vtCOM_ERR_ACTIVATION = int32_t(0xC0910001),          ///< a service, a component or memory is missing
    vtCOM_ERR_VTLINK_NULL = int32_t(0xC0910002),         ///< no link is given
    vtCOM_ERR_VTLINK_INVALID = int32_t(0xC0910003),      ///< the link's address can't be one
    vtCOM_ERR_VTLINK_CHANGED = int32_t(0xC0910004),      ///< another link than at the activation
    vtCOM_ERR_VTLINK_CORRUPT = int32_t(0xC0910005),      ///< the link's two words don't match
    vtCOM_ERR_LINK_NOT_POSSIBLE = int32_t(0xC0910100),   ///< the component could not be moved
    vtCOM_ERR_FILE_SYSTEM = int32_t(0xC0910101),         ///< a file could not be written or read
    vtCOM_ERR_INVALID_FILE_DEV = int32_t(0xC0910102),    ///< no device name
    vtCOM_ERR_INVALID_FILE_NAME = int32_t(0xC0910103),   ///< no file name
    vtCOM_ERR_NO_CONFIG_IMPORT = int32_t(0xC0910104),    ///< a file held nothing for the component
    vtCOM_ERR_MISSING_UICONNECT = int32_t(0xC0910105),   ///< the log viewer has no `UIConnect`
    vtCOM_ERR_CONFIG_IMPORT_ERR = int32_t(0xC0910106),   ///< a file was rejected while it was applied
    vtCOM_ERR_WRONG_FILTER_STRING = int32_t(0xC0910107), ///< a filter text has an error
    vtCOM_ERR_COMPONENT_NOT_FOUND = int32_t(0xC0910108), ///< no component has that name
};

/// Bits 31 and 30 of a status word tell how grave it is.
enum VtComSeveritiesEnum : int32_t
{
    vtCOM_SEV_SUCCESS = 0,
    vtCOM_SEV_INFORMATIONAL = 1,
    vtCOM_SEV_WARNING = 2,
    vtCOM_SEV_ERROR = 3,
};

/// Bits 27 to 16 of a status word tell who has made it.
enum VtComFacilitiesEnum : int32_t
{
    vtCOM_FAC_UNDEFINED = -1,
    vtCOM_FAC_HXCORE = 0,
    vtCOM_FAC_SAFETY1 = 1,
    vtCOM_FAC_SAFETY2 = 2,
    vtCOM_FAC_TMK1 = 96,
    vtCOM_FAC_TMK2 = 97,
    vtCOM_FAC_TMKAXIS = 98,
    vtCOM_FAC_TMKAXESGROUP = 99,
    vtCOM_FAC_TMKHXNCGROUP = 103,
    vtCOM_FAC_QRX = 105,
    vtCOM_FAC_VORTA_INTERNAL = 144,
    vtCOM_FAC_VORTA_CORE = 145,
    vtCOM_FAC_VORTA_INFRASTRUCTURE = 146,
    vtCOM_FAC_VORTA_MECHATRONIC = 147,
    vtCOM_FAC_VORTA_INDUSTRY = 148,
};

/// The values of a `Scope` input: which components a block works on.
enum VtComConfigScopeEnum : int32_t
{
    vtCOM_CONFIG_SCOPE_COMPONENT = 0, ///< the linked component alone
    vtCOM_CONFIG_SCOPE_BRANCH = 1,    ///< the linked component and all below it
};

/// A status word and its fields.
struct VtComStatusIDType
{
    VtComErrorEnum ID;
    VtComSeveritiesEnum Severity;
    VtComFacilitiesEnum Facility;
    uint16_t Code; ///< the low 16 bits
};

/// The diagnosis in the `Info` output of a block.
struct VtComDiagType
{
    VtComStatusIDType StatusID;
};

/// What a block that works in the background keeps between its calls. A program leaves it alone.
struct VtComJobRecord
{
    enum class State : uint32_t
    {
        idle = 0,
        running = 3,
        stopping = 4, ///< the log viewer is disabled and waits for the worker
    };

    void* object;
    State state;
};
