#include "entrances/clients/library_services.h"

#include "actions.h"
#include "managed_drive.h"
#include "requests.h"

#include <gtest/gtest.h>

using namespace nc_manager;

namespace
{

TEST(LibraryServices, TellWhatADriveIs)
{
    ManagedDrive drive;
    DRX40AXIS_typ& axis = drive.axis();
    axis.hw_info = {.valid = 1, .drive_type = 8, .product_type = 17};
    axis.network.initialised = 1;
    axis.head.drive_version = 0x5241;
    uint8_t info[8] = {};
    EXPECT_EQ(DraxisHwInfoVersionIndependent(&axis, info, sizeof info, 1), 0);
    const uint8_t expected[] = {1, 1, 8, 17, 0x41, 0x52, 0, 128};
    EXPECT_EQ(std::memcmp(info, expected, sizeof info), 0);

    DRX40AXIS_typ unused{};
    auto* module = reinterpret_cast<DRX40AXIS_typ*>(drive.module_object.user_structure);
    EXPECT_EQ(DraxisHwInfoVersionIndependent(nullptr, info, 8, 1), action_status::object_invalid);
    EXPECT_EQ(DraxisHwInfoVersionIndependent(&unused, info, 8, 1), action_status::structure_unused);
    EXPECT_EQ(DraxisHwInfoVersionIndependent(module, info, 8, 1), action_status::object_type_invalid);
    EXPECT_EQ(DraxisHwInfoVersionIndependent(&axis, info, 8, 2), action_status::version_invalid);
    EXPECT_EQ(DraxisHwInfoVersionIndependent(&axis, info, 9, 1), action_status::size_invalid);
    drive.axis_object.kind = 1;
    EXPECT_EQ(DraxisHwInfoVersionIndependent(&axis, info, 8, 1), action_status::object_kind_invalid);
}

TEST(LibraryServices, TellTypeAndLengthOfAParameter)
{
    ManagedDrive drive;
    mc_par_info_req request{.par_id = 113}; // actual position
    EXPECT_EQ(McNcaction_pParStruct(&drive.manager, &request, nullptr, ncPAR_INFO, ncINFO, 0), 0);
    EXPECT_EQ(request.type, 4);
    EXPECT_EQ(request.length, 4);
    EXPECT_EQ(McNcaction_pParStruct(&drive.manager, &request, nullptr, ncPAR_INFO, ncREAD, 0),
              action_status::action_invalid);
}

} // namespace
