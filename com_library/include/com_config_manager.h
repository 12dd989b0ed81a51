/// Saves the configuration of components as an XML file, and loads it back.
#pragma once

#include "com_types.h"

struct VtComConfigManagerInfoType
{
    VtComDiagType Diag;
};

/// A rising `Export` or `Import` starts the job, also when the input is TRUE before `Enable` is; `Export` goes first.
/// An edge that comes while `CommandBusy` is TRUE is lost. An import replaces the sections that the file names and
/// leaves all others; one that finds nothing for the component is no error. A job goes on when `Enable` falls.
struct VtComConfigManager
{
    static constexpr char exported_name[] = "VtComConfigManager";

    VtComIdentType* VtLink;          ///< in, NULL = the configuration of all components
    const char* DeviceName;          ///< in
    const char* FileName;            ///< in, for an import also a pattern with '*'
    VtComConfigScopeEnum Scope;      ///< in
    int32_t StatusID;                ///< out
    VtComConfigManagerInfoType Info; ///< out
    VtComJobRecord Internal;
    uint8_t Enable;      ///< in
    uint8_t ErrorReset;  ///< in, acts as long as it is TRUE and no job runs
    uint8_t Export;      ///< in
    uint8_t Import;      ///< in
    uint8_t Active;      ///< out
    uint8_t Error;       ///< out
    uint8_t CommandBusy; ///< out
    uint8_t CommandDone; ///< out, the job has ended, also with an error; until both commands are FALSE
};
COM_BLOCK(VtComConfigManager);
