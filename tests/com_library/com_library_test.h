/// A controller with the component library. Each `call` is one call of a block in a cycle; afterwards the worker and the
/// delivery of events do all that they have to do, unless the test holds them.
#pragma once

#include "bench/controller.h"
#include "com_blocks.h"
#include "framework/component_tree.h"
#include "framework/configuration_store.h"
#include "framework/event_service.h"
#include "framework/faceplate_service.h"
#include "framework/worker.h"

#include <cstring>
#include <gtest/gtest.h>

namespace test_support
{

using Component = XpIfl::Pointer<vorta::IRegistry>;
using Texts = std::vector<std::string>;
using platform::link_to;

template <size_t size>
void set_text(char (&field)[size], const std::string& text)
{
    std::memset(field, 0, size);
    text.copy(field, size);
}

inline size_t occurrences(const std::string& text, const std::string& part)
{
    size_t count = 0;
    for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + 1))
        ++count;
    return count;
}

class ComLibraryTest : public testing::Test
{
protected:
    explicit ComLibraryTest(const Texts& modules = {"VtCom"}, bench::Settings settings = {})
        : plc(std::move(settings))
    {
        plc.load(modules);
        plc.start();
        take_log();
    }
    /// Blocks that a test leaves enabled are gone by now, like the variables of a program that has ended.
    ~ComLibraryTest() override
    {
        release_worker();
        plc.stop();
        EXPECT_EQ(store.open_accessors(), 0u);
    }

    template <class Block>
    void call(Block& block, int times = 1)
    {
        for (int i = 0; i < times; ++i)
            plc.in_cycle(1, [&] { plc.call(block); });
    }

    void hold_worker() { plc.hold(platform::Worker::task_name); }
    void release_worker() { plc.release(platform::Worker::task_name); }

    /// Returns the component, which is made below the parent when one is named.
    Component component(const std::string& name, const std::string& parent = "")
    {
        Component child = framework.component(name);
        if (!parent.empty())
            framework.component(parent)->attachChild(child, nullptr);
        return child;
    }
    std::string parent_of(const std::string& name)
    {
        const Component child = framework.factory().findRegistry(name.c_str());
        if (!child)
            return "no component";
        return child->getParent() ? child->getParent()->getInstanceName() : "no parent";
    }
    VtComIdentType link_to_deleted_component()
    {
        Component gone = component("Gone");
        framework.factory().deleteRegistry(gone);
        return link_to(gone);
    }

    /// Returns an event as another module would make it. Without a component it comes from the source "Test".
    XpIfl::Pointer<vorta::IDiagnosticService::LogEvent> make_event(uint32_t id, const std::string& from = "")
    {
        return diagnostics().createEvent(long(id), from.empty() ? Component() : component(from), "Test");
    }
    void send_event(uint32_t id, const std::string& from = "")
    {
        diagnostics().sendEvent(make_event(id, from));
    }
    vorta::IDiagnosticService& diagnostics()
    {
        const auto found =
            framework.com().getService(vorta::instance_name::diagnostics, vorta::classification::service);
        return static_cast<vorta::IDiagnosticService&>(*found);
    }

    /// Returns what was logged since the last look.
    std::string take_log()
    {
        bench::EventLog& log = plc.event_log("$hxlogsys");
        const std::string text = log.text();
        log.clear();
        return text;
    }

    bench::Controller plc;
    bench::Framework& framework = plc.framework();
    platform::ConfigurationStore& store = framework.configuration();
};

} // namespace test_support
