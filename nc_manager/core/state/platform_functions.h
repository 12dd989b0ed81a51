/// Functions of the controller that the manager finds by name when it starts: not every controller has them all, and a
/// missing one only switches a feature off unless the start-up says otherwise.
#pragma once

#include "clock_and_text.h"
#include "event_log.h"
#include "files.h"
#include "logbook.h"
#include "modules.h"
#include "nc_interface_calls.h"
#include "powerlink.h"
#include "task_classes.h"

#include <cstdint>

namespace nc_manager
{

using io_notification = uint32_t(void* argument);

/// The platform function table. Its order is that of the slots: see the names in `core/runtime/platform_functions.cpp`.
struct HxFunct
{
    uint8_t old_module_set;   ///< 1 = only the old module functions exist
    uint8_t dynamic_programs; ///< 1 = hooks can run as programs of a task class
    uint8_t reserved[2];

    // I/O system: network cycle and notifications.
    uint32_t (*siosTakeDataTypeMutex)();
    uint32_t (*siosReleaseDataTypeMutex)();
    uint32_t (*siosCheckCycleTimeOn)();
    uint32_t (*siosUnsubscribeNotification)(uint32_t subscription);
    uint32_t (*siosActivateNotification)(uint32_t subscription);
    /// The I/O system calls the three functions in each of its cycles: at its start, to ask whether the outputs are there, and
    /// when it releases them.
    Status (*siosSubscribeNotification)(void* consumer, io_notification* start, io_notification* ready,
                                        io_notification* release, void* argument, uint32_t* subscription);
    void* (*imgConsumerAlloc)(const char* name);
    uint32_t (*imgConsumerAct)(void* consumer);
    decltype(&::TcInfoGetCyclicPriority) TcInfoGetCyclicPriority;

    decltype(&::siosGetTimeStamp) siosGetTimeStamp;
    decltype(&::TcGetCurrentProgramId) TcGetCurrentProgramId;
    decltype(&::cypGetTcNo) cypGetTcNo;
    decltype(&::siosClockGetTime) siosClockGetTime;
    decltype(&::DT_TO_DTStructure) DT_TO_DTStructure;
    decltype(&::DTStructure_TO_DT) DTStructure_TO_DT;
    decltype(&::cypCreateDynamicProg) cypCreateDynamicProg;
    decltype(&::cypCreateDynamicProgEx) cypCreateDynamicProgEx;
    uint32_t (*cypDeleteDynamicProg)(uint32_t handle);
    decltype(&::UserLogEvent) UserLogEvent;
    decltype(&::siosGetTimeUsec) siosGetTimeUsec;
    decltype(&::siosGetTickUsec) siosGetTickUsec;
    decltype(&::TcNo2Name) TcNo2Name;
    decltype(&::TcGetHandle) TcGetHandle;
    decltype(&::TcInfoGetCycleOutputReleaseDisplacement) TcInfoGetCycleOutputReleaseDisplacement;
    decltype(&::HXRegDirectGetLong) HXRegDirectGetLong;

    // Event log and the logbook of older controllers: safety messages.
    decltype(&::eventLogIdToHandle) eventLogIdToHandle;
    decltype(&::eventLogCurrentRecordIdGet) eventLogCurrentRecordIdGet;
    decltype(&::eventLogNextRecordIdGet) eventLogNextRecordIdGet;
    decltype(&::eventLogRead) eventLogRead;
    decltype(&::eventLogBinaryDataRead) eventLogBinaryDataRead;
    Status (*HxLogGetInfo)(const char* name, uint32_t* ident, int32_t* index);
    Status (*HxLogRead)(uint32_t ident, int32_t index, void* buffer, uint32_t size);
    Status (*HxLogWrite)();

    decltype(&::CopyKqmModuleByName) CopyKqmModuleByName;

    // Old module set.
    Status (*SS_get_tab)(uint32_t table, uint32_t zero, void** start, uint32_t* count, uint32_t* size);
    Status (*KQ_install)(void* module, uint32_t zero, uint16_t* index, uint32_t* second);
    void* (*MO_modul_search)(const char* name);

    // New module set.
    decltype(&::moGetFirst) moGetFirst;
    decltype(&::moGetNext) moGetNext;
    decltype(&::moFindByName) moFindByName;
    decltype(&::moHandleToDataObjId) moHandleToDataObjId;
    decltype(&::moGetNameRef) moGetNameRef;
    decltype(&::moGetModulePtr) moGetModulePtr;
    decltype(&::moGetType) moGetType;
    decltype(&::moGetMemType) moGetMemType;
    decltype(&::moAttach) moAttach;
    decltype(&::moDetach) moDetach;
    decltype(&::moOffset) moOffset;
    decltype(&::moReadS) moReadS;
    decltype(&::moGetVersion) moGetVersion;
    decltype(&::moGetRevision) moGetRevision;
    decltype(&::KQ_installEx) KQ_installEx;
};
static_assert(sizeof(HxFunct) == 212);

/// The POWERLINK driver. All ten must exist, also when every drive is emulated.
struct nc_plk_fkt_tab
{
    decltype(&::plConfig) plConfig;
    decltype(&::plCECreate) plCECreate;
    decltype(&::plCEDelete) plCEDelete;
    decltype(&::plState) plState;
    decltype(&::plAction) plAction;
    decltype(&::plAcycOpen) plAcycOpen;
    decltype(&::plAcycClose) plAcycClose;
    decltype(&::plAcycRead) plAcycRead;
    decltype(&::plAcycInvite) plAcycInvite;
    decltype(&::plAcycWrite) plAcycWrite;
};

/// The controller's file functions.
struct file_functions
{
    uint8_t all_present;
    decltype(&::FileCreate) FileCreate;
    decltype(&::FileOpen) FileOpen;
    decltype(&::FileClose) FileClose;
    decltype(&::FileRead) FileRead;
    decltype(&::FileWrite) FileWrite;
    decltype(&::FileCopy) FileCopy;
    decltype(&::FileDelete) FileDelete;
};

} // namespace nc_manager
