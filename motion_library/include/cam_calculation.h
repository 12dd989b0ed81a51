/// Blocks that compute cam profiles on the controller and read them. None of them needs a drive, and each does all its
/// work in the call that sees `Execute` rise. With many points that call is long: use a slow task class.
///
///     CamSectionPoint gSections[] = {{.law = CamSectionLaw::modified_sine}, {.master = 3600, .slave = 1000}};
///     CamProfile_typ gCam;
///     MC_KQ_CalcCamFromSections(&calculate);   // SectionsAddress = gSections, DataAddress = &gCam.head
///
/// A profile that is `Done` is continuous, and meets the points that it was laid through. Up to 10,000 slave units and a
/// master period of 10,000,000 a drive takes it; beyond that, single precision may miss the end by more than it allows.
#pragma once

#include "cam_profile_records.h"
#include "motion_block.h"

/// Tells where a cam puts the slave at a master position. At the very end of the period that is the slave period times
/// `SlaveFactor`, also for a cam that does not begin at slave position 0.
struct MC_KQ_GetCamSlavePosition_typ
{
    static constexpr auto exported_name = "MC_KQ_GetCamSlavePosition";

    DRX40AXIS_typ* Master;             ///< in, only for its units; 0 = master positions are in drive units
    DRX40AXIS_typ* Slave;              ///< in, only for its units; 0 = slave positions are in drive units
    char DataObjectName[13];           ///< in, empty = the cam lies at `DataAddress`
    const CamProfileData* DataAddress; ///< in
    float MasterPosition;              ///< in, from 0 to the cam's period times `MasterFactor`
    uint32_t MasterFactor;             ///< in, at least 1
    int32_t SlaveFactor;               ///< in
    uint16_t ErrorID;                  ///< out
    float SlavePosition;               ///< out
    DRX40AXIS_typ* SlaveLatch;
    uint16_t ErrorNumber;
    uint8_t reserved_54[34];
    uint8_t State;
    uint8_t reserved_89[3];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetCamSlavePosition);

/// Tells at which master position a cam next brings the slave to a position. It looks forward only, in whole drive units of
/// the master and not beyond the period, and gives the last step before the slave is there.
struct MC_KQ_GetCamMasterPosition_typ
{
    static constexpr auto exported_name = "MC_KQ_GetCamMasterPosition";

    DRX40AXIS_typ* Master;             ///< in, only for its units; 0 = master positions are in drive units
    DRX40AXIS_typ* Slave;              ///< in, only for its units; 0 = slave positions are in drive units
    char DataObjectName[13];           ///< in, empty = the cam lies at `DataAddress`
    const CamProfileData* DataAddress; ///< in
    float StartMasterPosition;         ///< in, where the search begins
    float SlavePosition;               ///< in
    uint32_t MasterFactor;             ///< in, at least 1
    int32_t SlaveFactor;               ///< in
    uint16_t ErrorID;                  ///< out
    float MasterPosition;              ///< out
    DRX40AXIS_typ* SlaveLatch;
    uint16_t ErrorNumber;
    uint8_t reserved_58[38];
    uint8_t State;
    uint8_t reserved_97[3];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_GetCamMasterPosition);

/// Makes a profile of sections with a motion law each. After an error the profile may be partly written. A cam for the
/// download indices 1 to 14 must begin at slave position 0, which this block does not ask for.
struct MC_KQ_CalcCamFromSections_typ
{
    static constexpr auto exported_name = "MC_KQ_CalcCamFromSections";

    const CamSectionPoint* SectionsAddress; ///< in, up to a point without a law
    CamProfileData* DataAddress;            ///< in, the head of a `CamProfile_typ` to fill
    uint16_t ErrorID;                       ///< out
    uint16_t SectionIndex;                  ///< out, the point at which the error was found
    uint16_t ErrorNumber;
    uint16_t reserved_14;
    uint8_t State;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
    uint8_t reserved_21;
};
MOTION_BLOCK(MC_KQ_CalcCamFromSections);

/// Makes a profile of a table of points. It stays Busy while a block in a slower task class is computing one. After an
/// error the profile may be partly written.
struct MC_KQ_CalcCamFromPoints_typ
{
    static constexpr auto exported_name = "MC_KQ_CalcCamFromPoints";

    const float* MasterPointsAddress; ///< in, rising from 0 to a whole number; 0 = see `Options.masterPeriod`
    const float* SlavePointsAddress;  ///< in
    uint16_t NumberOfPoints;          ///< in
    CamProfileData* DataAddress;      ///< in, the head of a `CamProfile_typ` to fill
    CamPointsOptions Options;         ///< in
    uint16_t ErrorID;                 ///< out
    CamPointsOptions OptionsLatch;
    uint8_t State;
    uint8_t reserved_69[5];
    uint16_t ErrorNumber;
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_CalcCamFromPoints);

/// Describes a cam data object as sections for `MC_KQ_CalcCamFromSections`, one for each polynomial. They give the same
/// cam again if it has no sixth powers and its slope and curvature have no steps; a step behind a straight polynomial makes
/// that block refuse the list. A cam from points usually has a step of curvature at its first and its last joint.
struct MC_KQ_CalcSectionsFromCam_typ
{
    static constexpr auto exported_name = "MC_KQ_CalcSectionsFromCam";

    char DataObjectName[13]; ///< in
    /// in, room for one point more than the cam has polynomials; 129 always do
    CamSectionPoint* SectionsAddress;
    uint16_t ErrorID; ///< out
    uint8_t reserved_22[6];
    uint16_t ErrorNumber;
    uint8_t reserved_30[23];
    uint8_t State;
    uint8_t reserved_54[2];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_CalcSectionsFromCam);

/// Samples a cam data object into a table for `MC_KQ_CalcCamFromPoints`. The last slave position is rounded to a whole
/// distance from the cam's first.
struct MC_KQ_CalcPointsFromCam_typ
{
    static constexpr auto exported_name = "MC_KQ_CalcPointsFromCam";

    char DataObjectName[13]; ///< in
    /// in, from 0 to a whole number; 0 = at equal distances over the period
    const float* MasterPointsAddress;
    float* SlavePointsAddress; ///< in, the table to fill
    uint16_t NumberOfPoints;   ///< in, at least 3
    uint16_t ErrorID;          ///< out
    CamPointsOptions Options;  ///< out, for a spline with the cam's period and end derivatives
    uint16_t ErrorNumber;
    uint8_t reserved_54[51];
    uint8_t State;
    uint8_t reserved_106[6];
    bool Execute; ///< in
    bool Done;    ///< out
    bool Busy;    ///< out
    bool Error;   ///< out
};
MOTION_BLOCK(MC_KQ_CalcPointsFromCam);
