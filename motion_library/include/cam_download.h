/// Blocks that bring cam profiles into a drive, and keep them as data objects. A drive channel holds 20 profiles, each under
/// an index that its real and its virtual axis share. Couplings take the indices 1 to 14, whose profiles must begin at
/// slave position 0.
///
/// The axis needs no power. A drive that restarts has lost its profiles: download them again.
#pragma once

#include "cam_profile_records.h"
#include "error_record.h"
#include "motion_block.h"

/// Downloads a profile from memory, in place of the one that had the index. The profile must not change while the block
/// is Busy.
struct MC_KQ_DownloadCamProfileData_typ
{
    static constexpr auto exported_name = "MC_KQ_DownloadCamProfileData";

    DRX40AXIS_typ* Axis;               ///< in
    const CamProfileData* DataAddress; ///< in
    uint16_t Index;                    ///< in, 1 to 20; bit 15 is ignored
    uint16_t ErrorID;                  ///< out
    DRX40AXIS_typ* AxisLatch;
    const CamProfileData* DataLatch;
    uint16_t IndexLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t DataObjectLockKey;
    bool Execute;  ///< in
    bool Periodic; ///< in, TRUE = `MC_CamIn` repeats this cam
    bool Done;     ///< out
    bool Busy;     ///< out
    bool Error;    ///< out
    uint8_t ExecuteLatch;
    bool PeriodicLatch;
    uint8_t reserved_33;
};
MOTION_BLOCK(MC_KQ_DownloadCamProfileData);

/// Downloads a cam data object, in place of the profile that had the index. Couplings read the periods from the object, so
/// download it again when it has changed.
struct MC_KQ_DownloadCamProfileObj_typ
{
    static constexpr auto exported_name = "MC_KQ_DownloadCamProfileObj";

    DRX40AXIS_typ* Axis;     ///< in
    char DataObjectName[13]; ///< in, at most 10 characters
    uint16_t Index;          ///< in, 1 to 20
    uint16_t ErrorID;        ///< out
    DRX40AXIS_typ* AxisLatch;
    char NameLatch[13];
    uint8_t DataObjectLockKey;
    uint16_t IndexLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    bool Execute;  ///< in
    bool Periodic; ///< in, TRUE = `MC_CamIn` repeats this cam
    bool Done;     ///< out
    bool Busy;     ///< out
    bool Error;    ///< out
    uint8_t ExecuteLatch;
    bool PeriodicLatch;
    uint8_t reserved_54;
};
MOTION_BLOCK(MC_KQ_DownloadCamProfileObj);

/// Downloads a cam data object under an index of the library's choice: the first of 1 to 14 that is unused, or has this
/// object with the same `Periodic`. An index is never given back, so a channel takes 14 different cams this way.
struct MC_CamTableSelect_typ
{
    static constexpr auto exported_name = "MC_CamTableSelect";

    DRX40AXIS_typ* Master; ///< in, not used
    DRX40AXIS_typ* Slave;  ///< in
    char CamTable[13];     ///< in, name of the data object, at most 10 characters
    uint16_t ErrorID;      ///< out
    uint8_t CamTableID;    ///< out, the index, as long as `Done`
    uint32_t reserved_28;
    DRX40AXIS_typ* SlaveLatch;
    char NameLatch[13];
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t DataObjectLockKey;
    bool Execute;  ///< in
    bool Periodic; ///< in, TRUE = `MC_CamIn` repeats this cam
    bool Done;     ///< out
    bool Busy;     ///< out
    bool Error;    ///< out
    bool PeriodicLatch;
    uint8_t ExecuteLatch;
};
MOTION_BLOCK(MC_CamTableSelect);

/// Keeps a profile as a cam data object, in place of an older cam of that name. The profile must not change while the block
/// is Busy.
struct MC_KQ_SaveCamProfileObj_typ
{
    static constexpr auto exported_name = "MC_KQ_SaveCamProfileObj";

    char DataObjectName[13];           ///< in, at most 10 characters
    const CamProfileData* DataAddress; ///< in
    uint16_t Version;                  ///< in, 0 to 9999
    uint16_t ErrorID;                  ///< out
    ErrorRecord_typ ErrorRecord;       ///< out, why the object could not be made
    uint32_t Ident;                    ///< out, ident of the data object, as long as `Done`
    char NameLatch[13];
    const CamProfileData* DataLatch;
    uint16_t VersionLatch;
    uint16_t ErrorNumber;
    uint8_t State;
    uint8_t DataModuleLockKey;
    uint8_t ExecuteLatch;
    uint8_t reserved_67[25];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_SaveCamProfileObj);
