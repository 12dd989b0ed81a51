/// Emulated drives without an NC manager: the bench plays its side of the images and the mailbox, one cycle at a time.
///
///     EmulatedDriveBench drive;                       // one simulated axis, cycle 1/64 s
///     drive.write(parid::system_change_boot_state, 24);
///     EXPECT_EQ(drive.read(parid::boot_state).u2(), 32);
#pragma once

#include "bench/controller.h"
#include "emulation_config.h"
#include "error_numbers.h"
#include "module/emulation_start.h"
#include "parameter_ids.h"
#include "state/axis_state.h"

#include <cstring>
#include <deque>
#include <functional>
#include <string>
#include <vector>

/// The response to a request, with its data as the drive packed them.
struct Answer
{
    uint16_t par_id = 0;
    std::vector<uint8_t> data;

    template <class T>
    T at(size_t offset) const
    {
        T value;
        std::memcpy(&value, data.data() + offset, sizeof(value));
        return value;
    }
    bool refused() const { return par_id == par_id_of_error_answer; }
    uint16_t error() const { return refused() ? at<uint16_t>(0) : 0; }
    uint32_t info() const { return refused() ? at<uint32_t>(2) : 0; }
    uint8_t u1() const { return at<uint8_t>(0); }
    uint16_t u2() const { return at<uint16_t>(0); }
    uint32_t u4() const { return at<uint32_t>(0); }
    int32_t i4() const { return at<int32_t>(0); }
    float r4() const { return at<float>(0); }
};

struct LogLine
{
    uint16_t number;
    uint32_t info;
    uint16_t severity;
    std::string text;
    bool operator==(const LogLine&) const = default;
};

class EmulatedDriveBench
{
public:
    struct Options
    {
        std::vector<uint16_t> nodes = {1};
        uint32_t cycle_us = 15625; ///< 1/64 s: every time below is exact in floats
        uint32_t tolerance_us = 0;
        uint16_t user_data = 20;
        std::string hardware = ""; ///< name of the first axis's AX_HwPv
        bool time_source = true;
        bool start = true;
    };

    EmulatedDriveBench() : EmulatedDriveBench(Options{}) {}
    explicit EmulatedDriveBench(const Options& options);

    uint16_t start() { return drive_emulation::ncPxcStart(&configuration, &configuration, "DRX40PXC", 0); }
    void cycle(int count = 1);

    /// One request through the cyclic channel, which takes a cycle.
    Answer read(uint16_t par_id, int axis = 0);
    /// The values in the types of the parameter, or of the members of a record.
    Answer write(uint16_t par_id, std::vector<double> values, int axis = 0);
    Answer write(uint16_t par_id, double value, int axis = 0)
    {
        return write(par_id, std::vector{value}, axis);
    }
    Answer command(uint16_t par_id, int axis = 0) { return write(par_id, std::vector<double>{}, axis); }
    Answer write_bytes(uint16_t par_id, const std::vector<uint8_t>& data, int axis = 0);
    Answer mailbox(uint16_t par_id, bool write, const std::vector<uint8_t>& data = {}, int axis = 0);

    /// Ready to be switched on: the boot state is reached and simulation mode is on.
    void boot(int axis = 0);
    void switch_on(int axis = 0);

    uint32_t status(int axis = 0) const { return images_[axis].input.status_word; }
    int32_t set_position(int axis = 0) const { return images_[axis].input.monitor[0].position; }
    float set_speed(int axis = 0) const { return images_[axis].input.monitor[0].fraction; }
    int32_t virtual_position(int axis = 0) const { return images_[axis].input.monitor[1].position; }
    float virtual_speed(int axis = 0) const { return images_[axis].input.monitor[1].fraction; }
    drive_emulation::pxc_axis& axis(int index = 0) { return drive_emulation::pxc.groups[0].axes[index]; }

    output_image& output(int axis = 0) { return images_[axis].output; }
    input_image& input(int axis = 0) { return images_[axis].input; }
    PXC_AcycMailbox& mailbox_of(int axis = 0) { return images_[axis].mailbox; }

    bench::Controller plc; ///< its variables and symbols serve the drives
    PXC_NcCfg configuration{};
    PXC_NcCfg_If interface {};
    std::vector<PXC_NcCfg_Axis> axes;
    uint8_t receive_area[32] = {};
    uint32_t system_time = 1000000;
    std::function<void()> before_cycle; ///< plays the I/O modules
    static std::vector<LogLine> log;

private:
    struct Images
    {
        output_image output{};
        input_image input{};
        PXC_AcycMailbox mailbox{};
        uint8_t todrv[32] = {};
        uint8_t frdrv[40] = {};
    };
    Answer exchange(uint8_t command, uint16_t par_id, const std::vector<uint8_t>& data, int axis);

    std::deque<Images> images_;
};
