/// The controller's module table: data modules with their sections, and the loaded programs, each under a short name.
/// Handles are valid until the module is replaced or removed; images stay readable for the whole run.
#pragma once

#include "status_numbers.h"

#include <cstdint>

extern "C" {

/// These walk the table in the order of installation, and return 0 at its end.
uint32_t moGetFirst(void);
uint32_t moGetNext(uint32_t handle);

/// Finds a module by its name. Returns 0 also when there is no such module: `*handle` is 0 then.
Status moFindByName(const char* name, uint32_t one, uint32_t zero, uint32_t* handle);

/// A module in use is attached; each attach needs its detach.
Status moAttach(uint32_t handle);
Status moDetach(uint32_t handle);

uint8_t moGetVersion(uint32_t handle);
uint8_t moGetRevision(uint32_t handle);
void* moGetModulePtr(uint32_t handle);
const char* moGetNameRef(uint32_t handle);
uint8_t moGetType(uint32_t handle);    ///< 'F' = data module, 'P' = program
uint8_t moGetMemType(uint32_t handle); ///< 65 = user memory
/// Returns the ident under which the ncda_... calls know a data module.
uint32_t moHandleToDataObjId(uint32_t handle);
/// Returns the place of a byte of a section, counted from the start of the module.
uint32_t moOffset(uint32_t handle, uint32_t section, uint32_t offset, uint32_t zero);
/// Copies bytes from the module's start on. Returns the number copied, fewer at the end; -1 = error.
int32_t moReadS(uint32_t handle, void* to, uint32_t offset, uint32_t count);

/// These take the address of an installed module, of a program's inner object or of an image not installed yet.
Status MO_read(const void* module, uint32_t section, uint32_t offset, void** out);
Status MO_section_lng(const void* module, uint32_t section, uint32_t* length);
Status MO_chk_checksum(void* module, uint32_t one, uint32_t* result);

/// These allocate, free and flush the memory of an image that is built and then installed.
Status KqmAllocModuleMemory(uint32_t size, uint8_t type, void** out);
Status KqmFreeModuleMemory(void* image);
Status KqmFlushModuleMemory(void* image);
/// Installs an image as it stands; a module of the same name is replaced and keeps its place in the order.
Status KQ_installEx(void* module, uint32_t zero1, uint32_t zero2, uint32_t* handle);
/// Loads a program a second time, with globals of its own, under another name.
Status CopyKqmModuleByName(const char* from, const char* to, uint32_t* handle);

Status MEM_gettyp(const void* address, uint8_t* type);

} // extern "C"
