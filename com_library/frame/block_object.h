/// What a block allocates for one of its instances. The module knows all of these objects. So it never believes an
/// address in a record, which may be from before a restart of the modules, and it can end them when it ends itself.
/// When a program overwrites the record of a block at work, the block ends the old object before it makes a new one.
#pragma once

#include "com_types.h"
#include "tasks/mutex.h"

#include <mutex>

namespace vorta
{

/// Returns the lock that guards what the instances of all tasks share. Throws when the controller has no lock to give.
KQ::Core::Mutex& moduleMutex();

class BlockObject
{
public:
    BlockObject(const BlockObject&) = delete;
    BlockObject& operator=(const BlockObject&) = delete;
    virtual ~BlockObject();

    /// Returns the newest object of that type that was made for the instance, or NULL.
    template <class Object>
    static Object* of(const void* instance)
    {
        const std::lock_guard lock(moduleMutex());
        for (BlockObject* object = newest_; object; object = object->older_)
            if (object->instance_ == instance)
                if (auto* found = dynamic_cast<Object*>(object))
                    return found;
        return nullptr;
    }

    /// Returns the object that the block's job record names, or NULL when that is not the object of this instance.
    template <class Object, class Block>
    static Object* inRecordOf(const Block& block)
    {
        Object* const object = of<Object>(&block);
        return object == block.Internal.object ? object : nullptr;
    }

    /// Ends all objects at the end of the module, when no block is called and no job runs any more. It touches no
    /// instance record.
    static void endAll();

protected:
    explicit BlockObject(const void* instance);

private:
    /// Takes back what the object has entered in the framework, when its block has no further call to do that.
    virtual void withdraw() {}

    static inline BlockObject* newest_ = nullptr;
    BlockObject* older_;
    const void* instance_;
};

} // namespace vorta
