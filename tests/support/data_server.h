/// A controller with the data server, a component "Press1" and a client that has subscribed to it.
#pragma once

#include "view_client.h"
#include "view_object.h"

#include <gtest/gtest.h>
#include <optional>

namespace test_support
{

class DataServerTest : public testing::Test
{
protected:
    explicit DataServerTest(bench::Settings settings = {}) : plc(std::move(settings))
    {
        plc.load({"VtServer"});
        plc.start();
        plc.run(std::chrono::milliseconds(600)); // later than that, a new session publishes at once
        press.emplace(plc, "Press1");
    }

    /// Also takes the update with the object's state, whose id is 1.
    ViewClient subscriber()
    {
        ViewClient client(plc);
        client.ask(subscribe("Press1"));
        return client;
    }

    bench::Controller plc;
    std::optional<ViewObject> press;
};

} // namespace test_support
