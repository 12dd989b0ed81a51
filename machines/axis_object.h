/// What display clients see of the sample machine's axis: an object with its status, which every subscriber gets as it
/// changes, and a setter for the speed of the next movements. Any component registers its values like this.
#pragma once

#include "bench/controller.h"
#include "view_service.h"

#include <functional>
#include <stdexcept>

class AxisObject final : vorta::View::IGetMethod, vorta::View::ISetMethod
{
public:
    using Write = std::function<void(vorta::View::IDataSet&)>;
    using SetSpeed = std::function<bool(double)>; ///< false = that speed is refused

    AxisObject(bench::Controller& plc, const char* name, Write write_status, SetSpeed set_speed)
        : write_status_(std::move(write_status)), set_speed_(std::move(set_speed)),
          component_(plc.framework().component(name)), server_(find_server(plc))
    {
        server_->addGetMethod(component_, "Status", *this, true);
        server_->addSetMethod(component_, "Speed", *this);
    }
    ~AxisObject() { server_->removeComponent(component_); }
    AxisObject(const AxisObject&) = delete;
    AxisObject& operator=(const AxisObject&) = delete;

private:
    using Parameters = vorta::View::Parameters;
    using ISession = vorta::View::ISession;
    using Kind = vorta::View::Value::Kind;

    vorta::Log::Result call(Parameters, ISession&, vorta::View::IDataSet& out) override
    {
        write_status_(out);
        return {};
    }

    void call(Parameters, ISession&, vorta::View::IDataGet& in, vorta::View::IResult& result) override
    {
        const vorta::View::Value value = in.value(in.getRoot());
        const bool is_number = value.kind == Kind::real || value.kind == Kind::signed_integer;
        if (is_number && set_speed_(value.kind == Kind::real ? value.real : value.signedInteger))
            result.completed();
        else
            result.failed({speed_refused});
    }

    static XpIfl::Pointer<vorta::IViewService> find_server(bench::Controller& plc)
    {
        const auto found = plc.framework().registry().findService(vorta::instance_name::view_server,
                                                                  vorta::classification::service);
        if (!found || !found->hasInterface(vorta::IViewService::id_))
            throw std::runtime_error("the data server is not there");
        return XpIfl::Pointer<vorta::IViewService>(static_cast<vorta::IViewService*>(found.get()));
    }

    static constexpr long speed_refused = -1;

    Write write_status_;
    SetSpeed set_speed_;
    XpIfl::Pointer<vorta::IRegistry> component_;
    XpIfl::Pointer<vorta::IViewService> server_;
};
