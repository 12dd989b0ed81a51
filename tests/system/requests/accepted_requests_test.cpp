// Requests of all kinds while the drives vanish, stay silent and start again, the network is started and the idle task has no
// room for a job: every request that the manager has accepted ends with done or error. For a longer search, raise the number
// of mixtures.

#include "actions.h"
#include "axis_structure.h"
#include "bench/controller.h"
#include "bench/emulated_axis.h"
#include "data_module.h"
#include "manager_object.h"
#include "nc_object.h"
#include "parameter_ids.h"
#include "requests.h"
#include "trace_records.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <functional>
#include <random>

using namespace bench;

namespace
{

constexpr const char* table = R"(<DraxisParameters><Parameter ID="161" Value="1000" /></DraxisParameters>)";

/// A request that the manager has accepted. Its records stay until the end.
struct OpenRequest
{
    // is_open() compares this pointer and not the text, so the names it looks for must come from
    // the same literals that were stored.
    const char* name;
    int number;
    const DRX40AXIS_typ* axis;
    uint32_t value = 0;
    // The manager is given the address of this vector's data, so the vector must not grow or be
    // assigned again once the request has been made.
    std::vector<par_entry_address> entries = {};
    McObjParArray list{};
    ParDataObjRequest data{};
    NetCouplingRequest coupling{};
    // Looks at the record itself or at the axis structure, depending on where the manager puts the
    // result of this kind of request.
    std::function<bool(const OpenRequest&)> shows_end = {};
    bool ended = false; ///< noted, because the next request clears what the axis structure shows
};

class RandomRequests : public testing::TestWithParam<int>
{
protected:
    // Returns 0 to count - 1. The seed fixes the sequence of draws, so a failing mixture can be
    // repeated, as long as no draw is added or removed.
    int any(int count) { return static_cast<int>(random() % count); }

    static uint16_t act(const nc_user_head& structure, uint16_t subject, uint16_t action)
    {
        nc_object* const object = structure.nc_object;
        return object->action_table->ncaction_hw(object, subject, action);
    }

    // Tells whether a request of this kind still runs on the axis. It relies on note_ends() having
    // run in the same step; otherwise a request that has just ended would still count as open.
    bool is_open(const char* name, const DRX40AXIS_typ& axis)
    {
        return std::ranges::any_of(requests, [&](const OpenRequest& request) {
            return request.name == name && request.axis == &axis && !request.ended;
        });
    }

    void note_ends()
    {
        // Once noted, an end stays noted and shows_end is not asked again. The fields of the axis
        // structure may by then belong to a later request.
        for (OpenRequest& request : requests)
            request.ended = request.ended || request.shows_end(request);
    }

    // Completes the newest record, or drops it if the manager has not accepted the request. The
    // action is an argument of this call and has therefore been carried out already. The record
    // must be the last one in the queue, because pop_back() removes that one.
    void keep(OpenRequest& request, const char* name, std::function<bool(const OpenRequest&)> shows_end,
              uint16_t status)
    {
        request.name = name;
        request.shows_end = std::move(shows_end);
        if (status != action_status::accepted)
            requests.pop_back();
    }

    /// These have a record of their own.
    void ask_with_record(DRX40AXIS_typ& axis)
    {
        // The record goes into the queue before the action is called, because the manager is
        // handed its address and a later move would leave that address stale.
        OpenRequest& request = requests.emplace_back("", step_number, &axis);
        // A list that was accepted and is refused afterwards has ended too.
        const auto list_ended = [](const OpenRequest& r) {
            return r.list.processed || r.list.error || r.list.refused;
        };
        const auto data_ended = [](const OpenRequest& r) { return r.data.done || r.data.error; };
        switch (any(6)) {
        case 0:
        case 1: {
            const bool write = any(2);
            // Makes 1 to 300 entries that share the value of this record. A written list thus
            // sends the 0 with which the record starts.
            request.entries.assign(
                1 + any(300), {write ? parid::max_speed_positive : parid::general_status, 0, &request.value});
            request.list = {.length =
                                static_cast<uint32_t>(request.entries.size() * sizeof(par_entry_address)),
                            .entries = request.entries.data(),
                            .mode = par_list_mode::address};
            axis.service.data_address = &request.list;
            keep(request, write ? "written list" : "read list", list_ended,
                 act(axis.head, ncPAR_LIST, write ? ncINIT : ncREAD));
            break;
        }
        case 2:
            request.data = {.name = "table"};
            axis.service.data_address = &request.data;
            keep(request, "table", data_ended, act(axis.head, ncPAR_TABLE, any(2) ? ncDOWNLOAD : ncUPLOAD));
            break;
        case 3:
            // Takes 700 of the 1000 bytes of memory. All cam requests share them, which does no
            // harm as the test leaves their content alone.
            request.data = {.length = 700, .data = memory, .index = 3};
            axis.service.data_address = &request.data;
            keep(request, "cam profile", data_ended, act(axis.head, ncCAM_DATA, ncDOWNLOAD));
            break;
        case 4: {
            request.entries.assign(20, {parid::move_speed_positive, 0, &request.value});
            request.data = {.length = 20 * sizeof(par_entry_address),
                            .data = request.entries.data(),
                            .index = 2,
                            .format = par_list_mode::address};
            axis.service.data_address = &request.data;
            // Only the emulated drive runs sequences.
            const bool start = &axis == &emulated && any(2);
            // For a started sequence the end is init_done, so a sequence that was transferred but
            // not started still counts as open.
            const auto started = [](const OpenRequest& r) { return r.data.init_done || r.data.error; };
            keep(request, start ? "started sequence" : "sequence",
                 start ? std::function<bool(const OpenRequest&)>(started) : data_ended,
                 act(axis.head, ncPAR_SEQUENCE, start ? ncDOWNLOAD_AND_INIT : ncDOWNLOAD));
            break;
        }
        default:
            request.coupling = {.par_id = parid::general_status, .send_channel = 1};
            axis.service.data_address = &request.coupling;
            keep(
                request, "coupling", [](const OpenRequest& r) { return r.coupling.done || r.coupling.error; },
                act(axis.head, ncNET_COUPLING, ncSEND));
        }
    }

    /// The results of these stand in the axis structure.
    void ask_with_axis(DRX40AXIS_typ& axis)
    {
        struct Kind
        {
            const char* name;
            uint16_t subject, action;
            std::function<bool(const OpenRequest&)> ended;
        };
        // The table is built anew on each call, so the draw between saving and loading is made
        // even when another kind is chosen afterwards.
        const Kind kinds[] = {
            {"parameter", ncSERVICE, ncREAD,
             [](const OpenRequest& r) { return r.axis->service.answer != service_answer::pending; }},
            {"data block", ncDATA_BLOCK, ncUPLOAD,
             [](const OpenRequest& r) { return r.axis->data_block.done || r.axis->data_block.error; }},
            {"start parameters", ncGLOBAL, any(2) ? ncSAVE : ncLOAD,
             [](const OpenRequest& r) { return r.axis->par_module.done || r.axis->par_module.error; }},
            {"error reaction", ncMESSAGE, ncERROR_REACTION,
             [](const OpenRequest& r) {
                 return r.axis->error_reaction.done || r.axis->error_reaction.error;
             }},
        };
        const Kind& kind = kinds[any(std::size(kinds))];
        // The axis structure has one place for the result of each kind. A second request would
        // clear it, and the end of the first could no longer be seen.
        if (is_open(kind.name, axis))
            return;
        OpenRequest& request = requests.emplace_back(kind.name, step_number, &axis);
        axis.service.par_id = parid::general_status;
        axis.service.data_address = &request.value;
        std::strcpy(axis.service.text, "saved");
        // Assigning the whole block resets its done and error. It happens for this kind alone, so
        // that a data block still being uploaded does not lose its result when, say, a parameter
        // is read.
        if (kind.subject == ncDATA_BLOCK) {
            axis.data_block = {.block_par_id = parid::sequence_data,
                               .index1_par_id = parid::sequence_data_index,
                               .index1_value = 2};
            std::strcpy(axis.data_block.name, "block");
        }
        keep(request, kind.name, kind.ended, act(axis.head, kind.subject, kind.action));
    }

    // Disturbs one axis, the network, the drive or the idle task's queue. The axis is drawn even
    // for cases that do not use it. Two of the nine draws make the queue fail, and two start the
    // whole network.
    void disturb()
    {
        const DRX40AXIS_typ& axis = any(2) ? on_bus : emulated;
        switch (any(9)) {
        case 0: act(axis.head, ncNETWORK, any(2) ? ncINIT : ncINIT_WITHOUT_DOWNLOAD); break;
        case 1: act(axis.head, ncNETWORK, ncSINGLE_INIT); break;
        case 2:
        case 3: act(global->head, ncNETWORK, any(2) ? ncINIT : ncINIT_WITHOUT_DOWNLOAD); break;
        case 4: drive.faults.silent = !drive.faults.silent; break;
        case 5: drive.state() == 0 ? drive.power_on() : drive.power_off(); break;
        // Draws 0 to 99, where 0 takes an earlier loss back.
        case 6: drive.faults.lost_frames = any(100); break;
        default: plc.fail("RtkWriteFifo", 3333, 1 + any(3), 1 + any(2));
        }
    }

    void come_to_rest()
    {
        // Ends silence and lost frames in one go; the power is not part of the faults and is
        // handled separately.
        drive.faults = {};
        if (drive.state() == 0)
            drive.power_on();
        for (const DRX40AXIS_typ* axis : {&on_bus, &emulated})
            ASSERT_TRUE(plc.run_until([&] { return axis->network.initialised == 1; }, 200s));
        // Both axes are ready by now. The extra time is for accepted requests that have yet to
        // report done or error.
        plc.run(20s);
    }

    std::mt19937 random{static_cast<uint32_t>(GetParam())};
    Controller plc;
    PlkBus& bus = plc.bus("IF1", 1ms);
    SimulatedDrive& drive = bus.drive(3);
    DRX40AXIS_typ& on_bus = powerlink_axis(plc, "gAxis1", bus, 3);
    DRX40AXIS_typ& emulated = emulated_axis(plc, "gAxis2");
    ncNET_GLOBAL* global = nullptr;
    char memory[1000] = {};
    // A deque leaves its other elements in place when one is added or removed at the end. With a
    // vector, growth would move the records while the manager still holds their addresses.
    std::deque<OpenRequest> requests;
    int step_number = 0;
};

TEST_P(RandomRequests, EndWithDoneOrError)
{
    plc.add({.name = "table", .nc_type = data_module_type::parameter_table, .sections = {{2, table}}});
    plc.load({"DRX40MAN", "DRX40PXC"});
    plc.start();
    for (const DRX40AXIS_typ* axis : {&on_bus, &emulated})
        ASSERT_TRUE(plc.run_until([&] { return axis->network.initialised != 0; }, 60s));
    global = plc.nc<ncNET_GLOBAL>(0x8000, 1, nc_object_type::manager, 1);

    // The counter is a member so that each record can note its step, which a failure message then
    // names.
    for (; step_number < 300; ++step_number) {
        // Has to come before the next request, which may clear the result of an ended one in the
        // axis structure.
        note_ends();
        DRX40AXIS_typ& axis = any(2) ? on_bus : emulated;
        // Of eight draws one disturbs, three use the axis structure and four use a record of their
        // own.
        switch (any(8)) {
        case 0: disturb(); break;
        case 1:
        case 2:
        case 3: ask_with_axis(axis); break;
        default: ask_with_record(axis);
        }
        // The pause is usually 0 to 9 ms and up to 1999 ms in one of ten steps. A draw of 0 asks
        // for no time at all between two requests.
        plc.run(Usec(1000 * any(any(10) == 0 ? 2000 : 10)));
    }
    ASSERT_NO_FATAL_FAILURE(come_to_rest());
    note_ends();
    // Without this the loop below would also pass if the manager had accepted next to nothing.
    EXPECT_GT(requests.size(), 10u);
    // Done and error count alike here; what must not happen is an accepted request that reports
    // neither.
    for (const OpenRequest& request : requests)
        EXPECT_TRUE(request.ended) << request.name << " of " << request.axis->head.name << " in step "
                                   << request.number;
}

// Gives the seeds 0 to 3.
INSTANTIATE_TEST_SUITE_P(Mixtures, RandomRequests, testing::Range(0, 4));

} // namespace
