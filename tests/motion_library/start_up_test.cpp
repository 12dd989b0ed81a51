/*
 * Starts and stops the library against a fake manager and checks what it binds, what it logs and
 * which errors the blocks then give. Faults are put into the fake before start_library(), because
 * that call examines the manager's revision and version, the trace object and the axis limits. A
 * refused start leaves the hooks empty and is explained in the logbook, except when there is no
 * manager at all. Blocks can still be called after a refused start or after stop_library(), and
 * answer with error 29490.
 */
#include "actions.h"
#include "fake_manager.h"
#include "frame/axis_checks.h"
#include "frame/cyclic_data/packing.h"
#include "module/begin_hook/begin_hook.h"
#include "motion_blocks.h"

#include <gtest/gtest.h>

using namespace motion_library;

namespace
{

// Turns each entry into its number, its info and its text, so that a whole log can be compared at
// once. An entry without a text keeps the space behind its info, as in "29498 128 ". The severity
// is checked here for all tests that use this.
std::vector<std::string> log_texts(FakeManager& manager)
{
    std::vector<std::string> texts;
    for (const auto& entry : manager.controller.logbook().entries()) {
        EXPECT_EQ(entry.severity, 2);
        texts.push_back(std::to_string(entry.number) + " " + std::to_string(entry.info) + " " + entry.text);
    }
    return texts;
}

TEST(LibraryStart, BindsToManagersThatItUnderstands)
{
    struct
    {
        uint16_t revision, version, status;
        std::vector<std::string> log;
    } const cases[] = {
        {2, 0x5240, 0, {}},
        {2, 0x524F, 0, {}},
        {3, 0x5240, 0, {"29499 3 wrong revision MC_NC_LIST_REV", "29498 128 "}},
        {2, 4360, 0, {"29499 4360 NC-Man not supporting MC-lib", "29498 128 "}},
        {2, 4361, 0, {"29499 4361 NC-Man, MC-Lib version mismatch", "29498 128 "}},
        {2, 0x5240, action_status::no_manager, {}},
        {2, 0x5240, 10703, {"29499 10703 DRX40_MC: Error when accessing DRX40MAN NcConfig", "29498 128 "}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.version) + " " + std::to_string(c.status));
        FakeManager manager;
        manager.nc_list.revision = c.revision;
        manager.nc_list.manager_version = c.version;
        manager.list_status = c.status;
        manager.start_library();
        EXPECT_EQ(log_texts(manager), c.log);

        // An empty log alone does not prove a binding: with no_manager nothing is logged and
        // nothing is bound.
        const bool bound = c.log.empty() && c.status == 0;
        // Both hooks are set together with their arguments or not at all, so the manager cannot
        // call into a library that refused to start.
        EXPECT_EQ(manager.nc_list.begin_hook, bound ? cyclicBeginFunction : nullptr);
        EXPECT_EQ(manager.nc_list.begin_argument, bound ? p_mc_list : nullptr);
        EXPECT_EQ(manager.nc_list.cyclic_data_hook, bound ? TcFunctCyclicPlkData : nullptr);
        EXPECT_EQ(manager.nc_list.cyclic_data_argument, bound ? p_mc_list : nullptr);
        MC_Power_typ power = {.Axis = &manager.axis(), .Enable = true};
        MC_Power(&power);
        EXPECT_EQ(power.ErrorID, bound ? 0 : 29490);
        // A missing axis is found before the state of the library matters, so the error is 29200
        // in bound and unbound cases alike.
        MC_Power_typ without_axis = {.Enable = true};
        MC_Power(&without_axis);
        EXPECT_EQ(without_axis.ErrorID, 29200);
    }
}

TEST(LibraryStart, RefusesATraceObjectOfAnotherSize)
{
    FakeManager manager;
    // The size that was found, 1096, comes back as the info of the log entry.
    manager.trace.head.size = 1096;
    manager.start_library();
    EXPECT_EQ(log_texts(manager),
              (std::vector<std::string>{"29499 1096 ncNET_GLOBAL, invalid size", "29498 128 "}));
}

TEST(LibraryStart, KeepsEndPositionsOfALinearAxisInItsRange)
{
    FakeManager manager;
    DRX40AXIS_typ& axis = manager.axis();
    axis.limits.sw_end_pos = 10'000'000;
    axis.limits.sw_end_neg = -10'000'000;
    // A period of 8388608 is one more than the highest position, 8388607. The axis is then treated
    // as linear, with period 0 and 1 unit, and both end positions of 10000000 are cut to the
    // range.
    manager.object(axis).axis_record->period = 8388608; // too long: none
    manager.start_library();
    EXPECT_EQ(log_texts(manager),
              (std::vector<std::string>{"10561 0 axis", "10561 0 PLCopen MC axis period is zero",
                                        "10561 0 POS_SW_END adjusted to 8388607",
                                        "10561 0 NEG_SW_END adjusted to -8388608"}));
    EXPECT_EQ(axis.limits.sw_end_pos, 8388607);
    EXPECT_EQ(axis.limits.sw_end_neg, -8388608);
    EXPECT_EQ(manager.library_object(axis).modulo.period, 0U);
    EXPECT_EQ(manager.library_object(axis).modulo.units, 1U);
}

TEST(LibraryStart, LeavesAChannelWithADisabledAxisAlone)
{
    FakeManager manager({FakeNode{.channels = 2}});
    // Only the virtual axis of the first channel is disabled, yet its real axis is refused too.
    // The second channel must stay usable.
    manager.object(manager.virtual_axis(0)).plcopen_disabled = 1;
    manager.start_library();
    manager.power_up();
    uint16_t error = 0;
    EXPECT_FALSE(axisValid(&manager.axis(0), nullptr, error));
    EXPECT_EQ(error, 29200);
    EXPECT_TRUE(axisValid(&manager.axis(1), nullptr, error));
}

TEST(LibraryStart, BlocksSayThatTheLibraryHasEnded)
{
    FakeManager manager;
    manager.start_library();
    manager.power_up();
    MC_ReadActualPosition_typ position = {.Axis = &manager.axis(), .Enable = true};
    MC_ReadActualPosition(&position);
    ASSERT_TRUE(position.Valid);

    manager.stop_library();
    EXPECT_EQ(manager.nc_list.begin_hook, nullptr);
    // The axis record outlives the library, so its pointer to the state word has to be cleared
    // when the library ends.
    EXPECT_EQ(manager.object(manager.axis()).axis_record->state_word, nullptr);
    MC_ReadActualPosition(&position);
    EXPECT_EQ(position.ErrorID, 29490);
    EXPECT_FALSE(position.Valid);
    // Error can still be reset by taking Enable away, even though the library no longer runs.
    position.Enable = false;
    MC_ReadActualPosition(&position);
    EXPECT_FALSE(position.Error);
}

} // namespace
