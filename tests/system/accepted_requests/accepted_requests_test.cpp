// A request that the manager has accepted ends with done or with an error, once, whatever befalls its drive meanwhile. The
// disturbance comes a cycle later each time.

#include "actions.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "manager_object.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "support/test_tool.h"

#include <cstring>
#include <functional>

using namespace bench;

namespace
{

// What a request shows at one moment. Neither flag set means that it is still under way; both set
// at the end would fail the test.
struct Outcome
{
    bool done, error;
    bool operator==(const Outcome&) const = default;
};

// `begin` strikes while a request is under way, and `end` undoes it 30 ms later, where there is
// something to undo.
struct Disturbance
{
    const char* name;
    std::function<void()> begin, end;
};

// Size of the table below and number of test parameters, so a new row needs a new count here.
constexpr int disturbances = 6;

class AcceptedRequest : public testing::TestWithParam<int>
{
protected:
    // Calls the action of the object directly and returns its status at once. It neither repeats a
    // busy call nor waits for the end of the request.
    static uint16_t act(const nc_user_head& structure, uint16_t subject, uint16_t action)
    {
        nc_object* const object = structure.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }

    void ask_for_value()
    {
        axis.service.par_id = parid::max_speed_positive;
        axis.service.data_address = &value;
    }
    void ask_by_list()
    {
        // Assigning the whole list also clears `done` and `error` of the request before, without
        // which `by_list` would report an old end. The record, the block and the coupling are
        // renewed in the same way.
        list = {.length = sizeof entries, .entries = entries, .mode = par_list_mode::address};
        axis.service.data_address = &list;
    }
    void ask_by_record(const ParDataObjRequest& request)
    {
        record = request;
        axis.service.data_address = &record;
    }
    void describe_block()
    {
        // Index 2 is the block that the test fills with 600 bytes in the drive; the buffer of 1000
        // bytes has room for them.
        axis.data_block = {.block_par_id = parid::sequence_data,
                           .index1_par_id = parid::sequence_data_index,
                           .index1_value = 2,
                           .buffer_length = sizeof memory,
                           .buffer = memory};
        std::strcpy(axis.data_block.name, "block");
    }
    void name_module() { std::strcpy(axis.service.text, "saved"); }

    /// For every record that says so in this way.
    template <class Record>
    static Outcome outcome_of(const Record& ended)
    {
        return {ended.done != 0, ended.error != 0};
    }

    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& axis = powerlink_axis(plc, "gAxis1", bus, 3);
    test_support::TestTool tool{plc, axis};

    float value = 1000;
    char memory[1000] = {};
    par_entry_address entries[5] = {{parid::max_speed_positive, 0, &value},
                                    {parid::max_speed_negative, 0, &value},
                                    {parid::max_speed_positive, 0, &value},
                                    {parid::max_speed_negative, 0, &value},
                                    {parid::max_speed_positive, 0, &value}};
    par_entry_value speed[1] = {{.par_id = parid::move_speed_positive}};
    McObjParArray list{};
    ParDataObjRequest record{};
    const ParDataObjRequest sequence{
        .length = sizeof speed, .data = speed, .index = 3, .format = par_list_mode::value};
    NetCouplingRequest coupling{};

    using Text = std::function<void()>;
    using End = std::function<Outcome()>;
    // The answer is read once, so both flags come from the same value. Pending gives neither flag,
    // an error gives `error`, and whatever else stands there counts as done.
    const End by_answer = [&] {
        const uint16_t answer = axis.service.answer;
        const bool failed = answer == service_answer::error;
        return Outcome{answer != service_answer::pending && !failed, failed};
    };
    const End by_list = [&] { return outcome_of(list); };
    const End by_record = [&] { return outcome_of(record); };
    // Requests that start a sequence are watched by `init_done`. For "send and start sequence" a
    // look at `done` would not show whether the start has ended too.
    const End by_start = [&] { return Outcome{record.init_done != 0, record.error != 0}; };
    const End by_block = [&] { return outcome_of(axis.data_block); };
    const End by_module = [&] { return outcome_of(axis.par_module); };
    const struct
    {
        const char* name;
        uint16_t subject, action;
        Text describe;
        End outcome;
    } requests[16] = {
        {"read", ncSERVICE, ncREAD, [&] { ask_for_value(); }, by_answer},
        {"write", ncSERVICE, ncWRITE, [&] { ask_for_value(); }, by_answer},
        {"read list", ncPAR_LIST, ncREAD, [&] { ask_by_list(); }, by_list},
        {"write list", ncPAR_LIST, ncINIT, [&] { ask_by_list(); }, by_list},
        {"send table", ncPAR_TABLE, ncDOWNLOAD, [&] { ask_by_record({.name = "table"}); }, by_record},
        {"fetch table", ncPAR_TABLE, ncUPLOAD, [&] { ask_by_record({.name = "table"}); }, by_record},
        {"send cam", ncCAM_DATA, ncDOWNLOAD,
         [&] { ask_by_record({.length = sizeof memory, .data = memory, .index = 3}); }, by_record},
        {"send sequence", ncPAR_SEQUENCE, ncDOWNLOAD, [&] { ask_by_record(sequence); }, by_record},
        {"send and start sequence", ncPAR_SEQUENCE, ncDOWNLOAD_AND_INIT, [&] { ask_by_record(sequence); },
         by_start},
        {"start sequence", ncPAR_SEQUENCE, ncINIT, [&] { ask_by_record({.index = 3}); }, by_start},
        {"read block", ncDATA_BLOCK, ncREAD, [&] { describe_block(); }, by_block},
        {"fetch block", ncDATA_BLOCK, ncUPLOAD, [&] { describe_block(); }, by_block},
        {"save", ncGLOBAL, ncSAVE, [&] { name_module(); }, by_module},
        {"load", ncGLOBAL, ncLOAD, [&] { name_module(); }, by_module},
        {"couple", ncNET_COUPLING, ncSEND,
         [&] {
             coupling = {.master_axis = &axis,
                         .par_id = parid::position_controller_actual_position,
                         .send_channel = 1,
                         .receive_channel = 1,
                         .interpolation_mode = 255};
             axis.service.data_address = &coupling;
         },
         [&] { return outcome_of(coupling); }},
        {"error reaction", ncMESSAGE, ncERROR_REACTION, [&] { axis.error_reaction = {.command = 1}; },
         [&] { return outcome_of(axis.error_reaction); }},
    };

    const Text nothing = [] {};
    // The rows are chosen by the test parameter. Their functions work on the members of this
    // fixture, so each test has its own controller and drive to disturb.
    const Disturbance disturbance[disturbances] = {
        {"start of the drive", [&] { act(axis.head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); }, nothing},
        {"start of the network",
         [&] {
             act(plc.nc<ncNET_GLOBAL>(0x8000, 1, nc_object_type::manager, 1)->head, ncNETWORK,
                 ncINIT_WITHOUT_DOWNLOAD);
         },
         nothing},
        {"lost power", [&] { drive.power_off(); }, [&] { drive.power_on(); }},
        {"silence", [&] { drive.faults.silent = true; }, [&] { drive.faults.silent = false; }},
        {"full FIFO", [&] { plc.fail("RtkWriteFifo", 7023, 1, 2); }, nothing},
        {"test tool", [&] { tool.ask(); },
         [&] {
             // The tool can give back only what it has, so its request from `begin` has to be
             // served first.
             ASSERT_TRUE(plc.run_until([&] { return tool.has_axis(); }, 10s));
             tool.give_back();
         }},
    };
};

// Sends 16 requests, each disturbed after 0, 1, 2 and 3 cycles, which makes 64 rounds for one
// disturbance.
TEST_P(AcceptedRequest, EndsOnce)
{
    constexpr const char* table =
        R"(<DraxisParameters><Parameter ID="161" Value="1000" /></DraxisParameters>)";
    plc.add({.name = "table", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
    plc.load({"DRX40MAN"});
    const End* watched = nullptr;
    Outcome last{};
    int changes = 0;
    // Counts the changes of the watched outcome. A request that ends properly changes it once,
    // from {0, 0} to {1, 0} or {0, 1}; a second report, or flags that fall again, would make it 2.
    const auto watch = [&] {
        if (watched != nullptr && last != (*watched)())
            ++changes;
        if (watched != nullptr)
            last = (*watched)();
    };
    // The outcome is looked at within the controller's own task, so that a short change between
    // two steps of the test is counted as well.
    plc.program(3, watch);
    plc.start();
    const auto is_ready = [&] { return axis.network.initialised != 0; };
    ASSERT_TRUE(plc.run_until(is_ready, 60s));
    drive.block(parid::sequence_data, 2) = std::string(600, 'a');

    const Disturbance& disturbed = disturbance[GetParam()];
    for (const auto& request : requests) {
        for (int cycles = 0; cycles < 4; ++cycles) {
            SCOPED_TRACE(std::string(request.name) + ", " + disturbed.name + " after " +
                         std::to_string(cycles));
            request.describe();
            ASSERT_EQ(act(axis.head, request.subject, request.action), action_status::accepted);
            last = {};
            changes = 0;
            watched = &request.outcome;
            // Looks at once, in case the request has ended within the call that accepted it.
            watch();
            plc.cycles(cycles);
            disturbed.begin();
            plc.run(30ms);
            disturbed.end();
            EXPECT_TRUE(plc.run_until([&] { return changes != 0; }, 10s));
            // The disturbance may have thrown the drive out of the network. It has to be ready
            // again before the next request can be accepted.
            ASSERT_TRUE(plc.run_until(is_ready, 60s));
            // Time for a second report, which the count below would show.
            plc.run(50ms);
            EXPECT_EQ(changes, 1);
            EXPECT_NE(last.done, last.error);
            // Has to come before the next `describe`, whose clearing of the flags would count as a
            // change.
            watched = nullptr;
            // Disturbances leave messages at the axis. They are acknowledged until both counters
            // are 0, so the next round starts without them.
            while (axis.message.errors + axis.message.warnings != 0) {
                act(axis.head, ncMESSAGE, ncACKNOWLEDGE);
                plc.cycles(2);
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Disturbed, AcceptedRequest, testing::Range(0, disturbances));

} // namespace
