/*
 * Keeps the live objects in one list, newest first; constructor and destructor change it under the
 * module lock.
 */
#include "frame/block_object.h"

#include <utility>

namespace vorta
{

KQ::Core::Mutex& moduleMutex()
{
    static KQ::Core::Mutex mutex;
    return mutex;
}

BlockObject::BlockObject(const void* instance) : instance_(instance)
{
    const std::lock_guard lock(moduleMutex());
    older_ = std::exchange(newest_, this);
}

BlockObject::~BlockObject()
{
    const std::lock_guard lock(moduleMutex());
    BlockObject** link = &newest_;
    while (*link != this)
        link = &(*link)->older_;
    *link = older_;
}

void BlockObject::endAll()
{
    while (BlockObject* object = newest_) {
        // In the base destructor this call would no longer reach the derived override.
        object->withdraw();
        delete object;
    }
}

} // namespace vorta
