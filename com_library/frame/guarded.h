/// No exception may leave a block, a job or a callback: it would stop the controller. What throws in this library is
/// the lack of memory or of a lock, and that is reported as `vtCOM_ERR_ACTIVATION`.
#pragma once

#include "com_types.h"
#include "frame/status_outputs.h"

namespace vorta
{

/// Does the work and returns its status, or `vtCOM_ERR_ACTIVATION` when it throws.
template <class Work>
long guarded(Work work) noexcept
{
    try {
        return work();
    } catch (...) {
        return vtCOM_ERR_ACTIVATION;
    }
}

/// Does work whose failure can't be reported to anybody.
template <class Work>
void tryTo(Work work) noexcept
{
    try {
        work();
    } catch (...) {}
}

/// Does one call of a block. The step must leave the record in a state from which the next call can go on.
template <class Block>
void callGuarded(Block& block, void (&step)(Block&)) noexcept
{
    try {
        step(block);
    } catch (...) {
        showStatus(block, vtCOM_ERR_ACTIVATION);
    }
}

} // namespace vorta
