#include "powerlink/driver.h"

#include <cstring>

#include "powerlink.h"
#include "runtime/platform_call.h"
#include "runtime/stores.h"
#include "task_classes.h"

namespace platform::powerlink
{
namespace
{

/// The clocks of the network and of the I/O system begin here.
constexpr uint32_t network_time_at_start = 1'000'000;
constexpr const char* system_time_point = "%ID.SYSTIME";

/// Timing of a task class as the network sees it.
struct TaskClassInformation
{
    uint8_t task_class;
    uint8_t synchronous;
    uint8_t reserved_2;
    uint8_t output_trigger;
    uint32_t system_cycle;
    uint32_t powerlink_cycle;
    uint32_t cycle;
    uint32_t output_delay;
    uint32_t tolerance;
    uint32_t min_skew;
    uint32_t max_skew;
    uint32_t min_output_time;
    uint32_t max_output_time;
};
static_assert(sizeof(TaskClassInformation) == 40);

Status task_class_information(void* buffer, uint32_t size)
{
    TaskClassInformation information{};
    if (size < sizeof information)
        return status::wrong_argument;
    const uint8_t task_class = *static_cast<uint8_t*>(buffer);
    if (const Status failed = GetTaskclassCycleTime(task_class, &information.cycle))
        return failed;
    information.task_class = task_class;
    information.synchronous = 1;
    information.system_cycle = 400;
    information.powerlink_cycle = information.cycle;
    information.min_output_time = information.max_output_time = information.cycle;
    std::memcpy(buffer, &information, sizeof information);
    return status::done;
}

} // namespace

Status Driver::create_data_point(const std::string& name, void* memory, uint32_t task_class, uint32_t& handle)
{
    if (name != system_time_point)
        return status::powerlink_name_unknown;
    data_points_.push_back({name, static_cast<uint8_t*>(memory), task_class});
    handle = data_points_.size();
    return status::done;
}

void Driver::copy_inputs(uint32_t task_class, uint64_t cycle_start)
{
    const uint32_t time = network_time_at_start + static_cast<uint32_t>(cycle_start);
    for (const DataPoint& point : data_points_)
        if (point.task_class == task_class)
            std::memcpy(point.memory, &time, sizeof time);
}

void copy_inputs(uint32_t task_class, uint64_t cycle_start)
{
    stores().powerlink.copy_inputs(task_class, cycle_start);
}
void copy_outputs(uint32_t) {}
uint64_t next_bus_cycle() { return UINT64_MAX; }
void run_bus_cycle(uint64_t) {}
void end_data_points() { stores().powerlink.end_data_points(); }

} // namespace platform::powerlink

using namespace platform;

Status plAction(uint32_t, uint32_t code, void* buffer, uint32_t size)
{
    PLATFORM_CALL(plAction);
    const auto& refused = stores().powerlink.refused_actions;
    if (const auto found = refused.find(code); found != refused.end())
        return found->second;
    return code == pl_action::get_task_class_information ? powerlink::task_class_information(buffer, size)
                                                         : status::powerlink_name_unknown;
}

uint32_t plState(uint32_t)
{
    PLATFORM_CALL(plState);
    return 0xFFFF;
}

Status plCECreate(const char* name, void* memory, uint32_t task_class, uint32_t* handle)
{
    PLATFORM_CALL(plCECreate);
    return stores().powerlink.create_data_point(name, memory, task_class, *handle);
}

Status plAcycOpen(const char*, uint32_t, uint32_t*)
{
    PLATFORM_CALL(plAcycOpen);
    return status::powerlink_name_unknown;
}

Status plAcycWrite(uint32_t, const void*, uint32_t, uint32_t*)
{
    PLATFORM_CALL(plAcycWrite);
    return status::no_such_object;
}

Status plAcycRead(uint32_t, void*, uint32_t, uint32_t*)
{
    PLATFORM_CALL(plAcycRead);
    return status::no_such_object;
}

Status plGetNodeInfo(const char*, void*, uint32_t)
{
    PLATFORM_CALL(plGetNodeInfo);
    return status::powerlink_name_unknown;
}

// Found by the modules that bind the whole library, and never called.
Status plConfig()
{
    PLATFORM_CALL(plConfig);
    return status::done;
}

Status plCEDelete(uint32_t)
{
    PLATFORM_CALL(plCEDelete);
    return status::no_such_object;
}

Status plAcycClose(uint32_t)
{
    PLATFORM_CALL(plAcycClose);
    return status::no_such_object;
}

Status plAcycInvite(uint32_t)
{
    PLATFORM_CALL(plAcycInvite);
    return status::no_such_object;
}
