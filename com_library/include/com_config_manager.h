/// Saves the configuration of components as an XML file, and loads it back.
#pragma once

#include "com_types.h"

/// What the block tells beside `StatusID`.
struct VtComConfigManagerInfoType
{
    VtComDiagType Diag;
};

/// Exports the configuration of a component into a file, or imports it.
///
/// A rising `Export` or `Import` starts the job, also when the input is TRUE before `Enable` is; `Export` goes first.
/// After a restart of the modules the block is enabled anew, so a command that is still TRUE runs once more. An edge
/// that comes while `CommandBusy` is TRUE, or in the call in which it falls, is lost. A job goes on when `Enable` falls.
///
/// An import replaces the sections that the file names and leaves all others; one that finds nothing for the component
/// is no error. A file that is not well-formed changes nothing, but after `vtCOM_ERR_CONFIG_IMPORT_ERR` the section with
/// the faulty property holds only what came before it. Integers are read as far as they are digits. A pattern sees the
/// base directory of the device, and a directory that fits it fails like a missing file.
///
/// A file without a version has the older layout. Of the name of a user group only the first 10 bytes are kept then, so
/// groups that agree in those merge.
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
