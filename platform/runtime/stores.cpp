/*
 * Holds the one current set of stores, made at first use, and swaps it for an empty one, without a
 * memory limit, for each new controller.
 */
#include "runtime/stores.h"

#include <memory>

#include "runtime/memory_blocks.h"

namespace platform
{
namespace
{

std::unique_ptr<Stores>& current()
{
    static std::unique_ptr<Stores> instance = std::make_unique<Stores>();
    return instance;
}

} // namespace

void Stores::check()
{
    modules.check_attachments();
    variables.check();
    check_memory_blocks();
}

Stores& stores() { return *current(); }

void renew_stores()
{
    current() = std::make_unique<Stores>();
    limit_memory(UINT64_MAX);
}

} // namespace platform
