/// A component with getters and setters that are given as functions, as the data server's tests need it.
///
///     ViewObject press(plc, "Press1");
///     press.getter("Pos", [](IDataSet& out) { out.value(5); });
#pragma once

#include "bench/controller.h"
#include "view_service.h"

#include <deque>
#include <functional>
#include <string>

namespace test_support
{

using namespace vorta;
using namespace vorta::View;

// Puts a function where the data server wants a synchronous getter. The `long` that the function
// returns becomes the result of the call, and its output goes straight into the data set.
class Getter final : public IGetMethod
{
public:
    using Function = std::function<long(Parameters, ISession&, IDataSet&)>;
    explicit Getter(Function function) : function_(std::move(function)) {}
    Log::Result call(Parameters parameters, ISession& session, IDataSet& out) override
    {
        return {function_(parameters, session, out)};
    }

private:
    Function function_;
};

// The function has nothing to return: it writes its data and reports through `result`. Parameters
// and session are dropped on the way, so a test that needs them takes `Getter`.
class AsyncGetter final : public IGetMethodAsync
{
public:
    using Function = std::function<void(IDataSet&, IResult&)>;
    explicit AsyncGetter(Function function) : function_(std::move(function)) {}
    void call(Parameters, ISession&, IDataSet& out, IResult& result) override { function_(out, result); }

private:
    Function function_;
};

class Setter final : public ISetMethod
{
public:
    using Function = std::function<void(Parameters, ISession&, IDataGet&, IResult&)>;
    explicit Setter(Function function) : function_(std::move(function)) {}
    void call(Parameters parameters, ISession& session, IDataGet& in, IResult& result) override
    {
        function_(parameters, session, in, result);
    }

private:
    Function function_;
};

// Registers functions as methods of one component. The server is handed references to the adapters
// in the deques below, so the object has to outlive their registration: it ends with `remove()`,
// or with the server itself after `release()`.
class ViewObject
{
public:
    ViewObject(bench::Controller& plc, const std::string& name)
        : component_(plc.framework().component(name)), service_(find_service(plc))
    {}

    ~ViewObject()
    {
        // The methods are taken back while the adapters still exist. Behind `release()` there is
        // no service left to ask.
        if (service_)
            remove();
    }
    // A copy would own adapters that the server has never seen, and its destructor would remove
    // the component a second time.
    ViewObject(const ViewObject&) = delete;
    ViewObject& operator=(const ViewObject&) = delete;

    long getter(const char* name, std::function<void(IDataSet&)> write, bool auto_publish = false)
    {
        return full_getter(
            name,
            [write = std::move(write)](Parameters, ISession&, IDataSet& out) {
                write(out);
                return 0l;
            },
            auto_publish);
    }
    long full_getter(const char* name, Getter::Function function, bool auto_publish = false)
    {
        // `emplace_back` returns the stored element, and that is what gets registered, not a
        // temporary. The server's answer goes back to the caller.
        return service_->addGetMethod(component_, name, getters_.emplace_back(std::move(function)),
                                      auto_publish);
    }
    long async_getter(const char* name, AsyncGetter::Function function)
    {
        return service_->addAsyncGetMethod(component_, name,
                                           async_getters_.emplace_back(std::move(function)));
    }
    long setter(const char* name, Setter::Function function)
    {
        return service_->addSetMethod(component_, name, setters_.emplace_back(std::move(function)));
    }
    void remove() { service_->removeComponent(component_); }
    /// Lets the server end while the object is still registered.
    void release() { service_ = nullptr; }

private:
    static XpIfl::Pointer<IViewService> find_service(bench::Controller& plc)
    {
        const auto found = plc.framework().registry().findService(instance_name::view_server,
                                                                  vorta::classification::service);
        // The `static_cast` below checks nothing, so the interface is asked for first.
        if (!found || !found->hasInterface(IViewService::id_))
            throw std::runtime_error("the data server does not offer its service");
        return XpIfl::Pointer<IViewService>(static_cast<IViewService*>(found.get()));
    }

    XpIfl::Pointer<IRegistry> component_;
    XpIfl::Pointer<IViewService> service_;
    // A deque keeps its elements in place when it grows at the end. In a vector, the next getter
    // could move the earlier ones away from the references already given out.
    std::deque<Getter> getters_;
    std::deque<AsyncGetter> async_getters_;
    std::deque<Setter> setters_;
};

} // namespace test_support
