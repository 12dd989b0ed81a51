/*
 * Sends lists of parameter requests through BootCycParTransfer to a simulated drive and checks the
 * end state, the values read and the error record. A test fills the list with add_write and
 * add_read, and transfer() then alternates the call with a drive cycle until nothing is left to
 * do.
 */
#include "error_numbers.h"
#include "managed_drive.h"
#include "network/drive_access/boot_parameters.h"
#include "parameter_ids.h"

#include <gtest/gtest.h>

namespace nc_manager
{
namespace
{

struct BootParameters : testing::Test
{
    ManagedDrive drive;
    boot_parameter_list list{};
    nc_err_rec error{};

    uint8_t transfer()
    {
        // True means that the transfer is still running. After 100 cycles the loop gives up and
        // returns whatever state has been reached.
        for (int cycles = 0; cycles < 100 && BootCycParTransfer(drive.node, list, error); ++cycles)
            drive.cycle();
        return list.state;
    }
};

TEST_F(BootParameters, EmptyListIsDoneAtOnce)
{
    EXPECT_FALSE(BootCycParTransfer(drive.node, list, error));
    EXPECT_EQ(list.state, boot_transfer::done);
}

TEST_F(BootParameters, WritesAndReadsInOrder)
{
    uint32_t length = 0;
    drive.set_value<uint32_t>(parid::trace_max_length, 4096);
    drive.set_value(parid::system_module_version, uint16_t(0x2400));
    add_write(list, parid::live_sign_time, 4, 70000);
    add_read(list, parid::trace_max_length, 4, &length);
    // Without a target address the value stays in the entry itself, low byte first, so 0x2400 puts
    // 0x24 into value[1].
    const boot_parameter& inlined = add_read(list, parid::system_module_version, 2);
    EXPECT_EQ(transfer(), boot_transfer::done);
    EXPECT_EQ(drive.par_ids(), (std::vector<uint16_t>{parid::live_sign_time, parid::trace_max_length,
                                                      parid::system_module_version}));
    EXPECT_EQ(drive.requests[0].value<uint32_t>(), 70000u);
    EXPECT_EQ(length, 4096u);
    EXPECT_EQ(inlined.value[1], 0x24);
}

TEST_F(BootParameters, EndsWhenAValueDiffers)
{
    drive.set_value(parid::system_module_date_time, std::array<uint8_t, 5>{1, 2, 3, 4, 5});
    // Only the fifth byte differs in the second pass, so the comparison has to cover the full
    // length.
    for (const uint8_t last : {5, 6}) {
        clear(list);
        boot_parameter& entry = add_read(list, parid::system_module_date_time, 5);
        entry.compare = 1;
        for (uint8_t i = 0; i < 4; ++i)
            entry.expected[i] = i + 1;
        entry.expected[4] = last;
        EXPECT_EQ(transfer(), last == 5 ? boot_transfer::done : boot_transfer::value_differs);
    }
}

TEST_F(BootParameters, TellsARefusalFromSilence)
{
    drive.refusals[parid::live_sign_time] = {0, error::value_not_allowed, 7};
    add_write(list, parid::live_sign_time, 4, 0);
    EXPECT_EQ(transfer(), boot_transfer::error_answer);
    EXPECT_EQ(error.par_id, parid::live_sign_time);
    EXPECT_EQ(error.number, error::value_not_allowed);
    EXPECT_EQ(error.info, 7u);

    // The list and the error record are emptied so that nothing of the refusal can pass for the
    // result of the timeout.
    clear(list);
    error = {};
    drive.silent = true;
    add_read(list, parid::trace_max_length, 4);
    EXPECT_EQ(transfer(), boot_transfer::no_answer);
    EXPECT_EQ(error.number, error::cyclic_read_timeout);
}

} // namespace
} // namespace nc_manager
