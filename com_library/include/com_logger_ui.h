/// Shows the log events of a component as a list that an HMI pages through and searches.
///
/// Both filters are texts of items with commas between them and no blanks, for example
/// "ErrorNumber=100-200,Severity=ERROR,Axis1". An entry must fit every tag that is given, and one of the tag's values:
///
///     ErrorNumber, StatusID   a decimal number, or a range min-max; only the last range of a tag counts, and beside
///                             numbers both must hold: "ErrorNumber=100-200,ErrorNumber=300" fits nothing
///     Facility                "VORTA_CORE", "HXCORE", ...
///     Severity                "SUCCESS", "INFORMATIONAL", "WARNING" or "ERROR"
///     Component               a name; an item without a tag is such a name too
#pragma once

#include "com_types.h"

/// The list has so many rows at most.
inline constexpr uint16_t com_logger_rows = 20;

/// What the log viewer is doing, for the HMI.
enum VtComLoggerUIStatusEnum : int32_t
{
    vtCOM_LOGGERUI_IDLE = 0,
    vtCOM_LOGGERUI_REFRESH = 1, ///< a search is under way
    vtCOM_LOGGERUI_ERROR = 2,   ///< the search text was rejected
};

/// The moment at which an event was logged.
struct VtComLoggerUIDateTimeType
{
    uint32_t DateTime; ///< seconds since 1970
    uint32_t Microseconds;
};

/// The rows that the HMI shows, column by column, and its buttons. Row 0 is the newest entry that is shown.
struct VtComLoggerUILoggerListType
{
    char Message[com_logger_rows][256];
    int32_t StatusID[com_logger_rows];
    uint16_t ErrorNumber[com_logger_rows];
    VtComLoggerUIDateTimeType Time[com_logger_rows];
    char Component[com_logger_rows][51];
    VtComFacilitiesEnum Facility[com_logger_rows];
    VtComSeveritiesEnum Severity[com_logger_rows];
    // The HMI sets these buttons and the block resets them. Up leads to newer entries. They move by entries of the
    // buffer, also when a search shows only a few of them.
    uint8_t PageUp;
    uint8_t PageDown;
    uint8_t StepUp;
    uint8_t StepDown;
    // Where the rows lie in the buffer, in percent: 0 is the oldest entry and 100 the newest.
    float RangeStart;
    float RangeEnd;
};

/// What the HMI reads and writes. The block zeroes all of it when it is enabled and when it has stopped.
struct VtComLoggerUIConnectType
{
    VtComLoggerUIStatusEnum Status;
    VtComLoggerUILoggerListType List;
    uint8_t Clear;          ///< like the block's `Clear`; the HMI resets it
    char SearchFilter[256]; ///< which entries of the buffer become rows
};

/// How large the list is, and how it is paged.
struct VtComLoggerUISetupType
{
    /// The number of rows, at most `com_logger_rows`. A record that is filled with zeros shows none.
    uint16_t LoggerListSize = com_logger_rows;
    /// The number of rows that stay in view when a page is turned.
    uint8_t LoggerScrollWindow = 0;
};

/// What the block tells beside `StatusID`.
struct VtComLoggerUIInfoType
{
    uint16_t CurrentBufferEntries;
    VtComDiagType Diag;
};

/// Collects events from the moment when `Active` rises. Scope, filter, buffer size and set-up are read once, when
/// `Enable` rises. The instance should be a process variable: its name becomes that of a component below the linked
/// one, and of the instance's faceplate. Other instances are all called "VtComLoggerUI" and share one faceplate.
///
/// A faulty `EntryFilter` keeps the block from starting. A faulty search text only shows in `UIConnect->Status`. To fill
/// the rows, a search may have to go through the whole buffer within one call: a large buffer belongs in a slow task.
struct VtComLoggerUI
{
    static constexpr char exported_name[] = "VtComLoggerUI";

    VtComIdentType* VtLink;              ///< in, NULL = the events of all components
    VtComConfigScopeEnum Scope;          ///< in; events that come from no component are in every scope
    char EntryFilter[256];               ///< in, which events enter the buffer
    uint16_t BufferSize;                 ///< in, entries; 0 = 100
    VtComLoggerUISetupType UISetup;      ///< in
    VtComLoggerUIConnectType* UIConnect; ///< in
    int32_t StatusID;                    ///< out
    VtComLoggerUIInfoType Info;          ///< out
    VtComJobRecord Internal;
    uint8_t Enable;     ///< in
    uint8_t ErrorReset; ///< in, rising edge
    uint8_t Clear;      ///< in, a rising edge empties the buffer and the list
    uint8_t Active;     ///< out
    uint8_t Error;      ///< out
};
COM_BLOCK(VtComLoggerUI);
