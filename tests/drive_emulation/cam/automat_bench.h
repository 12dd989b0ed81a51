/// A cam automat whose master the test moves. The cycle is 1 ms, and the limits of the compensations are wide.
///
///     AutomatBench bench;
///     bench.state(1, {.master_factor = 100, .slave_factor = 250});
///     bench.start(1);
///     bench.master_speed = 10;
///     bench.run_to(1000);                  // bench.slave() is 2500
#pragma once

#include "../emulated_drive_bench.h"

#include "actions.h"
#include "inputs/digital_inputs.h"

#include <gtest/gtest.h>

#include <cmath>

/// The two numbers of an automat's parameter.
struct AutomatParameter
{
    uint16_t of_axis;
    uint16_t of_virtual_axis;
};
// Pastes the name behind both prefixes, so AUT(master) is the pair parid::automat_master and
// parid::vax_automat_master. A name that is missing for one of the owners does not compile.
#define AUT(name) (AutomatParameter{parid::automat_##name, parid::vax_automat_##name})

/// The events as they are written.
namespace on
{
inline constexpr int start_position = 10;
inline constexpr int count = 11;
inline constexpr int state_end = 12;
inline constexpr int backwards = 13;
// Joins the events in the two places behind it: the state is left when both have come, for the
// next state given here.
inline constexpr int both_next = 15;
inline constexpr int parameter1 = 16;
inline constexpr int trigger1_rising = 20;
inline constexpr int trigger2_rising = 22;
inline constexpr int relative_start1 = 41;
// The signals are numbered in a row, which the tests use to pick one by adding to signal1.
inline constexpr int signal1 = 91;
inline constexpr int signal2 = 92;
inline constexpr int signal3 = 93;
inline constexpr int signal4 = 94;
} // namespace on

inline constexpr int at_end = 12; ///< the attribute of an event
inline constexpr int the_end = 255;
inline constexpr int gear = 0xFFFF;
inline constexpr int no_cam = 0xFFFE;

struct EventSetup
{
    int type;
    int next;
    // At 0 the state is left where the event lies; with at_end the change waits for the end of the
    // state's period.
    int attribute = 0;
    int action = 0;
};

// Tests fill this by position, so the order of the fields must stay. The factors scale the curve:
// a gear moves the slave by slave_factor while the master moves by master_factor, and a cam of 128
// by 96 with the factors 10 and 3 is 1280 long and rises by 288.
struct StateSetup
{
    int cam = gear;
    int32_t master_factor = 1;
    int32_t slave_factor = 1;
    int mode = 0;
    int32_t master_compensation = 1;
    int32_t slave_compensation = 0;
    std::vector<EventSetup> events = {};
};

struct TestCam
{
    CamProfileData head;
    std::vector<CamProfilePolynomial> polynomials;

    std::vector<uint8_t> bytes() const
    {
        // The polynomials follow the head without a gap, which is the layout of the block that is
        // downloaded.
        std::vector<uint8_t> block(sizeof(head) + polynomials.size() * sizeof(polynomials[0]));
        std::memcpy(block.data(), &head, sizeof(head));
        std::memcpy(block.data() + sizeof(head), polynomials.data(), block.size() - sizeof(head));
        return block;
    }
};

/// Rises evenly by `rise` over 1000.
inline TestCam straight_cam(int32_t rise)
{
    return {{1000, rise, 1}, {{.a = {0, static_cast<float>(rise) / 1000}, .x_end = 1000}}};
}

/// Two parabolas over 128, which rise by 96 with the slopes 0.5, 1 and 0.5. All its numbers are exact.
inline TestCam curved_cam()
{
    // Each polynomial counts x from its own start. The first ends at 64 / 2 + 64 * 64 / 256 = 48
    // with slope 1, where the second takes over; that one ends at 48 + 64 - 16 = 96.
    return {{128, 96, 2},
            {{.a = {0, 0.5F, 1.0F / 256}, .x_end = 64}, {.a = {48, 1, -1.0F / 256}, .x_end = 128}}};
}

// The same curve in double, for the expected values; x has to lie within 0 to 128.
inline double curved_cam_at(double x)
{
    return x < 64 ? x / 2 + x * x / 256 : 48 + (x - 64) - (x - 64) * (x - 64) / 256;
}

struct ReportedError
{
    uint16_t number;
    uint32_t info;
    bool operator==(const ReportedError&) const = default;
    friend void PrintTo(const ReportedError& e, std::ostream* out) { *out << e.number << '/' << e.info; }
};
using ReportedErrors = std::vector<ReportedError>;

// The masters reach the drive as cyclic data, while parameters go through requests. A request
// takes a cycle in which the masters move on, so tests that count positions have to reckon with
// one step of master_speed for each write.
class AutomatBench
{
public:
    enum Owner
    {
        virtual_axis,
        real_axis
    };
    static constexpr uint16_t master_parid = parid::function_block_user_i4_variable1;
    static constexpr uint16_t second_parid = parid::function_block_user_i4_variable2;

    explicit AutomatBench(Owner owner = virtual_axis) : owner_(owner)
    {
        // The index selects the place that the next write fills, so it has to come first. The
        // order here fixes the order of the two values in the cyclic data below.
        for (int k = 0; k < 2; k++) {
            drive.write(parid::cyclic_to_drive_index, k);
            drive.write(parid::cyclic_to_drive_parid, k == 0 ? master_parid : second_parid);
        }
        // The callback holds a pointer to this bench, which must therefore stay where it was
        // built. The new positions are written before the cycle runs, so the drive works with the
        // same master that the test sees afterwards.
        drive.before_cycle = [this] {
            uint8_t* data = drive.output().user_data;
            master += master_speed;
            second += second_speed;
            data[0]++;
            std::memcpy(data + 2, &master, 4);
            std::memcpy(data + 6, &second, 4);
        };
        // Unlike the virtual axis, the real one is switched on and homed first, and gets some
        // cycles for it.
        if (owner == real_axis) {
            drive.switch_on();
            drive.write(parid::start_homing, {0, 0, 0});
            drive.cycle(20);
        }
        set(AUT(master), master_parid);
        set(AUT(master_max_speed), 10000);
    }

    uint16_t number(AutomatParameter p) const { return owner_ == real_axis ? p.of_axis : p.of_virtual_axis; }
    // Returns the answer for tests that expect an error; set() is for writes that have to succeed.
    Answer write(AutomatParameter p, double value) { return drive.write(number(p), value); }
    Answer read(AutomatParameter p) { return drive.read(number(p)); }
    void set(AutomatParameter p, double value) { EXPECT_EQ(write(p, value).error(), 0) << number(p); }

    // The writes depend on each other: state_index selects the state, then event_index the place
    // in it, and the rest goes there. Places behind the end of the list keep what they held.
    void events(int state, const std::vector<EventSetup>& events)
    {
        set(AUT(state_index), state);
        for (int k = 0; const EventSetup& event : events) {
            set(AUT(event_index), k++);
            set(AUT(event_type), event.type);
            set(AUT(event_attribute), event.attribute);
            set(AUT(next_state), event.next);
            set(AUT(transition_action), event.action);
        }
    }

    /// The state stays the edited one.
    void state(int index, const StateSetup& setup)
    {
        // Goes first because it selects the state for the writes below, even when the list is
        // empty. Later calls of set() still reach this state.
        events(index, setup.events);
        set(AUT(state_cam_index), setup.cam);
        set(AUT(master_factor), setup.master_factor);
        set(AUT(slave_factor), setup.slave_factor);
        set(AUT(compensation_mode), setup.mode);
        set(AUT(master_compensation), setup.master_compensation);
        set(AUT(slave_compensation), setup.slave_compensation);
        set(AUT(compensation_max_speed), 1e6);
        set(AUT(compensation_max_acceleration1), 1e9);
        set(AUT(compensation_max_acceleration2), 1e9);
    }

    /// Through the mailbox, in one request; for blocks of up to 240 bytes.
    Answer download(uint16_t index, const std::vector<uint8_t>& block)
    {
        const auto length = static_cast<uint32_t>(block.size());
        // A header of 12 bytes, of which the index takes two and the length four; the others stay
        // zero. The block follows it.
        std::vector<uint8_t> request(12);
        std::memcpy(&request[0], &index, 2);
        std::memcpy(&request[2], &length, 4);
        request.insert(request.end(), block.begin(), block.end());
        return drive.mailbox(parid::cam_data_with_index, true, request);
    }
    void load(uint16_t index, const TestCam& cam) { EXPECT_EQ(download(index, cam.bytes()).error(), 0); }

    void start(int state = 0)
    {
        // The write of the start state takes a cycle too. The master stands still meanwhile, so
        // that it moves only while the command is carried out.
        const int32_t speed = std::exchange(master_speed, 0);
        set(AUT(start_state), state);
        master_speed = speed;
        set(AUT(command), ncSTART);
    }
    /// In the next cycle; `number` counts from 1.
    void signal(int number) { set(AUT(set_signal), 1 << (number - 1)); }
    /// A rising edge at an input, `age` us before the next cycle.
    void edge(int trigger, uint32_t age)
    {
        // The 1000 is the cycle time in microseconds, so an age of 200 lies 800 us after the
        // present cycle.
        drive_emulation::get_trigger_time(drive.axis(), trigger, 0, drive.system_time + 1000 - age);
    }
    /// Returns the position of the slave when the master is there.
    double run_to(int32_t position)
    {
        // The speed must not be 0, and it has to lead to the position in whole cycles: from 0 to
        // 1000 at speed 10 takes 100 of them, while 1005 fails the check below.
        const int32_t cycles = (position - master) / master_speed;
        EXPECT_TRUE(cycles >= 0 && cycles * master_speed == position - master)
            << master << " to " << position;
        drive.cycle(cycles);
        return slave();
    }

    const drive_emulation::camaut_rec& automat()
    {
        return owner_ == real_axis ? drive.axis().generator.cam : drive.axis().virtual_axis.cam;
    }
    // What the owner puts out, in units and a fraction. The automat's own set_position is a
    // separate value, which tests read when they run the automat alone.
    drive_emulation::axis_position slave_pair() { return automat().owner->output; }
    double slave() { return as_double(slave_pair()); }
    int actual_state() { return static_cast<int>(automat().state_index); }
    bool compensates() { return automat().cam_type != 0; }
    bool moves() { return automat().owner->movement_active != 0; }

    /// Takes all entries out of the error list, which takes cycles.
    ReportedErrors errors()
    {
        ReportedErrors list;
        for (;;) {
            // Each read takes one entry out of the list, and the number 0 tells that it is empty.
            const Answer entry =
                drive.read(owner_ == real_axis ? parid::drive_error_record : parid::vax_error_record);
            if (entry.u2() == 0)
                return list;
            list.push_back({entry.u2(), entry.at<uint32_t>(2)});
        }
    }

    // edge() relies on this cycle time.
    EmulatedDriveBench drive{{.cycle_us = 1000}};
    int32_t master = 0;
    int32_t master_speed = 0; ///< units per cycle
    int32_t second = 0;       ///< a second master, or any other input
    int32_t second_speed = 0;

private:
    Owner owner_;
};
