// Cams on their way into the drive and back, and the drive's checks of them.

#include "automat_bench.h"

#include "cam/cam_data_store.h"

using namespace drive_emulation;

namespace
{

// An upload needs a stored cam, so the first read fails before anything is loaded. Afterwards the
// cam comes back byte for byte by both ways in: the bench's own load and a download cut into
// segments by hand.
TEST(CamData, ComeBackAsTheyWereDownloaded)
{
    AutomatBench bench;
    EXPECT_EQ(bench.drive.read(parid::cam_data).error(), error::upload_data_missing);
    bench.load(7, curved_cam());
    EXPECT_EQ(bench.drive.read(parid::automat_cam_data_index).u2(), 7);
    // 84 bytes are a head of 12 and two polynomials of 36 each; a cam with one polynomial takes
    // 48. This read also opens the upload that the next request collects, so it has to come first.
    EXPECT_EQ(bench.drive.read(parid::cam_data).u4(), 84U);
    EXPECT_EQ(bench.drive.mailbox(parid::read_last_block_segment, false).data, curved_cam().bytes());

    // In segments, under an index of its own.
    const std::vector<uint8_t> block = straight_cam(500).bytes();
    // Index 20 is the highest one. The refused 21 leaves no usable selection for this download, so
    // 20 is written before the length is announced.
    EXPECT_EQ(bench.drive.write(parid::automat_cam_data_index, 21).error(), error::u4_above_max);
    bench.drive.write(parid::automat_cam_data_index, 20);
    bench.drive.write_bytes(parid::cam_data, {48});
    // The 48 bytes go out in eight segments; the one at offset 42 reaches the end and takes the
    // closing command. The length has to be a multiple of 6, or the last pair of iterators would
    // run past the end of the block.
    for (auto at = block.begin(); at < block.end(); at += 6) {
        const uint16_t command =
            at + 6 < block.end() ? parid::write_block_segment : parid::write_last_block_segment;
        EXPECT_EQ(bench.drive.write_bytes(command, {at, at + 6}).error(), 0);
    }
    bench.drive.read(parid::cam_data);
    EXPECT_EQ(bench.drive.mailbox(parid::read_last_block_segment, false).data, block);
}

// Every case spoils one property of a fresh curved cam and names the fault expected as additional
// info. A refused cam must leave nothing behind, which the read after the download proves because
// each case has a bench of its own.
TEST(CamData, AreCheckedBeforeTheyAreStored)
{
    const float nan = std::nanf("");
    const struct
    {
        const char* what;
        std::function<void(TestCam&)> change;
        uint32_t fault; ///< 0 = stored
        // Index 14 is subject to the rule about the raised start, index 15 is not: the same change
        // gives fault 2 under one and is stored under the other.
        uint16_t index = 14;
    } cases[] = {
        {"no master period", [](TestCam& cam) { cam.head.master_period = 0; }, 7},
        {"negative master period", [](TestCam& cam) { cam.head.master_period = 0x80000000; }, 7},
        {"no polynomial", [](TestCam& cam) { cam.head.polynomial_count = 0; }, 1},
        {"129 polynomials", [](TestCam& cam) { cam.head.polynomial_count = 129; }, 1},
        {"more polynomials than bytes", [](TestCam& cam) { cam.head.polynomial_count = 3; }, 8},
        {"more bytes than polynomials", [](TestCam& cam) { cam.polynomials.push_back({}); }, 0},
        {"raised", [](TestCam& cam) { cam.polynomials[0].a[0]++, cam.polynomials[1].a[0]++; }, 2},
        {"raised, for CURVE", [](TestCam& cam) { cam.polynomials[0].a[0]++, cam.polynomials[1].a[0]++; }, 0,
         15},
        {"ends fall", [](TestCam& cam) { cam.polynomials[0].x_end = 129; }, 4},
        {"an end is no number", [&](TestCam& cam) { cam.polynomials[0].x_end = nan; }, 4},
        {"reserved word", [](TestCam& cam) { cam.polynomials[1].reserved_32 = 1; }, 9},
        {"too short", [](TestCam& cam) { cam.polynomials[1].x_end = 127; }, 5},
        {"misses the slave period", [](TestCam& cam) { cam.head.slave_period += 2; }, 6},
        {"last polynomial is no number", [&](TestCam& cam) { cam.polynomials[1].a[3] = nan; }, 6},
        {"first polynomial is infinite", [](TestCam& cam) { cam.polynomials[0].a[6] = INFINITY; }, 6},
    };
    // The faults have an order. With a count of 129 the block of 84 bytes is too short as well,
    // yet fault 1 is reported and not 8. NaN compares false with everything, so a check has to be
    // written such that a failed comparison refuses the cam.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        AutomatBench bench;
        TestCam cam = curved_cam();
        c.change(cam);
        const Answer answer = bench.download(c.index, cam.bytes());
        EXPECT_EQ(answer.error(), c.fault != 0 ? error::cam_data_format_error : 0);
        EXPECT_EQ(answer.info(), c.fault);
        EXPECT_EQ(bench.drive.read(parid::cam_data).refused(), c.fault != 0);
    }

    AutomatBench bench;
    // 47 bytes are one less than a head with one polynomial, and 4625 are more than the 12 + 128 *
    // 36 = 4620 of the largest cam. Both blocks are all zeros, so the length is judged before the
    // period and the count, which would give 7 or 1.
    for (size_t length : {47, 4625})
        EXPECT_EQ(bench.download(1, std::vector<uint8_t>(length)).info(), 8U) << length;
    EXPECT_EQ(bench.download(21, curved_cam().bytes()).error(), error::u4_above_max);
    // One unit beside the slave period is tolerated: the cam is stored and can be read with its 48
    // bytes. Two units gave fault 6 above.
    TestCam nearly = straight_cam(500);
    nearly.head.slave_period = 501;
    EXPECT_EQ(bench.download(1, nearly.bytes()).data, (std::vector<uint8_t>{0xF7, 0x90, 0, 0, 0x80, 0x3F}));
    EXPECT_EQ(bench.drive.read(parid::cam_data).u4(), 48U);
}

// At master 990 the old slope of 0.5 still holds, 495. From 1000 on the last of the five downloads
// counts, 500 + 500 * 2 = 1500; the four before it are superseded without ever running.
TEST(CamData, ARunningCamIsReplacedAtTheEndOfItsPeriod)
{
    AutomatBench bench;
    bench.load(1, straight_cam(500));
    bench.state(1, {.cam = 1});
    bench.start(1);
    bench.master_speed = 10;
    for (int32_t rise : {100, 200, 300, 400, 2000})
        bench.load(1, straight_cam(rise));
    EXPECT_EQ(bench.run_to(990), 495);
    EXPECT_EQ(bench.run_to(1500), 1500);
}

TEST(CamData, OldCamsStayWhileTheyAreHeld)
{
    AutomatBench bench;
    bench.load(1, straight_cam(100));
    bench.drive.write(parid::automat_state_index, 1);
    bench.drive.write(parid::automat_state_cam_index, 1);
    bench.load(1, straight_cam(200));
    bench.state(1, {.cam = 1});
    bench.load(1, straight_cam(300));
    // From here on the block holds the cam with a rise of 300. The next download is refused rather
    // than allowed to overwrite data that a pointer still refers to.
    const CamProfileData* of_block = get_curve_fb_data_ptr(bench.drive.axis(), 0, &dummy_mod, 1);
    EXPECT_EQ(bench.download(1, straight_cam(400).bytes()).error(), error::cam_data_in_use);
    EXPECT_EQ(of_block->slave_period, 300);

    // The cam that gives way is being uploaded.
    EXPECT_EQ(get_curve_fb_data_ptr(bench.drive.axis(), 1, of_block, gear), &one_mod);
    bench.drive.read(parid::cam_data);
    bench.load(1, straight_cam(400));
    EXPECT_EQ(bench.drive.read(parid::read_block_segment).error(), error::no_upload);
}

TEST(CamData, TheBoundaryBelongsToThePieceThatBeginsThere)
{
    AutomatBench bench;
    bench.load(1, {{100, 200, 2}, {{.a = {0, 1}, .x_end = 50}, {.a = {60, 2.8F}, .x_end = 100}}});
    const CamProfileData& cam = *bench.drive.axis().cams.cam_data_tab[1];
    // A piece counts from its own beginning: 49 lies in the first and gives 49, 50 is already the
    // second at its x = 0 and gives 60. Beyond the last end nothing wraps, the last piece simply
    // goes on: 60 + 2.8 * 60 = 228 at 110.
    EXPECT_EQ(poly_function(49, cam), 49);
    EXPECT_EQ(poly_function(50, cam), 60);
    EXPECT_NEAR(poly_function(110, cam), 228, 1e-4);
    EXPECT_EQ(bench.drive.write(parid::automat_check_cam_polynomial_data, 1).info(), 2U); // a gap behind it
    EXPECT_EQ(bench.drive.write(parid::automat_check_cam_polynomial_data, 2).info(), 1U);
}

TEST(CamData, PolynomialsAreCheckedAgainstTheLimitsOfTheAxis)
{
    // At 1000 units/s the sampled speeds reach 950 in the first piece and 1000 in the second; both bend by 7812.5.
    const struct
    {
        float sign;
        int polynomial;
        uint16_t limit;
        double needed;
        uint32_t info;
    } cases[] = {
        {1, 1, parid::max_acceleration_positive, 7812.5, 3},
        {1, 2, parid::max_deceleration_positive, 7812.5, 4},
        {-1, 1, parid::max_acceleration_negative, 7812.5, 5},
        {-1, 2, parid::max_deceleration_negative, 7812.5, 6},
        {1, 1, parid::max_speed_positive, 950, 7},
        {-1, 2, parid::max_speed_negative, 1000, 8},
    };
    // The check works on the stored cam with the limits of the moment, so a limit can be moved
    // after loading. One unit above the needed value passes and one below fails, which pins the
    // computed value from both sides.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.info);
        AutomatBench bench;
        const auto check = [&](int k) {
            return bench.drive.write(parid::automat_check_cam_polynomial_data, k);
        };
        EXPECT_EQ(check(1).error(), error::cam_data_not_available);
        TestCam cam = curved_cam();
        // Mirroring needs the slave period and all coefficients turned together, or the cam would
        // miss its period and be refused. The ends of the pieces stay as they are.
        cam.head.slave_period *= static_cast<int32_t>(c.sign);
        for (CamProfilePolynomial& polynomial : cam.polynomials)
            for (float& a : polynomial.a)
                a *= c.sign;
        bench.load(1, cam);
        // The slopes of a cam are slave units per master unit; only this speed turns them into the
        // units per second that the limits are given in.
        bench.drive.write(parid::automat_master_max_speed, 1000);
        bench.drive.write(c.limit, c.needed + 1);
        EXPECT_EQ(check(c.polynomial).error(), 0);
        bench.drive.write(c.limit, c.needed - 1);
        EXPECT_EQ(check(c.polynomial).error(), error::cam_polynomial_exceeds_limit);
        EXPECT_EQ(check(c.polynomial).info(), c.info);
        EXPECT_EQ(check(3).error(), error::u4_above_max);
    }
}

} // namespace
