/// Task classes 1 to 8: their cycle times, the events that wake kernel tasks in step with a cycle, and programs
/// that a module adds to a cycle at run time.
#pragma once

#include "status_numbers.h"

extern "C" {

Status GetTaskclassCycleTime(uint32_t taskClass, uint32_t* usec);
/// Gives the time by which a cycle may overrun its cycle time; 0 by default.
Status GetTaskclassMaxCycleTime(uint32_t taskClass, uint32_t* usec);

/// Sets the bits `mask` of the kernel task `task` in every cycle. `priority` receives the priority that lets the task
/// run as soon as its event is set. Returns the subscription, 0 = failed.
uint32_t SubscribeTaskclassHxEvent(uint32_t taskClass, uint32_t one, uint32_t task, uint32_t mask,
                                   uint32_t* priority);
Status UnsubscribeHxEvent(uint32_t subscription);

/// Returns true while a cycle is in progress on the calling task.
bool TcIsCyclicContext(uint32_t zero);

// Found by name: "_TcGetCurrentProgramId" and so on.

/// Returns the id of the cyclic program that calls; 0 outside cyclic programs, kernel tasks included.
uint32_t TcGetCurrentProgramId(void);
/// Returns the task class of a program.
uint32_t cypGetTcNo(uint32_t programId);
/// Adds a program to each cycle of a class, before the user programs. Returns its handle, which is also its program id;
/// 0 = failed.
uint32_t cypCreateDynamicProg(void (*program)(void*), void* argument, uint32_t taskClass, uint32_t option);
uint32_t cypCreateDynamicProgEx(void (*program)(void*), void* argument, uint32_t taskClass, uint32_t option,
                                const char* name);
Status cypDeleteDynamicProg(uint32_t handle);
/// Returns the name of a class, such as "Cyclic #1", or NULL for an unknown one. The buffer may be NULL.
const char* TcNo2Name(uint32_t taskClass, char* buffer32);
/// Returns the handle of a class for the TcInfo functions, or 0 for an unknown name.
uint32_t TcGetHandle(const char* name);
uint32_t TcInfoGetCyclicPriority(uint32_t handle);
int32_t TcInfoGetCycleOutputReleaseDisplacement(uint32_t handle);

} // extern "C"
