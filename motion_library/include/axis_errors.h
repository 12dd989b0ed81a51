/// Shows the errors of an axis or of the drive network one after the other, with their texts, and acknowledges them.
///
/// Errors of the drive, of the manager and of function blocks all stand in the error list of their axis, and the oldest
/// one is shown until it is acknowledged. That does not take the axis out of ErrorStop: `MC_Reset` does. The blocks that
/// read need no drive, so they also tell why there is none.
///
/// A text takes some cycles, and the user's buffer is in use meanwhile: the block stays Busy for it when its trigger falls.
/// One text is composed at a time, for all axes together.
#pragma once

#include "error_record.h"
#include "motion_block.h"

/// Name of the English texts that the controller has without any text module.
#define BUILT_IN_ERROR_TEXTS "$$HvcEtxEn"

/// Bytes of the shortest buffer that takes a text.
inline constexpr uint16_t shortest_error_text_buffer = 40;

/// Bits of `MC_KQ_ReadAxisError::Mode`.
namespace error_reading
{
inline constexpr uint16_t record_only = 0;
inline constexpr uint16_t with_text = 0x1;
inline constexpr uint16_t acknowledge_all = 0x2; ///< one `Acknowledge` is for all records that are pending
} // namespace error_reading

/// `MC_KQ_CommandError::Command`. A virtual axis knows the first three.
namespace error_command
{
inline constexpr uint16_t warning = 0;
inline constexpr uint16_t error = 1; ///< the movement goes on
inline constexpr uint16_t stop = 2;  ///< an error, and a stop with the limit of the deceleration
inline constexpr uint16_t stop_and_switch_off = 3; ///< as `stop`, and then the controller goes off
inline constexpr uint16_t ramp_and_switch_off = 4; ///< as before, without position control
inline constexpr uint16_t coast = 5; ///< the controller goes off at once; not with a holding brake
} // namespace error_command

/// Where a text goes and what it looks like. It has up to three parts, each beginning a line: parameter, error, information.
struct ErrorTextConfig
{
    uint16_t Format;  ///< bits of `text_format`
    uint16_t Columns; ///< bytes from one line to the next, 4 to `DataLength`
    /// bytes, at least `shortest_error_text_buffer`. All lines have to fit, else there is no text: 80 columns take 400 bytes at most.
    uint16_t DataLength;
    uint16_t reserved_6;
    char* DataAddress;
    char DataObjectName[16]; ///< text module of at most 10 characters, or `BUILT_IN_ERROR_TEXTS`
};

/// Shows the number of the oldest error of an axis, and its text if there is a buffer. `Valid` is FALSE from an
/// acknowledgement until the next error is shown whole. Format and columns are those of the axis structure's `message`;
/// without usable columns a line has 80 bytes.
struct MC_ReadAxisError_typ
{
    static constexpr auto exported_name = "MC_ReadAxisError";

    DRX40AXIS_typ* Axis; ///< in
    char* DataAddress;   ///< in, 0 = no text
    uint16_t DataLength; ///< in, 0 without a text
    /// in, name of a text module or `BUILT_IN_ERROR_TEXTS`; empty = the module that is configured for the axis
    char DataObjectName[13];
    uint16_t ErrorID;        ///< out, an error of this block itself
    uint16_t AxisErrorID;    ///< out, 0 = none
    uint16_t AxisErrorCount; ///< out, records of all kinds that are not acknowledged
    uint16_t DataLengthLatch;
    DRX40AXIS_typ* AxisLatch;
    char NameLatch[12];
    char* DataAddressLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable;      ///< in
    bool Acknowledge; ///< in, a rising edge acknowledges the error that is shown
    bool Valid;       ///< out
    bool Busy;        ///< out
    bool Error;       ///< out
    uint8_t AcknowledgeLatch;
    uint8_t MessageLockKey;
    uint16_t RecordChecksum : 15;
    bool EnableFell : 1;
};
MOTION_BLOCK(MC_ReadAxisError);

/// Shows the oldest error of an axis or of the drive network as a whole record, with its text if `Mode` says so. The text
/// is cleared when the record is acknowledged and when `Enable` falls. An empty module name means the built-in texts.
/// `all_axes()` shows only errors of the network itself, not those of its axes: they need a block each.
struct MC_KQ_ReadAxisError_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadAxisError";

    DRX40AXIS_typ* Axis;           ///< in, or `all_axes()`
    uint16_t Mode;                 ///< in, bits of `error_reading`
    ErrorTextConfig Configuration; ///< in; the buffer may be another one for each record
    uint16_t ErrorID;              ///< out, an error of this block itself
    ErrorRecord_typ ErrorRecord;   ///< out
    uint16_t FunctionErrorCount;   ///< out
    uint16_t AxisErrorCount;       ///< out
    uint16_t AxisWarningCount;     ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t MessageLockKey;
    uint8_t reserved_65[3];
    uint16_t ErrorNumber;
    uint16_t State;
    uint32_t reserved_72;
    uint16_t ModeLatch;
    bool AcknowledgeUsed;
    bool EnableFell;
    bool AcknowledgesAll;
    ErrorTextConfig ConfigurationLatch;
    uint8_t reserved_112[12];
    bool Enable;           ///< in
    bool Acknowledge;      ///< in, acknowledges once each time it is set; set early, it waits for a record
    bool Busy;             ///< out
    bool Valid;            ///< out
    bool Error;            ///< out
    bool ErrorRecordValid; ///< out, the record and its text are there
};
MOTION_BLOCK(MC_KQ_ReadAxisError);

/// Shows which kinds of errors are pending on an axis; with `all_axes()`, on any axis or on the network itself.
struct MC_KQ_AxisErrorCollector_typ
{
    static constexpr auto exported_name = "MC_KQ_AxisErrorCollector";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t ErrorID;    ///< out, an error of this block itself
    DRX40AXIS_typ* AxisLatch;
    uint8_t reserved_12[4];
    uint16_t ErrorNumber;
    uint16_t State;
    bool Enable;        ///< in
    bool Valid;         ///< out
    bool Busy;          ///< out
    bool Error;         ///< out
    bool FunctionError; ///< out: an error of a function block is pending
    bool AxisError;     ///< out: an error of the drive or the manager is pending
    bool AxisWarning;   ///< out
    bool ErrorStop;     ///< out
};
MOTION_BLOCK(MC_KQ_AxisErrorCollector);

/// Fetches the text of any error record; for an `ErrorID` it is enough to fill in `Number`. The text stands in the buffer
/// as long as `Done` shows, and is cleared then. With error 29294 the buffer says why there is no text.
struct MC_KQ_GetErrorText_typ
{
    static constexpr auto exported_name = "MC_KQ_GetErrorText";

    ErrorTextConfig Configuration; ///< in, with a module name
    ErrorRecord_typ ErrorRecord;   ///< in
    uint16_t ErrorID;              ///< out
    uint16_t reserved_42;
    uint8_t ExecuteLatch;
    uint8_t MessageLockKey;
    nc_err_rec RecordLatch;
    uint32_t reserved_56;
    ErrorTextConfig ConfigurationLatch;
    uint8_t reserved_88[4];
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t reserved_95;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetErrorText);

/// Lets the drive react as it does to an error of its own, which then stands in the axis's list. Needs an axis whose drive is
/// up. `Done` says that the drive has taken the command, not that the axis stands. Use one instance at a time for an axis.
struct MC_KQ_CommandError_typ
{
    static constexpr auto exported_name = "MC_KQ_CommandError";

    DRX40AXIS_typ* Axis; ///< in
    uint16_t Command;    ///< in, one of `error_command`
    uint16_t ErrorID;    ///< out
    DRX40AXIS_typ* AxisLatch;
    uint8_t ExecuteLatch;
    uint8_t ListLockKey;
    uint8_t reserved_14[2];
    uint16_t ErrorNumber;
    uint16_t CommandLatch;
    uint8_t State;
    uint8_t reserved_21;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_CommandError);
