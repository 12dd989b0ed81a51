/// One NC action on its way through the dispatcher, and the parts of the dispatcher that serve single subjects.
#pragma once

#include "actions.h"
#include "core/commands/command_step.h"
#include "core/state/manager_records.h"

#include <cstdint>

namespace nc_manager
{

struct action_call
{
    global_block& manager;
    drive_node& node;
    nc_object& object;
    uint16_t subject;
    uint16_t action;
    uint16_t flags; ///< `caller`
};

/// What a subject's code has made of an action.
struct outcome
{
    bool to_queue;   ///< the command's state is set: the NC cycle runs it
    uint16_t status; ///< of an action that is done or refused
};
inline constexpr outcome queue_command_now{true, action_status::accepted};
constexpr outcome answer(uint16_t status) { return {false, status}; }

/// Returns the task class of the program that calls. In the NC task class a command may take its first step at once.
uint8_t callers_task_class(const action_call& call);

// Immediate actions, without a lock of the object.
uint16_t network_action(const action_call& call);
uint16_t net_trace_action(const action_call& call);
uint16_t restart_acknowledge(const action_call& call);
uint16_t message_action(const action_call& call);
uint16_t create_data_module(const action_call& call);

/// Serves the commands of an axis or virtual axis; the caller holds the object's command lock.
outcome axis_action(const action_call& call);
outcome module_object_action(const action_call& call);
outcome multi_axis_trace_action(const action_call& call);

/// Hands transfers of data blocks, sequences, tables and cam profiles to the module object of the channel.
outcome transfer_action(const action_call& call);
bool is_transfer(uint16_t subject, uint16_t action);
bool is_transfer_subject(uint16_t subject);

} // namespace nc_manager
