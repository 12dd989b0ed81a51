// Traces, transfers and savings are asked for at random while the drives refuse, fall silent and start again: afterwards
// every service works. For a longer search, raise the number of mixtures.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "manager_object.h"
#include "module_object.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "requests.h"
#include "selectors.h"
#include "trace_records.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

using namespace bench;

namespace
{

// Asks for 0.05 s at a sampling time of 0.001 s, which is about 50 samples of one parameter of
// gAxis2. The test stores this text as module "webTrace" and has it loaded by a web command before
// the random steps begin, so the web actions in record() have a configuration to work with.
constexpr const char* web_trace =
    R"(<Trace><Configuration Type="PARID" Active="true"><Sampling SamplingTime="0.001" TracingTime="0.05"></Sampling>)"
    R"(<Channels><Channel Traced="True" NcObject="gAxis2" ID="251" /></Channels></Configuration></Trace>)";
constexpr const char* table = R"(<DraxisParameters><Parameter ID="161" Value="1000" /></DraxisParameters>)";

/// What a program of the user keeps for one axis.
struct Client
{
    // Lets all 300 entries point at this object's own value, so a list read writes one variable
    // 300 times. Entries, list and upload control hold addresses of members, so a Client must stay
    // where it was built: a copy would still point into the old object.
    explicit Client(DRX40AXIS_typ& served) : axis(served)
    {
        for (unsigned i = 0; i < std::size(entry); ++i)
            entry[i] = {parid::general_status, 0, &value};
    }

    DRX40AXIS_typ& axis;
    nc_module_object* module = nullptr;
    char memory[1000] = {};
    uint32_t value = 0;
    par_entry_address entry[300];
    // The length is in bytes, not in entries.
    McObjParArray list{.length = sizeof entry,
                       .entries = entry,
                       .flagWord = par_list_flag::single_read,
                       .mode = par_list_mode::address};
    ParDataObjRequest request{};
    struct Buffer : nc_upload_buffer
    {
        uint8_t data[504];
    };
    Buffer buffer[2]{};
    // The buffer size counts the data bytes alone, without the header that Buffer inherits from
    // nc_upload_buffer.
    nc_upload_status upload{.wanted = 1, .buffer_size = sizeof Buffer::data};
    nc_upload_control control{.buffer = {&buffer[0], &buffer[1]}};
};

class RandomServices : public testing::TestWithParam<int>
{
protected:
    // Returns 0 to count - 1, so count must be above zero. Every random decision draws from the
    // one generator, and therefore one more or one less draw anywhere changes all later steps of a
    // mixture.
    int any(int count) { return static_cast<int>(random() % count); }

    // Calls the manager through the action table of the object and returns whether the action was
    // accepted. The random steps drop this status, because a refusal is a legal answer while
    // drives are disturbed; the checks at the end of the test compare it.
    static uint16_t act(const nc_user_head& structure, uint16_t subject, uint16_t action)
    {
        nc_object* const object = structure.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }

    void describe_block(Client& client)
    {
        // The whole block is assigned first, which also resets the members that are not listed.
        // The name and the device have to be copied in afterwards, or the assignment would wipe
        // them out.
        nc_data_block& block = client.axis.data_block;
        block = {.target_kind = static_cast<uint16_t>(any(2)),
                 .block_par_id = parid::sequence_data,
                 .index1_par_id = parid::sequence_data_index,
                 .index1_value = 2,
                 .buffer_length = sizeof client.memory,
                 .buffer = client.memory};
        std::strcpy(block.name, "block");
        std::strcpy(block.device, "USER");
    }

    // Starts one of five kinds of transfer with equal chance. A client has a single request
    // record, which is filled again even if an earlier transfer has not ended, so the outcome of a
    // single transfer tells nothing here and is not looked at.
    void transfer(Client& client)
    {
        DRX40AXIS_typ& axis = client.axis;
        constexpr uint16_t block_actions[] = {ncREAD, ncUPLOAD, ncDOWNLOAD};
        axis.service.data_address = &client.request;
        switch (any(5)) {
        case 0:
            describe_block(client);
            act(axis.head, ncDATA_BLOCK, block_actions[any(3)]);
            break;
        case 1:
            client.request = {.length = 700, .data = client.memory, .index = 3};
            act(axis.head, ncCAM_DATA, ncDOWNLOAD);
            break;
        case 2:
            client.request = {.name = "table"};
            act(axis.head, ncPAR_TABLE, any(2) ? ncDOWNLOAD : ncUPLOAD);
            break;
        case 3:
            // Replaces the address set above, because a parameter list is described by a
            // McObjParArray and not by the request record.
            axis.service.data_address = &client.list;
            act(axis.head, ncPAR_LIST, ncREAD);
            break;
        default: std::strcpy(axis.service.text, "saved"); act(axis.head, ncGLOBAL, any(2) ? ncSAVE : ncLOAD);
        }
    }

    // Fills the configuration for both axes and assigns the save record as a whole, which also
    // resets its done and error. The end of the test relies on this when it waits for one of the
    // two.
    void configure_trace(float seconds)
    {
        trace->config = {.tracing_time = seconds, .sampling_time = 0.001f};
        trace->config.channel[0] = {&client[0].axis.head, parid::position_controller_set_position};
        trace->config.channel[1] = {&client[1].axis.head, parid::position_controller_set_position};
        trace->save = {.name = "trace", .device = "USER", .storage_kind = static_cast<uint16_t>(any(3))};
    }

    void record()
    {
        // Each table is drawn from with its own length written as a number below, so a new entry
        // is reached after the matching any() has been raised too. ncSAVE stands twice among the
        // network actions and so comes up in two of seven draws.
        constexpr uint16_t actions[] = {ncSTART, ncSTART_AND_SAVE, ncSTOP, ncSAVE};
        constexpr uint16_t module_actions[] = {ncSTART, ncSTOP, ncUPLOAD};
        constexpr uint16_t network_actions[] = {ncSWITCH_ON,      ncSWITCH_OFF,    ncRESET, ncSAVE,
                                                ncTRACE_KEEP_OFF, ncTRACE_KEEP_ON, ncSAVE};
        constexpr uint32_t web_actions[] = {2, 4, 5, 8, 9, 10};
        switch (any(4)) {
        case 0: plc.web(web_actions[any(6)]); break;
        case 1:
            // Gives tracing times from 0 to 0.19 s in steps of 0.01 s, so a trace of no length is
            // among the cases.
            configure_trace(0.01f * static_cast<float>(any(20)));
            act(trace->head, ncTRACE, actions[any(4)]);
            break;
        case 2: {
            // The const covers the client and its pointer, not the module object behind it, which
            // is written here. The test has to set the pointer before the first step.
            const Client& one = client[any(2)];
            one.module->trace.tracing_time = 0.1f;
            one.module->trace.sampling_time = 0.001f;
            one.module->trace.test_par_id[3] = parid::position_controller_set_position;
            act(one.module->head, ncTRACE, module_actions[any(3)]);
            break;
        }
        default:
            std::strcpy(global->save.name, "netTrace");
            std::strcpy(global->save.device, "USER");
            global->save.storage_kind = static_cast<uint16_t>(any(3));
            act(global->head, ncNET_TRACE, network_actions[any(7)]);
        }
    }

    void ask(Client& client)
    {
        switch (any(3)) {
        case 0:
            client.axis.service.par_id = parid::general_status;
            client.axis.service.data_address = &client.value;
            act(client.axis.head, ncSERVICE, ncREAD);
            break;
        case 1: act(client.axis.head, ncGLOBAL, ncINIT); break;
        default: act(global->head, ncNETWORK, ncREAD_HW_INFO);
        }
    }

    // Brings in one fault or takes one back. Silence and power are toggled, so a later draw can
    // undo an earlier one, while a refusal stays set until come_to_rest() withdraws it or another
    // call replaces it. Three of the seven draws end in a refusal.
    void disturb()
    {
        switch (any(7)) {
        case 0: act(client[any(2)].axis.head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); break;
        case 1: drive.faults.silent = !drive.faults.silent; break;
        case 2: drive.state() == 0 ? drive.power_on() : drive.power_off(); break;
        case 3: drive.set<uint8_t>(parid::trace_status, static_cast<uint8_t>(1 + any(2))); break;
        case 4: act(global->head, ncNETWORK, ncINIT_WITHOUT_DOWNLOAD); break;
        default: drive.refuse(refused[any(5)], static_cast<uint16_t>(any(2) ? 77 : 40077), 0, 1);
        }
    }

    // Does one random thing and lets time pass. Of ten draws one disturbs, two ask, three record
    // and four transfer.
    void step()
    {
        switch (any(10)) {
        case 0: disturb(); break;
        case 4:
        case 5: ask(client[any(2)]); break;
        case 1:
        case 2:
        case 3: record(); break;
        default: transfer(client[any(2)]);
        }
        for (Client& one : client)
            for (auto& buffer : one.buffer)
                buffer.state = 0; // the application has taken the data
        // Nine times out of ten the pause is 1 to 30 ms, which is short enough for requests to
        // overlap. Otherwise it is 1 to 2000 ms, which gives longer work a chance to finish.
        plc.run(Usec(1000 * (1 + any(any(10) == 0 ? 2000 : 30))));
    }

    void acknowledge(const nc_user_head& structure)
    {
        // This is a reference to the live counters, so the loop sees each acknowledgement take
        // effect. The limit of 100 rounds ends the loop even if a message keeps coming back.
        const nc_err_summary& message = *structure.nc_object->message_part;
        for (int i = 0; i < 100 && message.errors + message.warnings + message.fb_errors != 0; ++i) {
            act(structure, ncMESSAGE, ncACKNOWLEDGE);
            plc.cycles(2);
        }
    }

    // Takes back everything that disturb() may have left behind, then stops the traces, and waits
    // before it acknowledges messages, because errors can still arrive while the axes start again.
    // An ASSERT leaves just this method, so the caller wraps the call in ASSERT_NO_FATAL_FAILURE.
    void come_to_rest()
    {
        drive.faults.silent = false;
        for (const uint16_t par_id : refused)
            drive.refuse(par_id, 0, 0, 0);
        // disturb() may have left a 2 here.
        drive.set<uint8_t>(parid::trace_status, 1);
        if (drive.state() == 0)
            drive.power_on();
        plc.web(9);
        act(trace->head, ncTRACE, ncSTOP);
        plc.run(5s);
        // Here exactly 1 is demanded, whereas the start of the test goes on with any value other
        // than 0.
        for (const Client& one : client)
            ASSERT_TRUE(plc.run_until([&] { return one.axis.network.initialised == 1; }, 60s));
        ASSERT_TRUE(plc.run_until([&] { return trace->status <= 1; }, 20s)) << int(trace->status);
        plc.run(1s);
        for (const Client& one : client)
            acknowledge(one.axis.head);
        acknowledge(trace->head);
        acknowledge(global->head);
    }

    // disturb() draws from this list with any(5), and come_to_rest() clears every entry of it. A
    // parameter refused without standing here would stay refused during the final checks.
    static constexpr uint16_t refused[] = {parid::read_block_segment, parid::trace_command,
                                           parid::trace_status, parid::abort_block_read,
                                           parid::sequence_data};

    std::mt19937 random{static_cast<uint32_t>(GetParam())};
    // The members below are initialised in this order and build on one another: the bus needs the
    // controller, the drive needs the bus and the clients need both.
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    // The faults of the simulated drive act on gAxis1 at node 3, as gAxis2 is emulated. Both
    // elements are built in place, which keeps the addresses that a Client holds of its own
    // members valid.
    Client client[2] = {Client(powerlink_axis(plc, "gAxis1", bus, 3)), Client(emulated_axis(plc, "gAxis2"))};
    MultiAxTrace* trace = nullptr;
    ncNET_GLOBAL* global = nullptr;
};

TEST_P(RandomServices, WorkAfterwards)
{
    plc.add({.name = "table", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
    plc.add({.name = "webTrace",
             .nc_type = data_module_type::multi_axis_trace_config,
             .sections = {{2, web_trace}}});
    plc.load({"DRX40MAN", "DRX40PXC"});
    plc.start();
    for (Client& one : client) {
        ASSERT_TRUE(plc.run_until([&] { return one.axis.network.initialised != 0; }, 60s));
        const nc_user_head& head = one.axis.head;
        // The module object is found by interface and station: interface index 1 and node 3, for
        // example, give 1 << 8 | 3 = 0x103.
        one.module = plc.nc<nc_module_object>(0x8000 + head.interface_type,
                                              head.interface_index << 8 | head.node, ncMODULE, 1);
        ASSERT_NE(one.module, nullptr);
        one.module->trace.upload_status = &one.upload;
        one.module->command.upload_control = &one.control;
    }
    trace = plc.nc<MultiAxTrace>(0x8000, 1, nc_object_type::multi_axis_trace, 1);
    global = plc.nc<ncNET_GLOBAL>(0x8000, 1, nc_object_type::manager, 1);
    drive.block(parid::trace_data) = std::string(600, 'a');
    ASSERT_EQ(plc.web(7, 0, R"(<HVC_Motion_LoadParTraceConfig KqModName="webTrace" />)"), "");
    for (int i = 0; i < 300; ++i)
        step();
    ASSERT_NO_FATAL_FAILURE(come_to_rest());

    // The proof begins: new requests on both axes must succeed, not merely end. Assigning the
    // request resets done and error, which the wait below looks at.
    for (Client& one : client) {
        one.request = {.name = "table"};
        one.axis.service.data_address = &one.request;
        ASSERT_EQ(act(one.axis.head, ncPAR_TABLE, ncDOWNLOAD), action_status::accepted);
        // Waiting for error as well ends a failed transfer at once and lets the next line print
        // its number instead of running into the time limit.
        ASSERT_TRUE(plc.run_until([&] { return one.request.done || one.request.error; }, 10s));
        EXPECT_EQ(one.request.done, 1) << one.axis.message.shown.number;
    }
    configure_trace(0.01f);
    // Must follow configure_trace(), which draws the storage kind at random.
    trace->save.storage_kind = storage_kind::file;
    ASSERT_EQ(act(trace->head, ncTRACE, ncSTART_AND_SAVE), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return trace->save.done || trace->save.error; }, 10s))
        << trace->message.shown.number;
    EXPECT_EQ(trace->save.done, 1) << trace->message.shown.number;
    std::strcpy(global->save.name, "netTrace");
    std::strcpy(global->save.device, "USER");
    global->save.storage_kind = storage_kind::file;
    ASSERT_EQ(act(global->head, ncNET_TRACE, ncSAVE), action_status::accepted);
    ASSERT_TRUE(plc.run_until([&] { return global->save.done || global->save.error; }, 10s));
    EXPECT_EQ(global->save.done, 1) << global->save_error.number;
}

// The range excludes its end, so the seeds are 0 to 5.
INSTANTIATE_TEST_SUITE_P(Mixtures, RandomServices, testing::Range(0, 6));

} // namespace
