/// The service "vorta.Server": components register objects here, with getters and setters that display clients call.
///
///     auto server = findService<IViewService>(com, "vorta.Server");
///     server->addGetMethod(component, "Position", position_getter, true);
///
/// Getters and setters run in the data server's task and must not wait for a task that uses this service. All clients
/// wait meanwhile. An exception that leaves one ends that call with an error, and the first one of each is logged.
#pragma once

#include "logging/log.h"
#include "registry.h"
#include "view_data.h"

namespace vorta::View
{

/// What the calls of the service and of the data server's clients end with.
namespace view_status
{
inline constexpr long method_exists = static_cast<long>(0xC0910A01);
inline constexpr long method_missing = static_cast<long>(0xC0910A03);
inline constexpr long object_inactive = static_cast<long>(0xC0910A04); ///< not registered, or not subscribed
inline constexpr long method_has_thrown = static_cast<long>(0xC0910A05);
inline constexpr long no_room = static_cast<long>(0xC0900414);
inline constexpr long not_publishable = static_cast<long>(0x9000FFFF);
inline constexpr long pending = 0x4000FFFF; ///< the answer comes later
inline constexpr long aborted = 99;
} // namespace view_status

/// The client for whom a getter or setter is called. It may be gone after the call, and so are the parameters and what a
/// setter reads.
class ISession
{
public:
    virtual ~ISession() = default;
    virtual llvm::StringRef language() = 0;
    virtual llvm::StringRef user() = 0;
    virtual int unitSystem() = 0; ///< see `unit_system`
    virtual bool inRole(llvm::StringRef role) = 0;
};

/// Takes the outcome of a call, within the call or later from any task. After `failed`, `completed` or `aborted`, and
/// after an exception has left the call, the component must not touch it any more.
class IResult
{
public:
    virtual ~IResult() = default;
    virtual bool started() = 0; ///< for getters: the value follows
    virtual bool failed(Log::Result reason) = 0;
    virtual bool completed() = 0;
    virtual bool aborted() = 0;
};

/// A getter, which gives a client a value of its component.
class IGetMethod
{
public:
    virtual ~IGetMethod() = default;
    /// Writes exactly one value. Its client gets one in any case: what is left open is closed, a key without a value gets
    /// a null, and what does not belong there is passed over, like a second value or one in an object without a key.
    virtual Log::Result call(Parameters parameters, ISession& session, IDataSet& out) = 0;
};

/// A getter for values that take time: `started`, then the value as above, then `completed`.
class IGetMethodAsync
{
public:
    virtual ~IGetMethodAsync() = default;
    virtual void call(Parameters parameters, ISession& session, IDataSet& out, IResult& result) = 0;
};

/// A setter, which takes a client's value from `in` and tells the outcome to `result`.
class ISetMethod
{
public:
    virtual ~ISetMethod() = default;
    virtual void call(Parameters parameters, ISession& session, IDataGet& in, IResult& result) = 0;
};

} // namespace vorta::View

namespace vorta
{

/// The first version of the service, which has no getters that take their time.
class IViewServiceV1 : public IService
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x472FA4C1};

    /// Adds a setter. An object begins with its first method, and is named like its component.
    virtual long addSetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                              View::ISetMethod& setter) = 0;
    /// Adds a getter. With `autoPublish`, whoever subscribes to the object gets this value and its changes unasked; of
    /// several such getters of an object, only one counts.
    virtual long addGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                              View::IGetMethod& getter, bool autoPublish) = 0;
    /// Ends the object with all its methods; none of them is called after it has returned.
    virtual long removeComponent(XpIfl::Pointer<IRegistry>& component) = 0;
};

/// The present version of the service.
class IViewService : public IViewServiceV1
{
public:
    static constexpr KQ::IfIdentifierType id_{classification::service, 0x472FA4C2};

    virtual long addAsyncGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                                   View::IGetMethodAsync& getter) = 0;
};

namespace instance_name
{
inline constexpr char view_server[] = "vorta.Server";
} // namespace instance_name

} // namespace vorta
