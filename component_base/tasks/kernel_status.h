/// What the kernel returns, in the status words of the component side.
#pragma once

namespace KQ::Core
{

/// Returns a kernel error as a status word; 0 stays 0.
constexpr long kernelStatus(unsigned error)
{
    return error ? static_cast<long>(0xD0000000 | (error & 0xFFFF)) : 0;
}

} // namespace KQ::Core
