/// The error outputs of a block, which always move together: `Error`, `StatusID` and, where there is one, `Info.Diag`.
#pragma once

#include "com_types.h"
#include "runtime/status.h"

namespace vorta
{

/// Returns a status word together with its fields.
constexpr VtComStatusIDType decomposeStatus(long word)
{
    const Status status(word);
    return {VtComErrorEnum(word), VtComSeveritiesEnum(status.severity()),
            VtComFacilitiesEnum(status.facility()), uint16_t(status.code())};
}

/// Shows a status at the error outputs of a block. A status of 0 clears them.
template <class Block>
void showStatus(Block& block, long status)
{
    block.Error = status != vtCOM_NO_ERROR;
    block.StatusID = status;
    if constexpr (requires { block.Info.Diag; })
        block.Info.Diag.StatusID = decomposeStatus(status);
}

template <class Block>
void clearStatus(Block& block)
{
    showStatus(block, vtCOM_NO_ERROR);
}

} // namespace vorta
