/// A task of the controller that runs one piece of work. What the work throws ends the task and is reported.
#pragma once

#include "tasks/sleep.h"

#include <cstdint>

namespace KQ::Core
{

class Runnable
{
public:
    virtual ~Runnable() = default;
    virtual void run() = 0;
};

class Task : public Runnable
{
public:
    /// Without work the task runs itself.
    explicit Task(Runnable* work) : work_(work) {}
    void run() override { SleepUsecs(0); }

protected:
    static void TaskCallback(Task* task);

private:
    Runnable* work_;
};

class BackgroundTask final : public Task
{
public:
    BackgroundTask(const char* name, unsigned short priority, Runnable* work);
    BackgroundTask(const char* name, unsigned short priority, unsigned long size1, unsigned long size2,
                   Runnable* work);
    /// Ends the task wherever it is.
    ~BackgroundTask() override;
    BackgroundTask(const BackgroundTask&) = delete;
    BackgroundTask& operator=(const BackgroundTask&) = delete;

    long start() { return resume(); }
    long resume();
    long suspend();

private:
    void initialize(const char* name, unsigned short priority, unsigned long size1, unsigned long size2);
    static void ThreadFunc(void* task);

    uint32_t id_ = 0; ///< 0 = there is no task
};

} // namespace KQ::Core
