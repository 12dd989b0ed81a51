// The network cycle in step with the I/O system. Its task is woken at the start of each I/O cycle, copies the parameter frames
// between the I/O image and the drive nodes, and has them ready when the outputs are released.

#include "core/runtime/platform_functions.h"
#include "core/state/logbook_entries.h"
#include "core/state/user_log.h"
#include "core/streams/cam_transfer.h"
#include "core/streams/network_cycle.h"
#include "kernel.h"

#include <cstring>

namespace nc_manager
{
namespace
{

constexpr uint32_t task_stack = 4096;

Failed refuse(const char* text, uint32_t status = 0)
{
    // The constant result lets callers log and fail in one return statement; a status of 0 stands
    // for a failure that came without one.
    log_error(text, status);
    return true;
}

// --- The I/O system's notifications; the argument is the manager.

uint32_t NcNetCyc_SIOS_StartCB(void* argument)
{
    global_block& manager = *static_cast<global_block*>(argument);
    network_cycle_state& cycle = manager.network_cycle;
    manager.functions.imgConsumerAct(cycle.image_consumer);
    // The mark must fall before the task is woken. Cleared afterwards, it could wipe out the 1
    // that the task has already set for this cycle.
    cycle.ready = 0;
    RtkReleaseSemaphore(cycle.start_semaphore);
    return 1;
}

uint32_t NcNetCyc_SIOS_ReadyCB(void* argument)
{
    // The task sets this mark once its outputs are in the image, and the start notification takes
    // it back.
    return static_cast<global_block*>(argument)->network_cycle.ready;
}

uint32_t NcNetCyc_SIOS_RelOutCB(void* argument)
{
    const network_cycle_state& cycle = static_cast<global_block*>(argument)->network_cycle;
    // The kernel reports success as 0, the notification as 1, hence the comparison.
    return RtkReleaseSemaphore(cycle.release_semaphore) == 0;
}

// --- Frames

/// Calls `copy` for each channel whose parameter frames have no data points: this task copies them.
template <typename Copy>
void for_each_frame(const global_block& manager, Copy copy)
{
    for (drive_node& node : nodes(manager)) {
        const node_information& place = node.node_info;
        const bool in_image = place.output_frame != nullptr && place.input_frame != nullptr;
        // Both frames must exist, although each copy uses only one, so a node is served in both
        // directions or in neither. Nodes whose network cycle belongs to a task class are left
        // out.
        if (!in_image || !node.net_cycle_enabled || node.net_cycle_task_class != 0)
            continue;
        for (unsigned channel = 0; channel < channels_per_node; ++channel) {
            if (node.channel_state[channel].exists)
                copy(place, node.mapping[channel].part, node.slot[channel]);
        }
    }
}

void NcNetCyc_SIOS_CopyInput(const global_block& manager)
{
    for_each_frame(
        manager, [](const node_information& place, const nc_pdo_map_par& part, parameter_slot& slot) {
            // Offsets and lengths come from the channel's mapping, not from the size of the slot's
            // fields, so the mapping must fit both the frame and the slot.
            std::memcpy(&slot.input.response, place.input_frame + part.response.offset, part.response.length);
            std::memcpy(&slot.input.status_word, place.input_frame + part.status.offset, part.status.length);
        });
}

void NcNetCyc_SIOS_CopyOutput(const global_block& manager)
{
    for_each_frame(
        manager, [](const node_information& place, const nc_pdo_map_par& part, const parameter_slot& slot) {
            std::memcpy(place.output_frame + part.request.offset, &slot.output.request, part.request.length);
        });
}

void NcNetCyc_SIOS_Task(void* argument)
{
    global_block& manager = *static_cast<global_block*>(argument);
    network_cycle_state& cycle = manager.network_cycle;
    for (;;) {
        // Waits without a time limit. If the wait itself fails, no cycle is run and the task waits
        // again.
        if (RtkAcquireSemaphore(cycle.start_semaphore, -1) != 0)
            continue;
        // The inputs must be in the slots before the network cycle works on them, and the outputs
        // are copied only after it has run.
        NcNetCyc_SIOS_CopyInput(manager);
        NcNetCyc_Global_Funct(manager, 0);
        // The cycle's results stay in the slots until the I/O system gives its release
        // notification; only then may the output image be written.
        RtkAcquireSemaphore(cycle.release_semaphore, -1);
        manager.functions.siosTakeDataTypeMutex();
        NcNetCyc_SIOS_CopyOutput(manager);
        manager.functions.siosReleaseDataTypeMutex();
        // Set only when all output frames are in the image, because the I/O system takes it as the
        // sign that they are there.
        cycle.ready = 1;
        // Cam frames come last, so that their sending does not delay the outputs of this cycle.
        transfer_cam_parallel_control(manager);
    }
}

// --- Installation

bool create_semaphore(const char* name, const char* failure, uint32_t& semaphore)
{
    // The semaphore starts out taken, so that the task's first wait lasts until a notification
    // releases it. Being binary, it does not add up several releases.
    constexpr uint32_t taken = 0, binary = 1;
    const Status status = RtkCreateSemaphoreEx(name, taken, binary, 0, &semaphore);
    return status != 0 && refuse(failure, status);
}

/// Priority of a task class's cycle. Returns true when it is unknown.
Failed priority_of_class(const HxFunct& functions, uint8_t task_class, uint32_t& priority)
{
    char name[32];
    // The priority is reached in three steps: the class number gives a name, the name a handle,
    // and the handle the priority.
    if (functions.TcNo2Name(task_class, name) == nullptr)
        return refuse("TcNo2Name returned NULL");
    const uint32_t handle = functions.TcGetHandle(name);
    if (handle == 0)
        return refuse("TcGetHandle returned NULL");
    priority = functions.TcInfoGetCyclicPriority(handle);
    return false;
}

Failed create_task(nc_task& task, uint32_t priority, void (*body)(void*), global_block& manager)
{
    uint32_t other = 0;
    // Here 0 means that a task of this name was found, and a second one is refused.
    if (RtkGetIdent(task.name, &other) == 0)
        return refuse(log_text("%s already exists", task.name));
    const Status status =
        RtkCreateTask(task.name, priority, task_stack, task_stack, 0, body, &manager, &task.task);
    return status != 0 && refuse(log_text("CreateTask %s error", task.name), status);
}

/// Runs whenever the NC cycle has woken it.
void CamTransfer_Task(void* argument)
{
    constexpr uint32_t begins = 32789, ends = 32790;
    global_block& manager = *static_cast<global_block*>(argument);
    for (;;) {
        uint32_t message = 0;
        // A failed read carries no wake-up, so the task goes back to waiting.
        if (RtkReadFifo(manager.network_cycle.cam_fifo, &message, sizeof message, -1) != 0)
            continue;
        log_user_event(manager, begins);
        transfer_parallel_cams(manager);
        log_user_event(manager, ends);
        // Cleared only after all transfers have been looked at. Until then wake_cam_task posts no
        // further message, so wake-ups cannot pile up in the FIFO.
        manager.network_cycle.cam_wake_up = 0;
    }
}

} // namespace

Failed NcNetCyc_SIOS_GetHxFunct(global_block& manager)
{
    HxFunct& functions = manager.functions;
    const struct
    {
        const char* name;
        void* slot;
    } needed[] = {
        {"_siosGetTickUsec", &functions.siosGetTickUsec},
        {"_siosTakeDataTypeMutex", &functions.siosTakeDataTypeMutex},
        {"_siosReleaseDataTypeMutex", &functions.siosReleaseDataTypeMutex},
        {"_siosCheckCycleTimeOn", &functions.siosCheckCycleTimeOn},
        {"_siosActivateNotification", &functions.siosActivateNotification},
        {"_siosSubscribeNotification", &functions.siosSubscribeNotification},
        {"_siosUnsubscribeNotification", &functions.siosUnsubscribeNotification},
        {"_imgConsumerAlloc", &functions.imgConsumerAlloc},
        {"_imgConsumerAct", &functions.imgConsumerAct},
        {"_TcNo2Name", &functions.TcNo2Name},
        {"_TcGetHandle", &functions.TcGetHandle},
        {"_TcInfoGetCyclicPriority", &functions.TcInfoGetCyclicPriority},
    };
    bool missing = false;
    // The search goes on after a missing name, so every function that does exist gets its slot
    // filled. The result is true if even one is missing.
    for (const auto& function : needed)
        if (get_p_hx_function(function.name, function.slot, when_missing::silent))
            missing = true;
    return missing;
}

Failed NcNetCyc_SIOS_TaskInstall(global_block& manager)
{
    constexpr uint32_t above_task_class = 4;
    const HxFunct& functions = manager.functions;
    network_cycle_state& cycle = manager.network_cycle;
    // The semaphores come first because both the notifications and the task use them.
    if (create_semaphore("Drx40SiosStartSema", "Create Drx40SiosStartSema", cycle.start_semaphore) ||
        create_semaphore("Drx40SiosOutRelSema", "Create Drx40SiosOutRelSema", cycle.release_semaphore))
        return true;
    cycle.image_consumer = functions.imgConsumerAlloc("Drx40SiosImg");
    if (cycle.image_consumer == nullptr)
        return refuse("ImgConsumerAlloc returned NULL");
    if (const Status status = functions.siosSubscribeNotification(
            cycle.image_consumer, NcNetCyc_SIOS_StartCB, NcNetCyc_SIOS_ReadyCB, NcNetCyc_SIOS_RelOutCB,
            &manager, &cycle.subscription))
        return refuse("SiosSubscribeNotification error", status);
    uint32_t priority = 0;
    // The task runs at the priority of task class 1 plus 4: a class at 230 would give 234.
    if (priority_of_class(functions, 1, priority) ||
        create_task(manager.network_cycle_task, priority + above_task_class, NcNetCyc_SIOS_Task, manager))
        return true;
    // No cycle has begun yet, so nothing is outstanding and the I/O system must not find the
    // outputs missing.
    cycle.ready = 1;
    // Activation follows the creation of the task, so that somebody is there to answer the first
    // notification.
    if (const Status status = functions.siosActivateNotification(cycle.subscription))
        return refuse("SiosActivateNotification error", status);
    cycle.tick_us = functions.siosGetTickUsec();
    return cycle.tick_us == 0 && refuse("SiosGetTickUsec returned 0");
}

Failed CamTransfer_TaskInstall(global_block& manager)
{
    constexpr uint32_t messages = 40;
    const uint8_t configured = manager.configured.cam_task_class;
    uint32_t priority = 0;
    // A configured class of 0 means that none was chosen, and the NC task class is taken instead.
    if (priority_of_class(manager.functions, configured != 0 ? configured : manager.nc_task_class, priority))
        return true;
    // The FIFO must exist before the task, whose first action is to read from it.
    if (const Status status =
            RtkCreateFifo("Drx40CamTrfFifo", messages * sizeof(uint32_t), 0, &manager.network_cycle.cam_fifo))
        return refuse("CreateFifo Drx40CamTrfFifo", status);
    // The name has to be in the record before create_task, which looks it up and hands it to the
    // kernel.
    std::strcpy(manager.cam_task.name, "Drx40CamTrfTsk");
    // Once the task's identifier is stored, transfer_cam_parallel_control wakes this task instead
    // of sending the frames itself. Its priority is one less than that of the chosen class.
    return create_task(manager.cam_task, priority - 1, CamTransfer_Task, manager);
}

} // namespace nc_manager
