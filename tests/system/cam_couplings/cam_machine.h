/// A master and a slave with two cams, and one cam coupling between them.
#pragma once

#include "cams.h"
#include "coupled_axes.h"

#include "error_numbers.h"
#include "parameter_ids.h"

namespace cam_couplings
{

/// Both cams take the slave 500 on while the master travels 1000. The wave begins and ends at rest; it is 52 at 200, 250 at
/// 500 and 448 at 800.
inline constexpr uint8_t wave = 1;
inline constexpr uint8_t slope = 2;

inline constexpr float master_speed = 2000;

template <class Block>
struct CamMachine : CoupledMachine
{
    explicit CamMachine(const Block& inputs, const MachineSetup& setup = {}, int task_class = 1)
        : CoupledMachine(setup), block(inputs)
    {
        start();
        EXPECT_EQ(download_cam(plc, *slave.axis, wave, cam_of(1000, 500, {{{0, 0, 1.5e-3F, -1e-6F}, 1000}})),
                  0);
        EXPECT_EQ(download_cam(plc, *slave.axis, slope, line_cam(1000, 500)), 0);
        block.Master = master;
        block.Slave = slave;
        if constexpr (requires { block.MaxMasterSpeed; })
            block.MaxMasterSpeed = master_speed / static_cast<float>(setup.master_axis.units);
        use(block, task_class);
    }
    ~CamMachine() { plc.stop(); }

    /// Makes the virtual axis the slave of the real one. `slave` and `master` keep naming the axes as before.
    void change_roles() { std::swap(block.Master, block.Slave); }

    void enable()
    {
        raise(block.Enable);
        EXPECT_TRUE(until([&] { return block.Active || !block.Busy; }) && block.Active)
            << "error " << block.ErrorID;
        plc.cycles(20);
    }

    void disable()
    {
        block.Enable = false;
        plc.cycles(1);
        EXPECT_TRUE(until([&] { return !block.Busy; }));
        EXPECT_EQ(block.ErrorID, 0);
    }

    /// Gives a command for one call, and the drive time to take it.
    void command(bool& input)
    {
        pulse(input);
        plc.cycles(40);
    }

    void update()
    {
        raise(block.UpdateParameters);
        EXPECT_TRUE(until([&] { return block.ParametersUpdated || !block.Busy; }) && block.ParametersUpdated)
            << "error " << block.ErrorID;
        block.UpdateParameters = false;
    }

    /// Moves the master, and returns where the slave is then.
    int32_t slave_at(float master_position, float speed = master_speed)
    {
        move_to(master, master_position, speed);
        return slave.position();
    }

    uint16_t error_shown()
    {
        EXPECT_TRUE(until([&] { return !block.Busy; }, std::chrono::seconds(2)));
        return block.ErrorID;
    }

    void expect_no_trouble(int32_t longest_step = 3)
    {
        EXPECT_EQ(block.ErrorID, 0);
        EXPECT_FALSE(slave.has_errors()) << slave.first_error();
        EXPECT_LE(slave.longest_step, longest_step) << "the slave has jumped";
    }

    Block block;
};

} // namespace cam_couplings

/// The drive cuts the fraction of its position off.
#define EXPECT_SLAVE_AT(machine, master_position, expected)                                                  \
    EXPECT_NEAR((machine).slave_at(master_position), expected, 1)
