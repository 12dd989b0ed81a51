// What all function blocks of the drive share: creation, end, access by number, and what they refuse.

#include "block_bench.h"

#include "emulated_parameters.h"

#include <random>

namespace block_bench
{
namespace
{

// Follows one LOGIC number from unknown, through creation, to a second creation that changes
// nothing. The reads near the end show how numbers are built: the next parameter of a block lies 8
// further and the next instance 1 further. Instance 8 would collide with the next parameter by
// that step, so its number lies far away, at 33792.
TEST(DriveBlocks, AreCreatedOnceAndReachedByNumber)
{
    BlockBench drive;
    constexpr uint16_t first = 3072;  // mode of the first LOGIC
    constexpr uint16_t ninth = 33792; // of instance 8
    EXPECT_EQ(drive.read(first).error(), error::parameter_unknown);
    EXPECT_EQ(drive.write(parid::function_block_create, first).error(), 0);
    EXPECT_EQ(drive.write_bytes(first, {21, 0}).error(), 0);
    EXPECT_EQ(drive.write(parid::function_block_create, ninth).error(), 0);
    // Creating a block that exists already is answered without an error and must leave it alone.
    // The mode 21 read afterwards proves it, since a block made afresh reads 0, as the ninth one
    // does.
    EXPECT_EQ(drive.write(parid::function_block_create, first).error(), 0);
    EXPECT_EQ(drive.read(first).u2(), 21);
    EXPECT_EQ(drive.read(ninth).u2(), 0);
    EXPECT_EQ(drive.read(first + 6 * 8).error(), error::parameter_unknown); // no seventh parameter
    EXPECT_EQ(drive.read(first + 1).error(), error::parameter_unknown);     // no second instance
    EXPECT_EQ(drive.read(drive.create(Type::filter).id(filter::coefficient_a0)).error(),
              error::parameter_write_only);

    // From here the mode is written through the cyclic data instead of a request: first the
    // parameter number is announced, then the value is put into the output data and taken over by
    // the cycle. 50 differs from the 21 written before, so the last read cannot pass on the old
    // value.
    drive.write(parid::cyclic_to_drive_parid, first);
    drive.output().user_data[2] = 50;
    drive.output().user_data[0] = 1;
    drive.cycle();
    EXPECT_EQ(drive.read(first).u2(), 50);
}

// Creates the blocks in instance 15 by the number of whichever parameter the row names, so a
// creation request need not name parameter 0 and may be repeated for a block that is already
// there. The assertions stop at the first bad row and print its number.
TEST(DriveBlocks, HaveEveryParameterOfTheirTable)
{
    BlockBench drive;
    for (const emulated_drive::block_row& row : emulated_drive::block_rows) {
        const uint16_t par_id = block_parameter(Type{row.type}, row.parameter, 15);
        ASSERT_EQ(write_word(parid::function_block_create, par_id), Refusal{}) << par_id;
        const bool writable = row.flags & drive_emulation::parid_flag::writable;
        // The lookup must give a function exactly for the rows flagged as writable, so a new row
        // whose flag and function disagree fails here. The masked flag is turned into a bool
        // first, because it is compared with the result of a null check.
        ASSERT_EQ(get_id_ptr(drive.axis(), par_id).function != nullptr, writable) << par_id;
    }
}

// A refused write has two duties: to report the exact error with its additional information, and
// to leave the parameter as it was. Some limits follow from the cycle of 1 ms: it gives 1000
// cycles per second, so a FILTER set to 500 lies at half that rate and cannot be started.
TEST(DriveBlocks, RefuseWhatTheyCannotRunWith)
{
    constexpr Refusal invalid{error::value_not_allowed}, active{error::function_block_is_active};
    constexpr Refusal not_ascending{error::cam_switch_positions_not_ascending};
    const auto missing = [](uint16_t par_id) { return Refusal{error::needed_parameter_invalid, par_id}; };
    // The number in the information is that of the parameter in the first instance, whichever
    // instance refuses. Both CURVE interval cases run on instances of their own and still expect
    // 8272.
    const auto too_high = [](uint16_t par_id) { return Refusal{error::limiting_parameter_exceeded, par_id}; };
    // Here the information is the limit in force, not a parameter number. A FIFO takes at most 256
    // values, but one that was first given a length of 4 refuses 5 with the limit 4.
    const auto above = [](uint32_t limit) { return Refusal{error::u4_above_max, limit}; };
    const auto no_source = [](uint16_t par_id) { return Refusal{error::source_invalid, par_id}; };
    const auto no_target = [](uint16_t par_id) { return Refusal{error::target_invalid, par_id}; };
    // The settings in `before` have to be accepted, and only `write` is refused. Their order can
    // be the point of a case: for the CAMCON index, cam 9 is chosen in a track of 9 cams, then
    // another track with a maximum of 2 is selected, so the index left at 9 is what the write
    // trips over.
    const struct
    {
        const char* what;
        Type type;
        std::vector<Setting> before;
        Setting write;
        Refusal refusal;
    } cases[] = {
        {"a result", Type::arith, {}, {arith::result_value_i4, 1}, {error::parameter_read_only}},
        {"ARITH mode", Type::arith, {}, {arith::mode, 6}, invalid},
        {"a source that does not exist", Type::logic, {}, {logic::parid_input1, 5}, no_source(5)},
        {"VARITH mode", Type::varith, {}, {varith::mode, 2}, invalid},
        {"VARITH of integers",
         Type::varith,
         {},
         {varith::parid_input_element_b5, user_i4},
         no_source(user_i4)},
        {"BIT without input", Type::bit, {}, {bit::mode, 4}, missing(12936)},
        {"BIT mode", Type::bit, {}, {bit::mode, 5}, invalid},
        {"BIT of a float", Type::bit, {}, {bit::parid_input1, user_r4}, no_source(user_r4)},
        {"EVWR to a constant", Type::evwr, {}, {evwr::parid_output_value, 310}, no_target(310)},
        {"EVWR to a command without a value",
         Type::evwr,
         {},
         {evwr::parid_output_value, 1050},
         no_target(1050)},
        {"EVWR to a data block", Type::evwr, {}, {evwr::parid_output_value, 750}, no_target(750)},
        {"EVWR to a record with a data block",
         Type::evwr,
         {},
         {evwr::parid_output_value, 544},
         no_target(544)},
        {"MINMAX without input", Type::minmax, {}, {minmax::mode, 1}, missing(12312)},
        {"MINMAX of two kinds",
         Type::minmax,
         {{minmax::parid_input1, user_r4}},
         {minmax::parid_input2, user_i4},
         no_source(user_i4)},
        {"MINMAX of an unsigned value", Type::minmax, {}, {minmax::parid_input1, 463}, no_source(463)},
        {"FIFO without a buffer", Type::fifo, {{fifo::mode, 1}}, {fifo::mode, 2}, missing(11784)},
        {"FIFO too long", Type::fifo, {}, {fifo::max_length, 300}, above(256)},
        {"FIFO longer than at first", Type::fifo, {{fifo::max_length, 4}}, {fifo::max_length, 5}, above(4)},
        {"FIFO distance without a length", Type::fifo, {}, {fifo::distance_output_value2, 1}, above(0)},
        {"DELAY too long",
         Type::delay,
         {},
         {delay::time, 0.151},
         {error::r4_above_max, std::bit_cast<uint32_t>(0.15F)}},
        {"CMP mode", Type::cmp, {}, {cmp::mode, 16}, above(15)},
        {"COUNT with an unknown bit", Type::count, {}, {count::mode, 0x41}, invalid},
        {"COUNT that is always true", Type::count, {}, {count::mode, 7}, invalid},
        {"PID gain that is no number", Type::pid, {}, {pid::gain_factor, NAN}, {error::float_invalid}},
        {"PID limit below 0", Type::pid, {}, {pid::max_integral_action, -1}, {error::parameter_limited}},
        {"FILTER at half the cycle rate",
         Type::filter,
         {{filter::coefficient_a0, 500}},
         {filter::mode, 1},
         too_high(14856)},
        {"FILTER that is not stable",
         Type::filter,
         {{filter::coefficient_a0, 0.5}, {filter::coefficient_a1, 1.6}},
         {filter::mode, 6},
         too_high(14864)},
        {"IPL mode", Type::ipl, {}, {ipl::mode, 3}, invalid},
        {"IPL rewired while it runs", Type::ipl, {{ipl::mode, 1}}, {ipl::parid_input, user_i4}, active},
        {"LATCH with two window rules", Type::latch, {}, {latch::mode, 3}, invalid},
        {"LATCH missing no window", Type::latch, {}, {latch::mode, 0x14}, invalid},
        {"LATCH event type", Type::latch, {}, {latch::trigger_event_type, 17}, invalid},
        {"CAMCON mode", Type::camcon, {}, {camcon::mode, 3}, invalid},
        {"CAMCON without cams", Type::camcon, {}, {camcon::mode, 1}, not_ascending},
        {"CAMCON changed while it runs",
         Type::camcon,
         {{camcon::end_position_cam_interval, 1}, {camcon::mode, 1}},
         {camcon::mode, 2},
         active},
        {"CAMCON end before start",
         Type::camcon,
         {{camcon::start_position_cam_interval, 2}},
         {camcon::end_position_cam_interval, 1},
         not_ascending},
        {"CAMCON index of a longer track",
         Type::camcon,
         {{camcon::max_number_cams, 9},
          {camcon::index_parameter_record_one_cam, 9},
          {camcon::parameter_record_one_track, 1},
          {camcon::max_number_cams, 2}},
         {camcon::end_position_cam_interval, 1},
         above(2)},
        {"MPGEN changed while it moves",
         Type::mpgen,
         {{mpgen::mode, 1}, {mpgen::target_position, 5}},
         {mpgen::mode, 2},
         active},
        {"MPGEN position in the speed mode",
         Type::mpgen,
         {{mpgen::mode, 4}},
         {mpgen::target_position, 5},
         invalid},
        {"MPGEN speed in a position mode",
         Type::mpgen,
         {{mpgen::mode, 1}},
         {mpgen::target_speed, 5},
         invalid},
        {"CURVE without its cam",
         Type::curve,
         {},
         {curve::index_cam_data, 3},
         {error::cam_data_not_available}},
        {"CURVE cam changed while it runs",
         Type::curve,
         {{curve::mode, 1}},
         {curve::index_cam_data, 0xFFFF},
         active},
        {"CURVE interval beyond the positions",
         Type::curve,
         {{curve::factor_input_interval, 3}},
         {curve::mode, 2},
         too_high(8272)},
        {"CURVE interval grown beyond them",
         Type::curve,
         {{curve::mode, 2}},
         {curve::factor_input_interval, 3},
         too_high(8272)},
        {"CURVE periodic input with an addend",
         Type::curve,
         {{curve::additive_output_value, 3}},
         {curve::mode, 5},
         missing(8392)},
        {"CURVE started during a command",
         Type::curve,
         {{curve::compensation_gears_command, 1}},
         {curve::mode, 1},
         active},
    };
    // One drive serves all cases, but create() hands out the next instance each time. A block that
    // a case leaves running, as the "while it runs" cases do, therefore cannot disturb the next
    // case of its type.
    BlockBench drive;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Block block = drive.create(c.type, c.before);
        // The value is kept to show that the refusal stored nothing. For the PID gain this also
        // catches a stored NAN, because that compares unequal to everything.
        const double before = block[c.write.index];
        EXPECT_EQ(block.write(c.write.index, c.write.value), c.refusal);
        EXPECT_EQ(block[c.write.index], before);
    }
}

// A reset removes the blocks, but their place in memory and the user variables remain. The counter
// forwards its count through EVWR into `user_i4_variable2`, so that something outside the blocks
// shows whether they still run.
TEST(DriveBlocks, EndWithAResetAndStartAfreshWhereTheyWere)
{
    BlockBench drive;
    const Block counter = drive.create(Type::count, {{count::mode, 2}});
    drive.create(Type::evwr, {{evwr::parid_input, counter.id(count::result_value)},
                              {evwr::event_level, 0},
                              {evwr::parid_output_value, other_i4},
                              {evwr::mode, 2}});
    drive.run(5);
    const void* place = get_id_ptr(drive.axis(), counter.id(0)).address;
    drive.command(parid::system_sw_reset);
    // The 5 from five cycles outlives the reset, as it stands in a user variable and not in a
    // block. It is cleared by hand so that a writer still at work after the reset would show up in
    // the second check.
    EXPECT_EQ(drive.other(), 5);
    drive.other() = 0;
    EXPECT_EQ(drive.read(counter.id(count::mode)).error(), error::parameter_unknown);
    EXPECT_EQ(drive.other(), 0);

    // The block is created by a plain request, because create() goes on counting its instances
    // across a reset and would hand out the next one. The old `counter` can be used again, as it
    // holds just a type and an instance.
    drive.write(parid::function_block_create, counter.id(0));
    EXPECT_EQ(get_id_ptr(drive.axis(), counter.id(0)).address, place);
    EXPECT_EQ(counter[count::result_value], 0);
    // A block made anew has lost its mode as well as its count, so the mode is written again.
    // Three cycles then give 3; had the memory at the same address kept its old content, the
    // result would be 8.
    counter.set({{count::mode, 2}});
    drive.run(3);
    EXPECT_EQ(counter[count::result_value], 3);
}

TEST(DriveBlocks, TheFirstEpromShowsTheIdentificationAndHasNoData)
{
    BlockBench drive;
    drive.command(parid::system_sw_reset);
    // This block is put together by hand without a creation request, because the first EPROM is
    // already there after the reset.
    const Block memory{Type::eprom, 0};
    EXPECT_EQ(memory.write(eprom::id, 1).error, error::u4_above_max);
    EXPECT_EQ(memory.write(eprom::data_block_index, 2).error, error::u4_above_max);
    memory.set({{eprom::id, 0}});
    EXPECT_EQ(drive.read(memory.id(eprom::product_type)).u4(), 128U);

    // A block transfer in three steps: the first write announces the length, 8 bytes with the
    // lowest byte first, and the segments then deliver 6 and 2 bytes. The drive accepts all of it
    // and closes the transfer, which the cleared `download_par_id` shows.
    const uint16_t data = memory.id(eprom::data_block);
    EXPECT_EQ(drive.write_bytes(data, {8, 0, 0, 0}).error(), 0);
    EXPECT_EQ(drive.write_bytes(parid::write_block_segment, {1, 2, 3, 4, 5, 6}).error(), 0);
    EXPECT_EQ(drive.write_bytes(parid::write_last_block_segment, {7, 8}).error(), 0);
    EXPECT_EQ(drive.axis().transfer.download_par_id, 0);
    // Reading announces a length of 0 although 8 bytes were just accepted: the download is taken
    // and not kept. The closing read segment must succeed even with nothing to deliver.
    EXPECT_EQ(drive.read(data).u4(), 0U);
    EXPECT_EQ(drive.read(parid::read_last_block_segment).error(), 0);
}

/// Writes values of every kind to two instances of each type; many of them wire blocks to each other and to the axis.
class RandomProgram
{
public:
    // A seed fixes the whole program, so a failure can be repeated from the seed in its message.
    // This needs the draws to stay in the same number and order; one more draw anywhere changes
    // everything after it.
    explicit RandomProgram(uint32_t seed) : random_(seed) {}

    // Takes the remainder instead of a standard distribution, whose results may differ between
    // libraries, while the numbers of mt19937 are fixed by the standard. The limit must not be 0.
    uint32_t below(size_t limit) { return random_() % limit; }

    // Just two instances are drawn, so that a random source number often meets a block that exists
    // and long chains of wired blocks come about.
    uint16_t block_parameter_id()
    {
        const emulated_drive::block_row& row =
            emulated_drive::block_rows[below(std::size(emulated_drive::block_rows))];
        return block_parameter(Type{row.type}, row.parameter, static_cast<uint8_t>(below(2)));
    }

    // One draw from 0 to 7 decides the kind of value. For a u16, five of the eight kinds are
    // parameter numbers: two of blocks, two of user variables, one from the table of the drive.
    // The other three give 0 to 5, which are often usable modes. Wider types get an extreme
    // pattern, arbitrary bits or a small number.
    uint32_t value(parid_type type)
    {
        static constexpr uint32_t odd[] = {0x7FFFFFFF, 0x7FFFFFFE, 0x80000000, 0xFFFFFFFF, 0xFFFF,
                                           0x7F800000, 0xFF800000, 0x7FC00000, 0x7F7FFFFF, 0xFF7FFFFF,
                                           0x34000000, 0x00800000, 0x4F000000};
        const uint32_t kind = below(8);
        if (type == parid_type::u16 && kind < 5)
            return kind < 2   ? block_parameter_id()
                   : kind < 4 ? user_i4 + below(4)
                              : emulated_drive::rows[below(std::size(emulated_drive::rows))].par_id;
        if (kind < 2)
            return kind == 0 ? odd[below(std::size(odd))] : random_();
        // Small values keep many blocks in working ranges instead of having nearly everything
        // refused. Floats are quarters, so they reach 499.75 or 1.25 and also include fractions.
        const uint32_t small = below(kind < 4 ? 2000 : 6);
        return type == parid_type::f32 ? std::bit_cast<uint32_t>(static_cast<float>(small) / 4) : small;
    }

private:
    std::mt19937 random_;
};

// Runs twelve programs of 40000 steps with the answers to the writes ignored, since refusals are
// expected. The axis is switched on and homed and cam 1 is loaded first, so that random wirings
// can reach a moving drive and a real cam.
TEST(DriveBlocks, ComeToNoHarmByRandomWiringsAndValues)
{
    for (uint32_t seed = 1; seed <= 12; seed++) {
        BlockBench drive;
        RandomProgram program(seed);
        drive.switch_on();
        drive.write(parid::start_homing, {0, 0, 0});
        drive.download_cam(1, 200, {{0, 1, 50}, {50, 3, 100}});
        for (int step = 0; step < 40000; step++) {
            const uint16_t par_id =
                program.below(20) != 0 ? program.block_parameter_id() : user_i4 + program.below(4);
            // Creation is requested before every write, so the first use of an instance and the
            // first one after a reset both find a block. For a block that exists it changes
            // nothing, and for a user variable the answer does not matter.
            write_word(parid::function_block_create, par_id);
            const auto variable = get_id_ptr(drive.axis(), par_id);
            if (variable.type() != parid_type::block)
                write_word(par_id, program.value(variable.type()));
            // About eight writes fall between two cycles, so the blocks also run with settings
            // that are half changed. The input moves by -10 to 29 each time and so drifts
            // forwards, with steps back in between.
            if (step % 8 == 0) {
                drive.input() += static_cast<int32_t>(program.below(40)) - 10;
                drive.cycle();
            }
            // With a chance of 1 in 20000 per step, a program meets about two resets, which end
            // wired blocks in the middle of their work.
            if (program.below(20000) == 0)
                drive.command(parid::system_sw_reset);
        }
        // What has a memory must not have caught a value that it cannot lose again.
        for (uint8_t instance : {0, 1})
            for (const uint16_t par_id : {block_parameter(Type::mpgen, mpgen::output_value_r4, instance),
                                          block_parameter(Type::pid, pid::result_i_part, instance),
                                          block_parameter(Type::filter, filter::result_value_r4, instance),
                                          block_parameter(Type::ipl, ipl::result_value_r4, instance),
                                          block_parameter(Type::camcon, camcon::input_speed, instance)})
                EXPECT_TRUE(std::isfinite(drive.read(par_id).r4()) || drive.read(par_id).refused())
                    << "seed " << seed << ", parameter " << par_id;
    }
}

} // namespace
} // namespace block_bench
