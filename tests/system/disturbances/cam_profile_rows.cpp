// Downloads of cams and the position compensation under disturbances.

#include "disturbances.h"

#include "cams.h"
#include "position_compensation.h"

#include "parameter_ids.h"

namespace disturbances::cam_profile_rows
{

// Puts cam downloads, a table selection and the position compensation through the common trials.
// The cam blocks work from this one profile, by its address or through the object that save_cam
// makes of it. It must stay in place through all trials.
const CamProfile_typ cam = line_cam(1000, 500);

// As a set-up it runs again after each restart of a drive, when CAM has been saved before.
void save_cam(Machine& machine)
{
    machine.execute(MC_KQ_SaveCamProfileObj_typ{.DataObjectName = "CAM", .DataAddress = &cam.head});
}

TEST(Disturbed, MC_KQ_DownloadCamProfileData)
{
    disturb<MC_KQ_DownloadCamProfileData_typ>({.inputs = {.DataAddress = &cam.head, .Index = 3}});
}

TEST(Disturbed, MC_KQ_DownloadCamProfileObj)
{
    disturb<MC_KQ_DownloadCamProfileObj_typ>(
        {.inputs = {.DataObjectName = "CAM", .Index = 3}, .set_up = save_cam});
}

TEST(Disturbed, MC_CamTableSelect)
{
    disturb<MC_CamTableSelect_typ>({.inputs = {.CamTable = "CAM"}, .set_up = save_cam});
}

TEST(Disturbed, MC_KQ_MechPosDeviationComp)
{
    // The 3 below is the number of points and must fit both arrays.
    static constexpr float positions[] = {0, 100, 200};
    static constexpr float deviations[] = {0, 1, 0};
    disturb<MC_KQ_MechPosDeviationComp_typ>(
        {.inputs = {.Parameters = {deviation_mode::pitch_error, deviation_source::encoder_position, positions,
                                   deviations, 3}},
         .drives = Drives::simulated});
}

} // namespace disturbances::cam_profile_rows
