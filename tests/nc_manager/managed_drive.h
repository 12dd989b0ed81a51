/// One drive node of the manager with a scripted drive behind its frames: the tests of the commands see every request and
/// decide what the drive answers. Nothing of the start-up runs; the node is in operation from the beginning.
#pragma once

#include "bench/controller.h"
#include "core/commands/command_step.h"
#include "drive_status.h"
#include "entrances/actions/action_dispatcher.h"
#include "entrances/cyclic/channel_processing.h"
#include "entrances/startup/block_layout.h"
#include "entrances/startup/object_binding.h"
#include "kernel.h"
#include "manager_tables.h"
#include "module_object.h"
#include "network/interfaces/frame_layout.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <vector>

namespace nc_manager
{

/// One request as the drive has received it.
struct Request
{
    uint16_t par_id;
    bool write;
    std::vector<uint8_t> data;

    template <typename T>
    T value() const
    {
        T result{};
        std::memcpy(&result, data.data(), sizeof result);
        return result;
    }
};

class ManagedDrive
{
public:
    static constexpr uint16_t emulated_kind = 0x8081;
    static constexpr uint16_t powerlink_kind = 0x8001;

    explicit ManagedDrive(uint16_t network_kind = emulated_kind) : memory_(new uint8_t[memory_size]())
    {
        manager.module_count = 1;
        manager.first_module = &node;
        manager.first_object = objects_;
        manager.trace_object = &objects_[objects_per_node];
        manager.manager_object = &objects_[objects_per_node + 1];
        manager.net_global = &global_;
        manager.global_node = &node;
        manager.nc_task_class = 1;
        manager.nc_cycle_us = 1000;
        manager.state = startup_state::running;
        manager.parameter_descriptors.address = const_cast<uint8_t*>(par_desc);
        manager.error_descriptors.address = const_cast<uint8_t*>(errinf_desc);
        RtkCreateCriticalSection("Drx40GlVarCritS", &manager.global_data);
        RtkCreateCriticalSection("Drx40CmdSema", &manager.command_locks);
        RtkCreateFifo("Drx40MsgFifo", 160, 0, &manager.message_fifo);

        node.mc_nc_list = &manager;
        node.network_kind = network_kind;
        node.node = 3;
        node.first_object = objects_;
        node.object_count = objects_per_node;
        node.virtual_kind = network_kind == emulated_kind ? virtual_drive::emulated : virtual_drive::none;
        node.drive_channels = 1;
        node.cycle_us = 1000;
        node.cycles_per_100ms = 101;
        node.cyclic_timeout_cycles = 20;
        node.acyclic_timeout_us = 10000;
        node.cyclic_response_delay = 2;
        node.net_phase = 90;
        node.in_operation = 1;
        node.network_initialised = 1;
        node.node_ready = 1;
        node.in_use = 1;
        node.acyclic_trace = 1;
        node.channel_state[0].exists = 1;

        block_cursor cursor(memory_.get(), memory_size);
        bind_objects(manager, node, cursor);
        for (nc_object& object : objects(node))
            object.enabled = 1;
        for (unsigned i = 0; i < 2; ++i) {
            nc_object& object = objects_[objects_per_node + i];
            init_object(object, node, i == 0 ? nc_object_type::multi_axis_trace : nc_object_type::manager, 0);
            object.enabled = 1;
        }
        bind_user_structure(*manager.manager_object, global_.head, sizeof global_, global_.message);
        axis().hw_info.drive_type = drive_type::emulated;
        for (nc_object* object : {&axis_object, &virtual_axis_object}) {
            object->axis_record->sent_speed_override = 10000;
            object->axis_record->sent_accel_override = 10000;
        }
        the_manager = &manager;
    }

    ~ManagedDrive() { the_manager = nullptr; }

    /// The drive answers what it was asked in the last cycle, then the manager does its work.
    void cycle(int count = 1)
    {
        for (int i = 0; i < count; ++i) {
            ++manager.cycle_counter;
            if (!silent)
                answer();
            TK_begin(manager, node);
        }
    }

    /// Until no command is left. Returns false when there still is one after so many cycles.
    bool finish(int most_cycles = 500)
    {
        for (int i = 0; i < most_cycles; ++i) {
            cycle();
            if (node.channel_state[0].normal.pending == 0 && node.channel_state[0].hprio.pending == 0)
                return true;
        }
        return false;
    }

    /// From a user task: the first step is taken in the next cycle.
    uint16_t act(uint16_t subject, uint16_t action, nc_object* object = nullptr)
    {
        return ncaction_hw_execute(object ? object : &axis_object, subject, action, caller::outside_nc_class);
    }

    DRX40AXIS_typ& axis() { return axis_structure(axis_object); }
    DRX40AXIS_typ& virtual_axis() { return axis_structure(virtual_axis_object); }

    std::vector<uint16_t> par_ids() const
    {
        std::vector<uint16_t> result;
        for (const Request& request : requests)
            result.push_back(request.par_id);
        return result;
    }

    template <typename T>
    void set_value(uint16_t par_id, const T& value)
    {
        values[par_id].resize(sizeof value);
        std::memcpy(values[par_id].data(), &value, sizeof value);
    }

    bench::Controller plc;
    global_block manager{};

private:
    static constexpr uint32_t memory_size = 20000;
    ncNET_GLOBAL global_{};
    nc_object objects_[objects_per_node + 2]{};
    std::unique_ptr<uint8_t[]> memory_;

public:
    drive_node node{};
    nc_object& axis_object = objects_[0];
    nc_object& virtual_axis_object = objects_[3];
    nc_object& module_object = objects_[6];

    // The drive.
    std::vector<Request> requests;
    std::map<uint16_t, std::vector<uint8_t>> values; ///< answers to reads; others are 0
    std::map<uint16_t, nc_err_rec> refusals;
    std::function<void(const Request&)> on_request = [](const Request&) {};
    uint32_t status_word = drive_status::DRIVE_READY | drive_status::SYNCHRONISED;
    bool silent = false;

private:
    void answer()
    {
        parameter_slot& slot = node.slot[0];
        const cyc_par_chan& request = slot.output.request;
        cyc_par_chan& response = slot.input.response;
        if (request.sequence != response.sequence) {
            const bool write = request.command & cyclic_command::write;
            requests.push_back({request.par_id, write, {request.data, request.data + sizeof request.data}});
            on_request(requests.back());
            response = request;
            if (const auto refusal = refusals.find(request.par_id); refusal != refusals.end()) {
                response.par_id = par_id_of_error_answer;
                std::memcpy(response.data, &refusal->second.number, 2);
                std::memcpy(response.data + 2, &refusal->second.info, 4);
            } else if (!write) {
                std::memset(response.data, 0, sizeof response.data);
                const std::vector<uint8_t>& value = values[request.par_id];
                std::copy_n(value.begin(), std::min(value.size(), sizeof response.data), response.data);
            }
        }
        slot.input.status_word = status_word;
        ++node.frame_counter;
    }
};

} // namespace nc_manager
