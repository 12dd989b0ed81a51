/// The objects that components have registered, with their getters and setters, and the sessions of the clients that use
/// them. Getters and setters run while the registry is locked; they may call it again.
#pragma once

#include "replies/call_outcome.h"
#include "tasks/mutex.h"
#include "transport/client_listener.h"

#include <functional>
#include <llvm/ADT/SmallVector.h>
#include <map>
#include <memory>
#include <string>

namespace vorta::View
{

class ServerImpl final : public IEventListener
{
public:
    using MakeSession = std::function<std::unique_ptr<IClientListener>(ServerImpl&)>;
    /// `makeSession` is called for every new client.
    explicit ServerImpl(MakeSession makeSession) : makeSession_(std::move(makeSession)) {}

    // For components, from any task.
    long addGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method, IGetMethod& getter,
                      bool autoPublish);
    long addAsyncGetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method,
                           IGetMethodAsync& getter);
    long addSetMethod(XpIfl::Pointer<IRegistry>& component, llvm::StringRef method, ISetMethod& setter);
    long removeComponent(XpIfl::Pointer<IRegistry>& component);

    // For sessions.
    /// Returns the getter's status, or `view_status::pending`: then the client gets the value from its asynchronous
    /// result.
    long callGetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters, IDataSet& out,
                    IClientListener& client);
    /// Returns 0 when the setter was called; `result` hears how it ends.
    long callSetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters, IDataGet& in,
                    IResult& result, ISession& session);
    /// Without a value, and whatever becomes of it. An object need not have such a setter.
    void notifySetter(llvm::StringRef object, llvm::StringRef method, Parameters parameters,
                      ISession& session) noexcept;
    bool objectActive(llvm::StringRef object);
    /// Returns whether the object is registered, and gives the getter that every subscriber gets, if there is one.
    bool connectObject(llvm::StringRef object, std::string& autoGetter);
    /// Also guards what sessions know of the objects.
    KQ::Core::Mutex& mutex() { return mutex_; }

    IClientListener* onClientConnect() override;
    void onClientDisconnect(IClientListener* listener) override;

private:
    struct GetterInfo
    {
        IGetMethod* getter;
        IGetMethodAsync* asyncGetter; ///< one of the two is NULL
        bool autoPublish;
        bool hasThrown = false; ///< which is logged once
    };
    struct SetterInfo
    {
        ISetMethod* setter;
        bool hasThrown = false;
    };
    template <class Method>
    using Methods = std::map<std::string, Method, std::less<>>;
    struct Object
    {
        XpIfl::Pointer<IRegistry> component;
        Methods<GetterInfo> getters;
        Methods<SetterInfo> setters;
    };

    template <class Method>
    long addMethod_(IRegistry& component, Methods<Method> Object::*methods, llvm::StringRef name,
                    const Method& method);
    template <class Method>
    Method* getMethod_(Methods<Method> Object::*methods, llvm::StringRef object, llvm::StringRef name);
    template <class Method, class Call>
    long runMethod_(Methods<Method> Object::*methods, llvm::StringRef object, llvm::StringRef name,
                    Call&& call);
    void callSettersForEachObject_(const char* method, ISession& session);

    KQ::Core::Mutex mutex_;
    MakeSession makeSession_;
    IgnoredResult ignored_;
    std::map<std::string, Object, std::less<>> objects_;
    llvm::SmallVector<std::unique_ptr<IClientListener>, 4> sessions_;
};

} // namespace vorta::View
