/*
 * Runs a piece of work in a controller task of its own. The constructor creates the task
 * suspended, so nothing runs before start() or resume(). ThreadFunc then enters TaskCallback,
 * which runs the work and turns whatever it throws into a logbook warning. The id is 0 after a
 * failed creation and once the work has returned; resume() and suspend() then answer no_task, and
 * the destructor deletes nothing.
 */
#include "tasks/background_task.h"

#include "kernel.h"
#include "tasks/system_logbook.h"

#include <exception>

namespace KQ::Core
{
namespace
{

constexpr unsigned long default_size = 0x4000;
constexpr uint32_t created_suspended = 1;
constexpr long no_task = static_cast<long>(0x80000006);
constexpr unsigned work_has_thrown = 25206;

void reportException(const char* text)
{
    ReportSysEvent(static_cast<unsigned>(SysLogbook::Type::warning), work_has_thrown, text, 0);
}

} // namespace

void Task::TaskCallback(Task* task)
{
    // Both handlers are needed: ThreadFunc has none, and an exception must not leave the function
    // that the kernel entered.
    try {
        (task->work_ ? task->work_ : task)->run();
    } catch (const std::exception& exception) {
        reportException(exception.what());
    } catch (...) {
        reportException("unknown exception!");
    }
}

BackgroundTask::BackgroundTask(const char* name, unsigned short priority, Runnable* work)
    : BackgroundTask(name, priority, default_size, default_size, work)
{}

BackgroundTask::BackgroundTask(const char* name, unsigned short priority, unsigned long size1,
                               unsigned long size2, Runnable* work)
    : Task(work)
{
    initialize(name, priority, size1, size2);
}

void BackgroundTask::initialize(const char* name, unsigned short priority, unsigned long size1,
                                unsigned long size2)
{
    const Status error =
        RtkCreateTask(name, priority, size1, size2, created_suspended, ThreadFunc, this, &id_);
    if (!error)
        return;
    SysLogbook::logmsgf(SysLogbook::Type::error, static_cast<unsigned short>(error),
                        "RtkCreateTask() failed (Error %d)", static_cast<int>(error));
    id_ = 0;
}

BackgroundTask::~BackgroundTask()
{
    if (id_)
        RtkDeleteTask(id_);
}

long BackgroundTask::resume() { return id_ ? kernelStatus(RtkResumeTask(id_)) : no_task; }
long BackgroundTask::suspend() { return id_ ? kernelStatus(RtkSuspendTask(id_)) : no_task; }

void BackgroundTask::ThreadFunc(void* argument)
{
    auto* const task = static_cast<BackgroundTask*>(argument);
    TaskCallback(task);
    // Cleared first, because the task ends itself in the next call and the destructor must not
    // delete an id that is gone.
    task->id_ = 0;
    RtkDeleteTask(0);
}

} // namespace KQ::Core
