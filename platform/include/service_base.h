/// What all objects of the component framework have in common: they are counted, found by name and asked for the
/// interfaces that they serve. Modules of different makers call each other through these tables of virtual functions,
/// so the order of the functions is fixed; `reserved...` keeps a place that nobody here calls.
#pragma once

#include <cstdint>
#include <utility>

namespace vorta
{
class IRegistry;
class IDataNode;
using IDataWriter = IDataNode; ///< a writer and a reader are the same cursor in a document
using IDataReader = IDataNode;
} // namespace vorta

namespace XpIfl
{

/// Holds one reference on an object that has `acquire` and `release`. Whoever hands one out gives a reference along.
template <class T>
class Pointer
{
public:
    Pointer() = default;
    Pointer(std::nullptr_t) {}
    /// Takes a reference of its own.
    explicit Pointer(T* object) : object_(object)
    {
        if (object_)
            object_->acquire();
    }
    Pointer(const Pointer& other) : Pointer(other.object_) {}
    Pointer(Pointer&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class Derived>
    Pointer(const Pointer<Derived>& other) : Pointer(static_cast<T*>(other.get()))
    {}
    ~Pointer()
    {
        if (object_)
            object_->release();
    }
    Pointer& operator=(Pointer other) noexcept
    {
        std::swap(object_, other.object_);
        return *this;
    }

    T* get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    friend bool operator==(const Pointer& a, const Pointer& b) { return a.object_ == b.object_; }

private:
    T* object_ = nullptr;
};

} // namespace XpIfl

namespace KQ
{

/// Names an interface; both words count.
struct IfIdentifierType
{
    unsigned long classification;
    unsigned long id;
    friend constexpr bool operator==(const IfIdentifierType&, const IfIdentifierType&) = default;
};

/// What every object of the framework can do.
class IAbstractService
{
public:
    virtual long acquire() = 0; ///< returns the new count
    virtual long release() = 0; ///< returns the new count
    virtual ~IAbstractService() = default;
    virtual unsigned long getClassification() = 0;
    virtual const char* getInstanceName() = 0;
    virtual bool hasInterface(const IfIdentifierType& id) = 0;
    virtual long dumpInfo(vorta::IDataWriter& writer) = 0;
};

} // namespace KQ

namespace vorta
{

/// First word of an interface's identifier, and the class under which an object is registered.
namespace classification
{
inline constexpr unsigned long service = 0x00300001;
inline constexpr unsigned long registry = 0x00300002;
} // namespace classification

/// An object that can be entered in the registry.
class IService : public KQ::IAbstractService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x3875EB8C};

    virtual long remove() = 0; ///< deletes the object unless it is in use; returns its count
    virtual void onRegistration(IRegistry* registry) = 0;
    virtual void onUnregistration(IRegistry* registry) = 0;
};

/// The service that stands for a loaded component module.
class ILibraryService : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0xB90F1381};

    virtual void gcovFlush() = 0;
    virtual bool reinitialize() = 0;
};

/// Is called for each service that a search finds.
class IServiceCallback
{
public:
    virtual ~IServiceCallback() = default;
    virtual long onService(KQ::IAbstractService* service) = 0;
};

/// A reference that the communication service fills and empties as services come and go. `onService` announces that
/// the service leaves.
class IServiceRef : public IServiceCallback
{
public:
    virtual void assign(KQ::IAbstractService* service) = 0;
};

/// Work for the communication service's worker.
class IFunction
{
public:
    virtual ~IFunction() = default;
    virtual long execute() = 0; ///< negative = failed
};

/// Learns how a piece of work goes on.
class IAsyncResult
{
public:
    virtual ~IAsyncResult() = default;
    virtual bool started() = 0;
    virtual bool failed(long status) = 0;
    virtual bool completed() = 0;
    virtual bool aborted() = 0;
};

} // namespace vorta

static_assert(sizeof(long) == 4 && sizeof(XpIfl::Pointer<vorta::IService>) == 4);
