/// An emulated drive with a cycle of 1 ms whose function blocks are written and read between its cycles.
///
///     BlockBench drive;
///     Block logic = drive.create(Type::logic, {{logic::parid_input1, user_i4}, {logic::mode, 2}});
///     drive.feed(1);                                  // one cycle with this value in `user_i4`
///     EXPECT_EQ(logic[logic::result_value], 1);
#pragma once

#include "../emulated_drive_bench.h"

#include "block_parameter.h"
#include "parameters/cyclic_function_list.h"
#include "parameters/parameter_sources.h"

#include <gtest/gtest.h>

#include <cmath>

namespace block_bench
{

using namespace drive_block;
using Values = std::vector<double>;

inline constexpr uint16_t user_i4 = parid::function_block_user_i4_variable1;
inline constexpr uint16_t other_i4 = parid::function_block_user_i4_variable2;
inline constexpr uint16_t user_r4 = parid::function_block_user_r4_variable1;
inline constexpr uint16_t other_r4 = parid::function_block_user_r4_variable2;

struct Refusal
{
    uint16_t error = 0;
    uint32_t info = 0;
    bool operator==(const Refusal&) const = default;
    friend void PrintTo(const Refusal& refusal, std::ostream* out)
    {
        *out << refusal.error << "/" << refusal.info;
    }
};

/// Serves a write request at once, without a cycle.
inline Refusal write_word(uint16_t par_id, uint32_t word)
{
    const uint32_t data[2] = {word};
    uint8_t response[16];
    drive_emulation::begin_request(par_id, reinterpret_cast<const uint8_t*>(data), response);
    drive_emulation::msg_wr(drive_emulation::pxc.groups[0].axes[0], par_id);
    return {drive_emulation::message.resp_error_no, drive_emulation::message.resp_error_add_info};
}

struct Setting
{
    uint8_t index;
    double value;
    template <class Number>
    Setting(int index, Number value) : index(static_cast<uint8_t>(index)), value(static_cast<double>(value))
    {}
};

struct Block
{
    Type type;
    uint8_t instance;

    uint16_t id(uint8_t index) const { return block_parameter(type, index, instance); }

    Refusal write(uint8_t index, double value) const
    {
        return write_word(id(index), variable(index).type() == parid_type::f32
                                         ? std::bit_cast<uint32_t>(static_cast<float>(value))
                                         : static_cast<uint32_t>(static_cast<int64_t>(value)));
    }
    void set(const std::vector<Setting>& settings) const
    {
        for (const Setting& setting : settings)
            EXPECT_EQ(write(setting.index, setting.value), Refusal{}) << "parameter " << int{setting.index};
    }
    double operator[](uint8_t index) const
    {
        const auto found = variable(index);
        if (found.type() == parid_type::f32)
            return *static_cast<const float*>(found.address);
        const int32_t word = *static_cast<const int32_t*>(found.address);
        return found.type() == parid_type::u32 ? static_cast<double>(static_cast<uint32_t>(word)) : word;
    }
    /// Returns a position together with the fraction behind it.
    double pair(uint8_t index) const { return (*this)[index] + (*this)[index + 1]; }

private:
    drive_emulation::resolved_variable variable(uint8_t index) const
    {
        return get_id_ptr(drive_emulation::pxc.groups[0].axes[0], id(index));
    }
};

class BlockBench : public EmulatedDriveBench
{
public:
    BlockBench() : EmulatedDriveBench({.cycle_us = 1000}) {}

    /// Creates the next instance of a type and writes the settings in their order.
    Block create(Type type, const std::vector<Setting>& settings = {})
    {
        const Block block{type, created_[static_cast<uint8_t>(type)]++};
        EXPECT_EQ(write_word(parid::function_block_create, block.id(0)), Refusal{});
        block.set(settings);
        return block;
    }

    int32_t& input() { return axis().service.user_i4[0]; }
    int32_t& other() { return axis().service.user_i4[1]; }
    float& input_r4() { return axis().service.user_r4[0]; }
    float& other_r4() { return axis().service.user_r4[1]; }

    /// Runs the cyclic function list, which is all of a cycle that the blocks need.
    void run(int cycles = 1)
    {
        for (; cycles > 0; cycles--)
            execute_cycfctlist(axis());
    }
    /// Runs a cycle with this value in `user_i4` and `user_r4`.
    void feed(double value)
    {
        input() = static_cast<int32_t>(static_cast<int64_t>(value));
        input_r4() = static_cast<float>(value);
        run();
    }
    /// Returns what a parameter shows after each of the values.
    Values responses(const Block& block, uint8_t index, const Values& values)
    {
        Values shown;
        for (double value : values) {
            feed(value);
            shown.push_back(block[index]);
        }
        return shown;
    }
    /// Moves `user_i4` to a position, by `step` in each cycle.
    void travel_to(int32_t position, int32_t step = 1)
    {
        while (input() != position)
            feed(input() + std::clamp(position - input(), -step, step));
    }

    /// Downloads a cam of straight pieces, each {a0, a1, end}, and returns the error.
    uint16_t download_cam(uint16_t index, int32_t slave_period,
                          const std::vector<std::array<float, 3>>& pieces)
    {
        std::vector<uint32_t> words = {static_cast<uint32_t>(pieces.back()[2]),
                                       static_cast<uint32_t>(slave_period),
                                       static_cast<uint32_t>(pieces.size())};
        for (const auto& [a0, a1, end] : pieces)
            for (float value : {a0, a1, 0.F, 0.F, 0.F, 0.F, 0.F, end, 0.F})
                words.push_back(std::bit_cast<uint32_t>(value));
        const auto* bytes = reinterpret_cast<const uint8_t*>(words.data());
        write_word(parid::automat_cam_data_index, index);
        mailbox(parid::cam_data, true, {static_cast<uint8_t>(4 * words.size()), 0, 0, 0});
        return mailbox(parid::write_last_block_segment, true, {bytes, bytes + 4 * words.size()}).error();
    }

private:
    uint8_t created_[drive_emulation::function_block_types] = {};
};

} // namespace block_bench
