// Data blocks, parameter sequences, parameter tables and init-parameter modules between a controller and its drives.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "error_numbers.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "selectors.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <numeric>

using namespace bench;
using platform::powerlink::Request;
using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

/// The data section of an installed module.
std::string content(Controller& plc, const std::string& name)
{
    // A missing module yields a readable text instead of a crash, so a comparison in a test fails
    // with "no module" in its output.
    const auto* const entry = plc.modules().find(name.c_str());
    if (!entry || !entry->image)
        return "no module";
    // Section 2 is where the tests put the payload when they add a module. The reader gives its
    // offset from the start of the image and its length, and the bytes are copied out, so zero
    // bytes inside survive.
    uint32_t start = 0, length = 0;
    platform::ImageReader(entry->image).section(2, start, length);
    return {static_cast<const char*>(entry->image) + start, length};
}

// Builds a pattern in which neighbouring bytes differ: 1, 2, 3 and so on. After 255 it runs
// through 0 and repeats every 256 bytes, so a block of 600 contains zeros and has to be compared
// with an explicit length, not as a C string.
std::string numbers(size_t count)
{
    std::string bytes(count, '\0');
    std::iota(bytes.begin(), bytes.end(), '\1');
    return bytes;
}

// Common bench of the tests: one axis with a simulated drive on node 3 and one emulated axis. The
// helpers start an action, let the controller run until the transfer has ended and hand back the
// error number.
struct DataTransfer : testing::Test
{
    void SetUp() override
    {
        drive.type = 8;
        plc.load({"DRX40MAN", "DRX40PXC"});
    }

    // Called by each test rather than by SetUp, because some tests add modules or files before the
    // controller starts. It waits for both axes, since an action may go to either of them.
    void start()
    {
        plc.start();
        ASSERT_TRUE(
            plc.run_until([&] { return axis.network.initialised && emulated.network.initialised; }, 60s));
    }

    // Calls the action through the table of the axis's own object. The returned status only tells
    // whether the action was taken on; the transfer itself needs further cycles, which the callers
    // have to run.
    uint16_t act(DRX40AXIS_typ& target, uint16_t subject, uint16_t action)
    {
        nc_object* const object = target.head.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }

    /// Runs a transfer that the axis structure describes. Returns 0 or the error number.
    uint16_t transfer(DRX40AXIS_typ& target, uint16_t subject, uint16_t action)
    {
        // This overload watches the flags in data_block, so it suits the subjects described there:
        // ncDATA_BLOCK and ncPAR_TABLE_FILE. Other subjects report their end elsewhere.
        EXPECT_EQ(act(target, subject, action), action_status::accepted);
        EXPECT_TRUE(plc.run_until([&] { return target.data_block.done || target.data_block.error; }, 10s));
        return taken_error(target);
    }

    /// Does a transfer for a request in memory.
    uint16_t transfer(DRX40AXIS_typ& target, uint16_t subject, uint16_t action, ParDataObjRequest& request)
    {
        // The action finds the request through this address, so it must be set before the call.
        // The end is reported in the request itself, which therefore has to stay alive until done
        // or error is set.
        target.service.data_address = &request;
        EXPECT_EQ(act(target, subject, action), action_status::accepted);
        EXPECT_TRUE(plc.run_until([&] { return request.done || request.error; }, 10s));
        return taken_error(target);
    }

    // Returns the number of the message shown first and then acknowledges until none is left.
    // Without that, a message of this transfer would be taken for the result of the next one.
    uint16_t taken_error(DRX40AXIS_typ& target)
    {
        plc.cycles(4); // the channel is free again
        const uint16_t number = target.message.shown.number;
        // The whole record is kept before the acknowledgement changes what is shown, so that a
        // test can also look at the parameter of the error.
        error = target.message.shown;
        while (target.message.errors != 0) {
            act(target, ncMESSAGE, ncACKNOWLEDGE);
            plc.cycles(2);
        }
        return number;
    }

    /// Parameters of the requests since the last call, without the manager's own polling.
    std::vector<int> transferred()
    {
        // The position in the request log is kept between calls. A test may call this once and
        // drop the result to leave out everything before the transfer it is interested in.
        std::vector<int> par_ids;
        const auto& requests = drive.requests();
        for (; seen < requests.size(); ++seen)
            if (requests[seen].par_id != parid::general_status &&
                requests[seen].par_id != parid::live_sign_time)
                par_ids.push_back(requests[seen].par_id);
        return par_ids;
    }

    // Fills in only the parameter numbers and the index of the cam. Name, device, buffer and
    // target kind keep their values and are up to the caller.
    void describe_cam(nc_data_block& block, uint16_t index)
    {
        block.block_par_id = parid::cam_data;
        block.index1_par_id = parid::automat_cam_data_index;
        block.index1_value = index;
    }

    // The order of these members matters: the bus is made from the controller, the drive from the
    // bus, and the axis needs both the controller and the bus.
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 2ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis =
        powerlink_axis(plc, "gAxis1", bus, 3, {.simulation = "OFF", .parameters = [](DRX40AXIS_typ& start) {
                                                   // SetupResultsAreSaved searches the module start1
                                                   // for the bytes of 2 and 0.5, so these two values
                                                   // must stay in step with that test.
                                                   start.controller.speed_gain = 2;
                                                   start.limits.jolt_time = 0.5f;
                                               }});
    DRX40AXIS_typ& emulated = emulated_axis(plc, "gAxis2");
    nc_err_rec error{};
    size_t seen = 0;
};

// A buffer that is too small must end the read without touching memory, and the access that this
// leaves open in the drive must not stop the next read.
TEST_F(DataTransfer, BlockIsReadIntoMemoryAlsoWhenAnAccessIsOpen)
{
    start();
    drive.block(parid::cam_data, 2) = numbers(600);
    char buffer[600] = {};
    describe_cam(axis.data_block, 2);
    axis.data_block.buffer = buffer;
    // 500 bytes are offered for a block of 600. The read fails as a whole: the buffer stays zero
    // and the result length is 0, with no partial copy.
    axis.data_block.buffer_length = 500;
    EXPECT_EQ(transfer(axis, ncDATA_BLOCK, ncREAD), 32328);
    EXPECT_EQ(std::string(buffer, sizeof buffer), std::string(sizeof buffer, '\0'));
    EXPECT_EQ(axis.data_block.result_length, 0u);

    transferred(); // the drive still has the access open
    axis.data_block.buffer_length = sizeof buffer;
    EXPECT_EQ(transfer(axis, ncDATA_BLOCK, ncREAD), 0);
    // A block of 252 bytes takes just 501, 500, 1061, as the next test shows. Here 1062 and a
    // second 500 are added because of the open access, and 1060 comes twice because 600 bytes need
    // more than one segment.
    EXPECT_THAT(transferred(), ElementsAre(501, 500, 1062, 500, 1060, 1060, 1061));
    EXPECT_EQ(std::string(buffer, sizeof buffer), numbers(600));
    EXPECT_EQ(axis.data_block.result_length, 600u);
}

// Takes a cam from the drive into a module and then into a file, and sends it back from each of
// them under another index.
TEST_F(DataTransfer, BlockIsKeptAndComesBack)
{
    start();
    drive.block(parid::cam_data, 2) = numbers(252);
    nc_data_block& block = axis.data_block;
    describe_cam(block, 2);
    std::strcpy(block.name, "cam2");
    transferred();
    ASSERT_EQ(transfer(axis, ncDATA_BLOCK, ncUPLOAD), 0);
    EXPECT_THAT(transferred(), ElementsAre(501, 500, 1061));
    EXPECT_EQ(content(plc, "cam2"), numbers(252));
    EXPECT_EQ(block.module_ident, plc.modules().find("cam2")->handle);
    // The address points into the installed image itself, 88 bytes from its start, and not to a
    // copy.
    EXPECT_EQ(block.module_data, static_cast<uint8_t*>(plc.modules().find("cam2")->image) + 88);

    std::strcpy(block.device, "USER");
    // With target kind 1 the same name denotes a file on the given device. No module results, so
    // the handle from the upload before must be gone.
    block.target_kind = 1;
    ASSERT_EQ(transfer(axis, ncDATA_BLOCK, ncUPLOAD), 0);
    EXPECT_EQ(plc.files().read("cam2"), numbers(252));
    EXPECT_EQ(block.module_ident, 0u);

    block.index1_value = 3;
    for (const uint16_t kind : {0, 1}) {
        // Emptied in each round, otherwise the download from the file could pass on the bytes that
        // the download from the module left.
        drive.block(parid::cam_data, 3).clear();
        block.target_kind = kind;
        EXPECT_EQ(transfer(axis, ncDATA_BLOCK, ncDOWNLOAD), 0);
        EXPECT_EQ(drive.block(parid::cam_data, 3), numbers(252));
    }
}

TEST_F(DataTransfer, CncClientDescribesItsTransferInAStructureOfItsOwn)
{
    constexpr uint16_t alternative_structure = 0x2000;
    start();
    drive.block(parid::cam_data, 2) = numbers(100);
    char buffer[100] = {};
    DRX40AXIS_typ own{};
    DRX40AXIS_typ* own_address = &own;
    // The link holds the address of a pointer to the structure, not of the structure itself, so
    // both own and own_address must live until the transfer has ended.
    axis.alternative_link = &own_address;
    describe_cam(own.data_block, 2);
    own.data_block.buffer = buffer;
    own.data_block.buffer_length = sizeof buffer;
    auto* const cnc_action = reinterpret_cast<cnc_action_function*>(
        plc.nc(0x8000, ncalloc_any, ncalloc_any, NCALLOC_CNC_ACTION_FN));
    // The fourth argument makes the action take its description from the linked structure. The
    // axis is still the one addressed, but its own data_block must stay untouched, which the last
    // check proves.
    EXPECT_EQ(cnc_action(&axis, ncDATA_BLOCK, ncREAD, alternative_structure), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return own.data_block.done || own.data_block.error; }, 5s));
    EXPECT_EQ(std::string(buffer, sizeof buffer), numbers(100));
    EXPECT_EQ(axis.data_block.done, 0);
}

// An upload may replace an existing module or file only once the whole block has arrived.
TEST_F(DataTransfer, FailedUploadLeavesWhatWasThere)
{
    start();
    plc.add({.name = "cam2", .nc_type = data_module_type::cam_data, .sections = {{2, "old cam."}}});
    plc.files().write("cam2", "old file");
    drive.block(parid::cam_data, 2) = numbers(600);
    nc_data_block& block = axis.data_block;
    describe_cam(block, 2);
    std::strcpy(block.name, "cam2");
    std::strcpy(block.device, "USER");
    for (const uint16_t kind : {0, 1}) {
        block.target_kind = kind;
        // The refusal hits the last segment, when earlier parts of the 600 bytes have already been
        // read. This is the latest point at which the reading can fail. It is set again for each
        // target kind.
        drive.refuse(parid::read_last_block_segment, 77, 0, 1);
        EXPECT_EQ(transfer(axis, ncDATA_BLOCK, ncUPLOAD), 77);
        EXPECT_EQ(error.par_id, parid::read_last_block_segment);
    }
    EXPECT_EQ(content(plc, "cam2"), "old cam.");
    EXPECT_EQ(plc.files().read("cam2"), "old file");
    // Only the old file may exist, so no partly written file under another name is left behind.
    EXPECT_EQ(plc.files().names().size(), 1u);
}

TEST_F(DataTransfer, DescriptionOfABlockIsChecked)
{
    // The name used in all cases belongs to a parameter table. A description that is otherwise in
    // order therefore still ends with 32133 for a cam, in both directions.
    plc.add({.name = "table", .nc_type = data_module_type::parameter_table, .sections = {{2, "text"}}});
    start();
    const struct
    {
        // Each case makes at most one change to the same description. The last two build on each
        // other: without a buffer the read gives 32326, and with a buffer whose length is still 0
        // it gives 32327.
        uint16_t action;
        std::function<void(nc_data_block&)> change;
        uint16_t number;
    } cases[] = {
        {ncDOWNLOAD, [](auto& b) { b.block_par_id = 0; }, 32323},
        {ncDOWNLOAD, [](auto& b) { b.block_par_id = parid::general_status; }, 32323},
        {ncDOWNLOAD, [](auto& b) { b.index1_par_id = 0; }, 32324},
        {ncDOWNLOAD, [](auto& b) { b.index2_par_id = parid::automat_cam_data_index; }, 32325},
        {ncDOWNLOAD, [](auto& b) { b.name[0] = 0; }, 32322},
        {ncDOWNLOAD, [](auto& b) { b.target_kind = 2; }, 32410},
        {ncDOWNLOAD, [](auto&) {}, 32133},
        {ncUPLOAD, [](auto&) {}, 32133},
        {ncUPLOAD, [](auto& b) { b.name[0] = 0; }, 32322},
        {ncUPLOAD, [](auto& b) { b.target_kind = 2; }, 32410},
        {ncREAD, [](auto&) {}, 32326},
        {ncREAD, [](auto& b) { b.buffer = &b; }, 32327},
    };
    for (const auto& test : cases) {
        // Reset in every round so that the change of one case does not leak into the next.
        axis.data_block = {};
        describe_cam(axis.data_block, 1);
        std::strcpy(axis.data_block.name, "table");
        test.change(axis.data_block);
        EXPECT_EQ(transfer(axis, ncDATA_BLOCK, test.action), test.number);
        EXPECT_EQ(axis.data_block.done, 0);
    }
}

// Shows the limit of the short form: 240 bytes travel with their index in a single request, while
// 241 bytes need a second one for the rest.
TEST_F(DataTransfer, CamComesFromMemoryOrFromAModule)
{
    plc.add({.name = "cam", .nc_type = data_module_type::cam_data, .sections = {{2, numbers(240)}}});
    start();
    ParDataObjRequest cam{.name = "cam", .index = 4};
    transferred();
    ASSERT_EQ(transfer(axis, ncCAM_DATA, ncDOWNLOAD, cam), 0);
    EXPECT_THAT(transferred(), ElementsAre(parid::cam_data_with_index));
    EXPECT_EQ(drive.block(parid::cam_data, 4), numbers(240));
    EXPECT_EQ(cam.result, 240u);

    std::string profile = numbers(241);
    // Assigning a fresh request clears the name and the flags of the first transfer. A name left
    // beside the data would be an error, as the second case below shows.
    cam = {.length = 241, .data = profile.data(), .index = 5};
    ASSERT_EQ(transfer(axis, ncCAM_DATA, ncDOWNLOAD, cam), 0);
    EXPECT_THAT(transferred(), ElementsAre(parid::cam_data_with_index, parid::write_last_block_segment));
    EXPECT_EQ(drive.block(parid::cam_data, 5), profile);

    // The cases are in turn: no index, both memory and a module as the source, an unknown module,
    // a length without data, and data without a length.
    const struct
    {
        ParDataObjRequest request;
        uint16_t number;
    } cases[] = {
        {{.name = "cam"}, 32171},
        {{.data = profile.data(), .name = "cam", .index = 1}, 32140},
        {{.name = "gone", .index = 1}, 32131},
        {{.length = 1, .index = 1}, 32138},
        {{.data = profile.data(), .index = 1}, 32139},
    };
    for (const auto& test : cases) {
        // A copy is needed because the table is const and the transfer writes its result into the
        // request.
        ParDataObjRequest request = test.request;
        EXPECT_EQ(transfer(axis, ncCAM_DATA, ncDOWNLOAD, request), test.number);
    }
}

/// The drive forgets a sequence that it has just been given: whoever waits for its end is told so.
TEST_F(DataTransfer, ASequenceEndsWithAnErrorWhenTheDriveStartsAgain)
{
    start();
    par_entry_value speed[] = {{.par_id = parid::move_speed_positive, .value = {1}}};
    // Each round lets the transfer get one cycle further before the network is started again, from
    // no cycle at all up to 11, so the restart meets it in different steps.
    for (int cycles = 0; cycles < 12; ++cycles) {
        ParDataObjRequest sequence{
            .length = sizeof speed, .data = speed, .index = 3, .format = par_list_mode::value};
        axis.service.data_address = &sequence;
        ASSERT_EQ(act(axis, ncPAR_SEQUENCE, ncDOWNLOAD_AND_INIT), action_status::accepted) << cycles;
        plc.cycles(cycles);
        ASSERT_EQ(act(axis, ncNETWORK, ncINIT), action_status::accepted);
        // The loss of the old state has to be seen first. Otherwise the next wait would be
        // satisfied at once by the flag from before the restart.
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised == 0; }, 1s));
        ASSERT_TRUE(plc.run_until([&] { return axis.network.initialised != 0; }, 60s));
        EXPECT_EQ(sequence.error, 1) << cycles;
    }
}

// The caller may give entries with addresses, binary values or texts; the drive gets one packed
// form of 6 bytes an entry, a parameter number of 2 bytes and a value of 4.
TEST_F(DataTransfer, SequenceIsSentInTheFormOfTheDrive)
{
    start();
    int32_t target = 0x11223344;
    struct
    {
        par_entry_address entry[2];
    } by_address = {{{parid::move_speed_negative, 0, &target}, {parid::move_speed_positive, 0, &target}}};
    ParDataObjRequest sequence{
        .length = sizeof by_address, .data = &by_address, .index = 2, .format = par_list_mode::address};
    ASSERT_EQ(transfer(axis, ncPAR_SEQUENCE, ncDOWNLOAD, sequence), 0);
    // Two entries of 6 bytes make 12. The value of the first begins at offset 2 and is sent with
    // its low byte first, so 0x11223344 arrives as 44 33 22 11.
    EXPECT_EQ(sequence.result, 12u);
    EXPECT_EQ(drive.block(parid::sequence_data, 2).substr(2, 4), "\x44\x33\x22\x11");

    // One without entries replaces what the drive has, too.
    sequence = {.length = 4, .data = &by_address, .index = 2, .format = par_list_mode::address};
    transferred();
    ASSERT_EQ(transfer(axis, ncPAR_SEQUENCE, ncDOWNLOAD, sequence), 0);
    EXPECT_THAT(transferred(), ElementsAre(parid::sequence_index_and_data));

    // A record of 6 bytes goes on in a second entry.
    par_entry_value by_value[] = {{.par_id = parid::start_homing, .value = {1, 2, 3, 4, 5, 6}}};
    sequence = {.length = sizeof by_value, .data = by_value, .index = 3, .format = par_list_mode::value};
    ASSERT_EQ(transfer(axis, ncPAR_SEQUENCE, ncDOWNLOAD_AND_INIT, sequence), 0);
    EXPECT_EQ(drive.get<uint16_t>(parid::sequence_init), 3);
    // Behind the first parameter number come the bytes 1 to 4, then an entry with number 0 that
    // carries 5 and 6, padded with two zeros. The length of 10 is given because the literal
    // contains zeros.
    EXPECT_EQ(drive.block(parid::sequence_data, 3).substr(2), std::string("\1\2\3\4\0\0\5\6\0\0", 10));

    // All ten characters are used, which leaves no room for the terminating zero. Such a text is
    // refused with 32176.
    const par_entry_text9 full{parid::move_speed_positive,
                               {'1', '2', '3', '4', '5', '6', '7', '8', '9', '0'}};
    const struct
    {
        par_entry_text9 entry;
        uint16_t format;
        uint16_t number;
    } cases[] = {
        {full, par_list_mode::text9, 32176},
        {{0x8410, "1"}, par_list_mode::text9, 32191},
        {{0x0BFF, "1"}, par_list_mode::text9, 32142},
        {{parid::move_speed_positive, "1"}, 4, 32141},
        {{parid::move_speed_positive, ""}, par_list_mode::address, 32235},
    };
    for (const auto& test : cases) {
        // For the text format the bad entry stands behind a good one, so the check has to reach
        // beyond the first entry. With other formats the good text entry would itself be misread,
        // so the bad one is passed alone.
        par_entry_text9 entries[] = {{parid::move_speed_positive, "100"}, test.entry};
        const bool first_alone = test.format != par_list_mode::text9;
        sequence = {.length = first_alone ? sizeof test.entry : sizeof entries,
                    .data = first_alone ? &entries[1] : &entries[0],
                    .index = 1,
                    .format = test.format};
        EXPECT_EQ(transfer(axis, ncPAR_SEQUENCE, ncDOWNLOAD, sequence), test.number);
    }
}

// A table is filtered on its way to the drive, and an upload changes only the values in it, while
// descriptions, conditions and disabled lines stay as they were.
TEST_F(DataTransfer, TableGoesToTheDriveAndComesBackWithItsValues)
{
    const std::string table = R"(<DraxisParameters>
  <Parameter ID="161" Value="1000.5" Description="speed" />
  <Parameter ID="162" Value="77" VersionFrom="0xF000" />
  <Parameter ID="163" Value="1" Disabled="true" />
</DraxisParameters>
)";
    plc.add({.name = "values", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
    plc.files().write("values.xml", table);
    start();
    ParDataObjRequest request{.name = "values"};
    ASSERT_EQ(transfer(axis, ncPAR_TABLE, ncDOWNLOAD, request), 0);
    // The count includes 161 and also 162, which is left out for its version, but not the disabled
    // 163. It is therefore not the number of writes to the drive, which is one here.
    EXPECT_EQ(request.result, 2u);
    EXPECT_EQ(drive.get<float>(161), 1000.5f);
    EXPECT_EQ(drive.written(162) + drive.written(163), 0);

    // Seven digits are chosen because the usual six significant digits would turn the number into
    // 1.23457e+06.
    drive.set<float>(161, 1234567);
    request = {.name = "values"};
    ASSERT_EQ(transfer(axis, ncPAR_TABLE, ncUPLOAD, request), 0);
    std::string expected = table;
    expected.replace(expected.find("1000.5"), 6, "1234567");
    // Only the leading part is compared, as the data section may be longer than the text.
    EXPECT_EQ(content(plc, "values").substr(0, expected.size()), expected);
    EXPECT_EQ(request.module_ident, plc.modules().find("values")->handle);

    nc_data_block& block = axis.data_block;
    std::strcpy(block.name, "values.xml");
    std::strcpy(block.device, "USER");
    block.target_kind = 1;
    ASSERT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncUPLOAD), 0);
    EXPECT_EQ(plc.files().read("values.xml"), expected);
    EXPECT_EQ(block.result_length, 2u);
    // The drive now refuses the parameter. Its error number comes through unchanged, and the count
    // of 2 from the upload must not remain.
    drive.refuse(161, 41, 5, 1);
    EXPECT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncDOWNLOAD), 41);
    EXPECT_EQ(block.result_length, 0u);
}

TEST_F(DataTransfer, TableWithMoreParametersThanSixteenBitsCountComesBackWhole)
{
    // Only the first 16 entries are read from the drive. The others are excluded by their version,
    // which keeps the test short although they still count.
    constexpr int uploaded = 16;
    const auto table = [](const std::string& value) {
        std::string text = "<DraxisParameters>";
        // 65536 is the first number that a 16-bit counter cannot hold; it would wrap to 0.
        for (int i = 0; i < 65536; ++i)
            text += i < uploaded ? "<Parameter ID='161' Value='" + value + "'/>"
                                 : "<Parameter ID='1' Value='' VersionFrom='65535'/>";
        return text + "</DraxisParameters>";
    };
    start();
    drive.set<float>(161, 1234567);
    plc.files().write("large.xml", table(""));
    std::strcpy(axis.data_block.name, "large.xml");
    std::strcpy(axis.data_block.device, "USER");
    axis.data_block.target_kind = 1;
    ASSERT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncUPLOAD), 0);
    EXPECT_EQ(axis.data_block.result_length, 65536u);
    // Compared inside EXPECT_TRUE so that a failure does not print two texts of about three
    // megabytes.
    EXPECT_TRUE(plc.files().read("large.xml") == table("1234567"));
}

// Covers decimal fractions and texts of fixed length, in both directions, in a table file.
TEST_F(DataTransfer, MotorDataKeepTheirFractionsAndTexts)
{
    const auto table = [](const char* current, const char* resistance, const char* order,
                          const char* serial) {
        return std::string(R"(<DraxisParameters><Parameter ID="57" Value=")") + current +
               R"(" /><Parameter ID="60" Value=")" + resistance + R"(" /><Parameter ID="40" Value=")" +
               order + R"(" /><Parameter ID="41" Value=")" + serial + R"(" /></DraxisParameters>)";
    };
    start();
    nc_data_block& block = axis.data_block;
    std::strcpy(block.name, "motor.xml");
    std::strcpy(block.device, "USER");
    block.target_kind = 1;
    plc.files().write("motor.xml", table("2.9", "0.52", "MOTOR-A1", "0123456789ABCDEF"));
    // A neighbouring file that belongs to the user. The upload must not use this name for its own
    // intermediate result, so the content is checked again afterwards.
    plc.files().write("motor.xml.new", "the user's next version");
    ASSERT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncDOWNLOAD), 0);
    EXPECT_EQ(drive.get<float>(parid::motor_rated_current), 2.9f);
    EXPECT_EQ(drive.get<float>(parid::motor_stator_resistance), 0.52f);
    // The text is filled with zeros to the 32 bytes of the parameter: 8 characters and 24 zeros.
    // The serial number fills its 16 bytes exactly and has no terminator.
    EXPECT_EQ(drive.block(parid::motor_order_text), "MOTOR-A1" + std::string(24, '\0'));
    EXPECT_EQ(drive.block(parid::motor_serial_number), "0123456789ABCDEF");

    // The values are blanked first, so whatever the upload puts there must come from the drive.
    plc.files().write("motor.xml", table("0", "0", "", ""));
    ASSERT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncUPLOAD), 0);
    EXPECT_EQ(plc.files().read("motor.xml"),
              table("2.9000001", "0.51999998", "MOTOR-A1", "0123456789ABCDEF"));
    EXPECT_EQ(plc.files().read("motor.xml.new"), "the user's next version");

    // The service channel reaches the texts too.
    axis.service.par_id = parid::motor_order_text;
    ASSERT_EQ(act(axis, ncSERVICE, ncREAD | action_flag::as_text), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return axis.service.answer != service_answer::pending; }, 1s));
    EXPECT_STREQ(axis.service.text, "MOTOR-A1");

    plc.files().write("motor.xml", R"(<DraxisParameters><Parameter ID=")" +
                                       std::to_string(parid::motor_type) +
                                       R"(" Value="2.9" /></DraxisParameters>)");
    // A fraction does not fit this parameter. The table is refused and nothing is written, so the
    // value is not silently cut to 2.
    EXPECT_EQ(transfer(axis, ncPAR_TABLE_FILE, ncDOWNLOAD), error::table_id_or_type_invalid);
    EXPECT_EQ(drive.written(parid::motor_type), 0);
}

TEST_F(DataTransfer, EmulatedDriveTakesAndGivesBlocksToo)
{
    start();
    // The bytes are no meaningful sequence. A block goes through unexamined, so a plain pattern is
    // enough to see that all 600 come back.
    const std::string sequence = numbers(600);
    plc.add({.name = "block", .nc_type = data_module_type::data_block, .sections = {{2, sequence}}});
    emulated.data_block.block_par_id = parid::sequence_data;
    emulated.data_block.index1_par_id = parid::sequence_data_index;
    emulated.data_block.index1_value = 2;
    std::strcpy(emulated.data_block.name, "block");
    ASSERT_EQ(transfer(emulated, ncDATA_BLOCK, ncDOWNLOAD), 0);
    char buffer[600];
    emulated.data_block.buffer = buffer;
    emulated.data_block.buffer_length = sizeof buffer;
    ASSERT_EQ(transfer(emulated, ncDATA_BLOCK, ncREAD), 0);
    EXPECT_EQ(std::string(buffer, sizeof buffer), sequence);
}

TEST_F(DataTransfer, AxisParametersAreSavedAndLoaded)
{
    start();
    const auto run = [&](DRX40AXIS_typ& target, uint16_t action, const char* module) {
        // For ncGLOBAL the module name is passed in the text of the service channel, while the end
        // is reported in par_module.
        std::strcpy(target.service.text, module);
        EXPECT_EQ(act(target, ncGLOBAL, action), action_status::accepted);
        EXPECT_TRUE(plc.run_until([&] { return target.par_module.done || target.par_module.error; }, 10s));
        return taken_error(target);
    };
    axis.limits.speed_pos = 4321;
    ASSERT_EQ(run(axis, ncSAVE, "saved"), 0);
    EXPECT_EQ(axis.par_module.ident, plc.modules().find("saved")->handle);
    EXPECT_EQ(content(plc, "saved")[14], '\0'); // node: it may be loaded into any drive

    // Overwritten so that the load has something to restore; otherwise 4321 could simply be the
    // value that was never changed.
    axis.limits.speed_pos = 1;
    ASSERT_EQ(run(axis, ncLOAD, "saved"), 0);
    EXPECT_EQ(axis.limits.speed_pos, 4321);
    ASSERT_EQ(run(emulated, ncLOAD, "saved"), 0);
    EXPECT_EQ(emulated.limits.speed_pos, 4321);

    EXPECT_EQ(run(axis, ncLOAD, "gone"), 32131);
    // This test has not saved map1, and a save must not replace it. The next name has 11
    // characters and gets an error of its own.
    EXPECT_EQ(run(axis, ncSAVE, "map1"), 32192);
    EXPECT_EQ(run(axis, ncSAVE, "elevenchars"), 32172);
}

TEST_F(DataTransfer, SetupResultsAreSaved)
{
    start();
    const auto save = [&](uint16_t kind, const char* name) {
        std::strcpy(axis.setup.name, name);
        // The kind is added to the subject, so one action saves the results of different setups
        // under the name in setup.name.
        EXPECT_EQ(act(axis, static_cast<uint16_t>(ncSETUP + kind), ncSAVE), action_status::accepted);
        EXPECT_TRUE(plc.run_until([&] { return axis.setup.done || axis.setup.error; }, 10s));
        return taken_error(axis);
    };
    drive.set<float>(parid::identification_rated_current, 3.5f);
    ASSERT_EQ(save(setup_kind::induction_motor, "motor"), 0);
    EXPECT_EQ(axis.setup.ident, plc.modules().find("motor")->handle);
    // The value is taken from the drive at the time of the save and written into a new parameter
    // table as text.
    EXPECT_THAT(content(plc, "motor"), HasSubstr(R"(ID="986" Value="3.5")"));
    EXPECT_EQ(save(setup_kind::phasing, "phasing"), 32145);
    EXPECT_EQ(save(setup_kind::induction_motor, ""), 32401);
    EXPECT_EQ(save(setup_kind::phasing, "map1"), 32147);

    // Other results change only their own bytes of an existing module.
    std::string expected = content(plc, "start1");
    // Puts the new float in place of the first occurrence of the old one, in the expected bytes
    // only. If the old value is not found, replace throws and the test fails.
    const auto change = [&](float from, float to) {
        const std::string old_bytes(reinterpret_cast<const char*>(&from), sizeof from);
        expected.replace(expected.find(old_bytes), sizeof to, reinterpret_cast<const char*>(&to), sizeof to);
    };
    axis.controller.speed_gain = 0.125f;
    axis.limits.jolt_time = 0.25f;
    // Changed too, although neither save covers it. The comparisons with the expected bytes show
    // that it does not get into the module.
    axis.limits.speed_pos = 1;
    // Unlike the motor data, these results go into a module that must already exist; none is
    // created.
    EXPECT_EQ(save(setup_kind::controller, "gone"), 32131);
    ASSERT_EQ(save(setup_kind::controller, "start1"), 0);
    change(2, 0.125f);
    // The jolt time in the axis is already 0.25 here, but the module must still hold 0.5 until the
    // movement results are saved.
    EXPECT_EQ(content(plc, "start1"), expected);
    ASSERT_EQ(save(setup_kind::movement, "start1"), 0);
    change(0.5f, 0.25f);
    EXPECT_EQ(content(plc, "start1"), expected);
}

// The parameters of the table must reach the drive before the command that starts the
// identification.
TEST_F(DataTransfer, SetupTakesItsParametersFromATable)
{
    plc.add(
        {.name = "setup",
         .nc_type = data_module_type::parameter_table,
         .sections = {{2, R"(<DraxisParameters><Parameter ID="977" Value="230" /></DraxisParameters>)"}}});
    start();
    std::strcpy(axis.setup.name, "setup");
    ASSERT_EQ(act(axis, ncSETUP, ncSTART), action_status::accepted);
    // Waits only until the command has been written, not for the end of the identification. At
    // that moment the voltage from the table must already be in the drive.
    ASSERT_TRUE(plc.run_until([&] { return drive.written(parid::identification_command) != 0; }, 10s));
    EXPECT_EQ(drive.get<float>(parid::identification_rated_voltage), 230);
}

} // namespace
