/// The one way in which dump, export and import tell that a file could not be written or read.
#pragma once

#include "com_types.h"
#include "logging/log.h"

namespace vorta
{

/// Logs the failure and returns the status that the block shows for it.
inline long reportFileFailure(long status, const char* source, const char* file, const char* device)
{
    Log::event(status, vtCOM_ERR_FILE_SYSTEM, source).attach(file).attach(device).send();
    return vtCOM_ERR_FILE_SYSTEM;
}

} // namespace vorta
