/// Tasks, time-outs, FIFOs, critical sections and semaphores of the controller's real-time kernel.
/// The ready task with the highest priority runs until it waits or makes a more urgent one ready. Tasks, FIFOs,
/// sections and semaphores share one name space; a name may be NULL or empty. Time-outs: -1 waits for ever,
/// 0 does not wait, anything else counts in microseconds.
#pragma once

#include "status_numbers.h"

extern "C" {

/// Creates a task; `mode` 0 = ready, 1 = suspended. The id is stored before the task can run.
Status RtkCreateTask(const char* name, uint32_t priority, uint32_t size1, uint32_t size2, uint32_t mode,
                     void (*body)(void*), void* argument, uint32_t* id);
/// Ends a task. With id 0 it ends the calling task and does not return.
Status RtkDeleteTask(uint32_t id);
Status RtkSuspendTask(uint32_t id);
Status RtkResumeTask(uint32_t id);
Status RtkSetTaskPriority(uint32_t id, uint32_t priority);

/// Finds a task, FIFO, section or semaphore by its name.
Status RtkGetIdent(const char* name, uint32_t* id);

/// Waits until one of the events in `mask` is set for the calling task, whose own id is the first argument.
Status RtkReceiveTaskEvent(uint32_t task, uint32_t mask, uint32_t zero, int32_t timeout, uint32_t* got);

/// Lets the calling task sleep. A sleep of 0 lets every other ready task run once, whatever its priority.
Status RtkSleepTaskUsec(uint32_t usec);

Status RtkCreateFifo(const char* name, uint32_t bytes, uint32_t zero, uint32_t* id);
Status RtkDeleteFifo(uint32_t id);
/// Writes a message and never waits: one that does not fit whole is refused.
Status RtkWriteFifo(uint32_t id, const void* message, uint32_t size, uint32_t zero);
Status RtkReadFifo(uint32_t id, void* message, uint32_t size, int32_t timeout);

/// Creates a critical section. Sections are re-entrant for the task that owns them.
Status RtkCreateCriticalSection(const char* name, uint32_t* id);
Status RtkEnterCriticalSection(uint32_t id);
Status RtkLeaveCriticalSection(uint32_t id);
Status RtkDeleteCriticalSection(uint32_t id);

/// Creates a semaphore. With `count` 0 it is taken from the start.
Status RtkCreateSemaphoreEx(const char* name, uint32_t count, uint32_t maximum, uint32_t zero, uint32_t* id);
Status RtkAcquireSemaphore(uint32_t id, int32_t timeout);
Status RtkReleaseSemaphore(uint32_t id);

} // extern "C"
