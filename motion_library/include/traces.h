/// Controls the controller's two traces. The network trace keeps what was exchanged with the drives; the parameter trace
/// records values inside the drives, of several axes at the same moments.
/// A recording that is longer than a drive's buffer is cut there without an error; an emulated drive keeps 8192 values for
/// all its channels.
///
/// The blocks have no axis and work without a drive. Each trace does one job at a time: a second block waits for the first,
/// but a stop never does. What the manager refuses ends with 29295, and `ErrorRecord` shows why as long as `Error` is set.
#pragma once

#include "error_record.h"
#include "motion_block.h"

#include "actions.h"
#include "trace_records.h"

/// `Command` of `MC_KQ_NetTrace`.
namespace net_trace_command
{
inline constexpr uint16_t switch_on = ncSWITCH_ON;
inline constexpr uint16_t switch_off = ncSWITCH_OFF;
inline constexpr uint16_t reset = ncRESET;
inline constexpr uint16_t save = ncSAVE;
inline constexpr uint16_t keep_entries = ncTRACE_KEEP_ON; ///< later entries are not overwritten
inline constexpr uint16_t release_entries = ncTRACE_KEEP_OFF;
} // namespace net_trace_command

/// `Command` of `MC_KQ_ParTrace`.
namespace par_trace_command
{
inline constexpr uint16_t start = ncSTART;
inline constexpr uint16_t stop = ncSTOP;
inline constexpr uint16_t save = ncSAVE;
/// With this command the block is `Done` when the recording has ended and is saved.
inline constexpr uint16_t start_and_save = ncSTART_AND_SAVE;
} // namespace par_trace_command

/// `Command` of `MC_KQ_ParTraceConfig`.
namespace trace_config_command
{
inline constexpr uint16_t save = ncSAVE;
inline constexpr uint16_t load = ncLOAD;
} // namespace trace_config_command

/// `TraceStatus` of `MC_KQ_ReadParTraceStatus`. From 2 to 19 the drives wait for the trigger or record.
namespace par_trace_status
{
inline constexpr uint16_t idle = 0;
inline constexpr uint16_t finished = 1; ///< there is a recording to save
inline constexpr uint16_t starting = 20;
inline constexpr uint16_t blocked = 21; ///< by the trace of the diagnostics
} // namespace par_trace_status

/// Names a data object or a file. Names are cut at 31 characters; that of a file gets the end that fits what is in it, such as
/// ".csv".
struct TraceStorage
{
    char DataObjectName[34];
    uint16_t StorageKind; ///< one of `storage_kind`
    uint16_t Reserved;    ///< one of `trace_format` for the recording of a parameter trace, else 0
    char DeviceName[34];  ///< the device on which a file lies
};

/// Where a trace is saved: the members of `TraceStorage`, and an address.
struct TraceSaveConfig
{
    char DataObjectName[34];
    uint16_t StorageKind;
    uint16_t Reserved;
    char DeviceName[34];
    void* Address; ///< must be 0
    uint32_t reserved_76;
};

/// What the parameter trace records, and where the recording is saved.
struct ParTraceSetup
{
    TraceSaveConfig Save;
    mutrc_config Trace;
};

/// A configuration of the parameter trace in the user program.
struct ParTraceConfigData
{
    uint32_t Status; ///< 0 after a load
    uint32_t reserved_4;
    mutrc_config Trace;
};

/// Switches the network trace, empties it or saves it.
struct MC_KQ_NetTrace_typ
{
    static constexpr auto exported_name = "MC_KQ_NetTrace";

    uint16_t Command;              ///< in, one of `net_trace_command`
    TraceSaveConfig Configuration; ///< in
    uint16_t ErrorID;              ///< out
    ErrorRecord_typ ErrorRecord;   ///< out
    uint8_t ExecuteLatch;
    uint16_t CommandLatch;
    TraceSaveConfig ConfigurationLatch;
    uint8_t NetTraceLockKey;
    uint8_t reserved_185[3];
    uint16_t ErrorNumber;
    uint8_t reserved_190[14];
    uint8_t State;
    uint8_t reserved_205[3];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_NetTrace);

/// Starts, stops or saves the parameter trace. A start while it records ends with 29282. A configuration that the manager
/// refuses ends with 29217 and `ErrorRecord`. When the recording of `start_and_save` is stopped or lost, nothing is saved: the
/// block then shows neither `Done` nor `Error`, and is Busy as long as `Execute` is set.
struct MC_KQ_ParTrace_typ
{
    static constexpr auto exported_name = "MC_KQ_ParTrace";

    uint16_t Command;            ///< in, one of `par_trace_command`
    ParTraceSetup Configuration; ///< in
    uint16_t ErrorID;            ///< out
    ErrorRecord_typ ErrorRecord; ///< out
    uint8_t ExecuteLatch;
    uint16_t CommandLatch;
    ParTraceSetup ConfigurationLatch;
    uint8_t ParTraceLockKey;
    uint8_t reserved_1849[3];
    uint16_t ErrorNumber;
    uint8_t reserved_1854[14];
    bool HasRecorded;
    uint8_t State;
    uint8_t reserved_1870[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_ParTrace);

/// Saves a configuration of the parameter trace as a data object or a file, or loads one. A load while the trace records ends
/// with 29282. Either way it becomes the trace's present configuration, also during a recording: save the recording first.
struct MC_KQ_ParTraceConfig_typ
{
    static constexpr auto exported_name = "MC_KQ_ParTraceConfig";

    uint16_t Command;                ///< in, one of `trace_config_command`
    ParTraceConfigData* DataAddress; ///< in; a load writes there when it is done
    TraceStorage Configuration;      ///< in
    uint16_t ErrorID;                ///< out
    ErrorRecord_typ ErrorRecord;     ///< out
    uint8_t ExecuteLatch;
    uint16_t CommandLatch;
    ParTraceConfigData* DataAddressLatch;
    ParTraceConfigData DataLatch;
    TraceStorage ConfigurationLatch;
    uint8_t ParTraceLockKey;
    uint8_t reserved_1017[3];
    uint16_t ErrorNumber;
    uint8_t reserved_1022[14];
    uint8_t State;
    uint8_t reserved_1037[3];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_ParTraceConfig);

/// Shows whether the network trace is on.
struct MC_KQ_ReadNetTraceStatus_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadNetTraceStatus";

    TraceSaveConfig Configuration; ///< in, only its `Address` counts
    uint16_t ErrorID;              ///< out
    uint16_t TraceStatus;          ///< out, 1 = on
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    uint8_t reserved_91;
};
MOTION_BLOCK(MC_KQ_ReadNetTraceStatus);

/// Shows what the parameter trace does.
struct MC_KQ_ReadParTraceStatus_typ
{
    static constexpr auto exported_name = "MC_KQ_ReadParTraceStatus";

    ParTraceSetup Configuration; ///< in, only its `Save.Address` counts
    uint16_t ErrorID;            ///< out
    uint16_t TraceStatus;        ///< out, see `par_trace_status`
    uint16_t ErrorNumber;
    uint8_t State;
    bool Enable; ///< in
    bool Valid;  ///< out
    bool Busy;   ///< out
    bool Error;  ///< out
    uint8_t reserved_923;
};
MOTION_BLOCK(MC_KQ_ReadParTraceStatus);
