// Log events and where they go.

#include "bench/controller.h"
#include "library_tables.h"
#include "logging/assertions.h"
#include "logging/local_log.h"
#include "logging/log.h"
#include "logging/pop_queue.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <new>

// Events are made with Log or with a LocalLog, sent, and then read back as records of a simulated
// logbook, with their values, their source and their parent. Around this stand tests of the
// library tables, of the queue and of the assertions, which reach the log without the diagnostic
// service. The count below is raised by a global operator new of this program and serves the test
// that wants to see events used again. It covers the whole program, so only differences between
// two readings mean anything.
static int allocations = 0;

void* operator new(std::size_t size)
{
    ++allocations;
    if (void* memory = std::malloc(size))
        return memory;
    throw std::bad_alloc();
}
// Both forms are replaced along with new, because its memory comes from malloc and has to go back
// to free.
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

using namespace bench;
using vorta::LocalLog;
using vorta::Log;

namespace
{

constexpr long event_id = 0x409003E7;

class Logging : public testing::Test
{
protected:
    // Needs at least one record, as back() of an empty list is undefined.
    std::vector<std::string> last_values() { return log.records().back().values; }

    Controller plc;
    EventLog& log = plc.event_log("$hxlogsys");
};

using Values = std::vector<std::string>;

TEST_F(Logging, BeginsWithWhatCausedTheEvent)
{
    const auto press = plc.framework().component("Press1");
    // A component that names no cause leaves a dash as the first value, so attached values begin
    // at the second place.
    Log::event(event_id, press).attach("more").send();
    EXPECT_EQ(last_values(), (Values{"-", "more"}));
    EXPECT_EQ(log.records().back().entered_by, "Press1");

    // A status of the operating system is cut to its number.
    Log::event(300, event_id, "src").send();
    EXPECT_EQ(last_values(), Values{"300"});
    Log::event(long(0x80000007), event_id, "src").send();
    EXPECT_EQ(last_values(), Values{"7"});
    // 0x80000007 was cut to 7, but a status that starts with 0xC091 stays whole.
    Log::event(long(0xC0910003), event_id, "src").send();
    EXPECT_EQ(last_values(), Values{std::to_string(long(0xC0910003))});

    Log::event(Log::EventRef(), event_id, "src").send();
    EXPECT_EQ(last_values(), Values{"-"});
    const Log::EventRef cause = Log::event(long(0xC0910100), "src");
    // The cause is sent first, so that it has a record for the next event to point to. Records are
    // numbered in a row, hence the parent is the id before.
    cause.send();
    Log::event(cause, event_id, press).send();
    EXPECT_EQ(last_values(), Values{std::to_string(long(0xC0910100))});
    EXPECT_EQ(log.records().back().parent, uint32_t(log.records().back().id - 1));
}

TEST_F(Logging, WritesFormattedTextsOfAtMost255Characters)
{
    Log::debug(nullptr, "%s", "ab");
    EXPECT_EQ(log.records().back().line(), "409003E7 by : ab");
    // 300 characters go in and the first 255 arrive.
    Log::error(plc.framework().component("Press1"), nullptr, event_id, "%s", std::string(300, 'x').c_str());
    EXPECT_EQ(last_values(), Values{std::string(255, 'x')});
}

TEST_F(Logging, IsSilentWithoutTheDiagnosticServiceAndGoesOnWithIt)
{
    Log::debug("src", "first");
    plc.framework().remove("vorta.Com.Diag");
    // Without the service the event is empty, yet attach may still be called on it and the result
    // tests as false.
    EXPECT_FALSE(Log::event(event_id, "src").attach(5L));
    Log::debug("src", "lost");
    plc.framework().restore("vorta.Com.Diag");
    Log::debug("src", "second");
    // The text sent in between is dropped, not kept for later.
    EXPECT_EQ(log.text(), "409003E7 by src: first\n409003E7 by src: second\n");
}

TEST_F(Logging, ReplacesAResultByOneThatItCaused)
{
    const Log::Result plain{long(0xC0910005)};
    // The new result carries an event whose first value is the old code. It has not been sent yet,
    // and the plain result stays without an event.
    const Log::Result replaced = plain.replaceWith(event_id);
    EXPECT_EQ(replaced.code, event_id);
    Log::EventRef(replaced.event).send();
    EXPECT_EQ(last_values(), Values{std::to_string(long(0xC0910005))});
    EXPECT_FALSE(plain.event);

    const Log::Result of_component{1, Log::event(event_id, plc.framework().component("Press1")).get()};
    of_component.log(event_id + 1).send();
    EXPECT_EQ(log.records().back().entered_by, "Press1");
    // The value is the id of the event that the result carries, not its code 1. The source is
    // taken over from that event as well.
    EXPECT_EQ(last_values(), Values{std::to_string(event_id)});
    const Log::Result of_source{1, Log::event(event_id, "src").get()};
    EXPECT_STREQ(of_source.replaceWith(2).event->enteredBy(), "src");
    plain.log(event_id).send();
    // log() names the cause by its event, and without one a dash remains, whereas replaceWith()
    // above put the code there.
    EXPECT_EQ(last_values(), Values{"-"});
}

TEST_F(Logging, WarnsOnceOfATableThatItCannotRead)
{
    const LibraryTables tables("vorta", "1", "Lib", "2", {}, 199);
    const vorta::VtLibraryInfo info(tables.strings(), tables.data());
    EXPECT_STREQ(info.name(), "");
    EXPECT_STREQ(info.tpVersion(), "");
    EXPECT_EQ(info.propertyCount(), 0u);
    // Three reads but one warning. It names 200 and then the 199 that the tables were given.
    EXPECT_EQ(log.text(), "C09003FB by vorta.Library: -, 200, 199\n");
}

TEST(LibraryInfo, ReadsItsTables)
{
    const LibraryTables tables("vorta", "5.24.3.10", "Lib", "", {{"Shared", "a"}, {"Library", "b"}});
    const vorta::VtLibraryInfo info(tables.strings(), tables.data());
    EXPECT_STREQ(info.tpName(), "vorta");
    EXPECT_STREQ(info.name(), "Lib");
    EXPECT_STREQ(info.version(), "");
    EXPECT_STREQ(info.property(1).name(), "Library");
    EXPECT_STREQ(info.property(1).value(), "b");
    // Two properties take the indexes 0 and 1. An index past them gives empty texts, not null
    // pointers.
    EXPECT_STREQ(info.property(2).name(), "");
    EXPECT_STREQ(info.property(2).value(), "");
}

// ---- a log of the module's own

TEST_F(Logging, FindsItsLogbookAsSoonAsItExists)
{
    // The logbook of this name does not exist yet, so the first event lands in the system log.
    // Once event_log has made it, the next send finds it without a new LocalLog.
    LocalLog local("$mine", 1);
    const auto send = [&](const char* source) {
        const auto event = local.create(event_id, {}, source);
        event->attach("text");
        local.send(event);
        local.send(event); // once is enough
        return event;
    };
    send("early");
    EXPECT_EQ(log.text(), "409003E7 by early: text\n");
    EventLog& mine = plc.event_log("$mine");
    auto parent = send("late");
    EXPECT_EQ(mine.text(), "409003E7 by late: text\n");

    // A component takes precedence over the source text, and its name of 50 characters is cut to
    // 34.
    const auto child = local.create(event_id, plc.framework().component(std::string(50, 'p')), "unused");
    child->linkParent(parent);
    local.send(child);
    EXPECT_EQ(mine.records().back().parent, parent->recordId());
    EXPECT_EQ(mine.records().back().entered_by, std::string(34, 'p'));
    EXPECT_STREQ(local.create(event_id, {}, nullptr)->enteredBy(), "");

    auto reference = local.createReference(77);
    // The reference carries nothing but a record id and takes the place of the parent linked
    // before.
    child->linkParent(reference);
    EXPECT_EQ(child->parent()->recordId(), 77u);
}

TEST_F(Logging, UsesItsEventsAgain)
{
    LocalLog local("$mine", 3);
    // Read after the log is built, so its own allocations are not counted.
    const int allocations_before = allocations;
    auto first = local.create(event_id, {}, "a");
    auto second = local.create(event_id, {}, "b");
    EXPECT_EQ(allocations, allocations_before) << "two events are there from the start";
    local.create(event_id, {}, "third");
    EXPECT_EQ(allocations, allocations_before + 1);
    first->attach(5L);
    // The addresses are noted before the pointers go, to recognise the two events later.
    const void* const places[] = {first.get(), second.get()};
    second->linkParent(first);
    first = nullptr; // still held by its child
    // Letting go of the child also lets go of its parent, so both events come back with this line.
    second = nullptr;
    const auto again = local.create(event_id, {}, "c");
    const auto and_again = local.create(event_id, {}, "d");
    EXPECT_TRUE((again.get() == places[0] && and_again.get() == places[1]) ||
                (again.get() == places[1] && and_again.get() == places[0]));
    local.send(again);
    // Nothing of the earlier use remains: the value 5 is missing from the line, and the other
    // event has no parent.
    EXPECT_EQ(log.text(), "409003E7 by c:\n");
    EXPECT_FALSE(and_again->parent());
}

TEST_F(Logging, AnswersATextForAnEvent)
{
    LocalLog local("$mine", 1);
    const auto event = local.create(event_id, {}, "a");
    event->attach("the text");
    char text[32];
    // The answer is the length without the closing zero. A buffer of one byte has room for that
    // zero alone.
    EXPECT_EQ(event->getText(text, sizeof text, "en"), 8);
    EXPECT_STREQ(text, "the text");
    char none[1] = {'x'};
    EXPECT_EQ(event->getText(none, 1, "en"), 0);
    EXPECT_EQ(none[0], '\0');
}

TEST(PopQueue, KeepsItsDummy)
{
    vorta::BaseNode dummy;
    vorta::BaseNode nodes[2];
    vorta::PopQueue queue(dummy);
    EXPECT_EQ(queue.pop(), nullptr);
    queue.push(nodes[0]);
    queue.push(nodes[1]);
    EXPECT_EQ(queue.count(), 2u);
    // The two calls may run in either order, so the test asks only that the nodes differ.
    EXPECT_NE(queue.pop(), queue.pop());
    EXPECT_EQ(queue.pop(), nullptr);
    EXPECT_EQ(queue.count(), 0u);
    // The dummy belongs to the caller. It is not counted, pop() does not hand it out, and
    // dispose() gives it back once.
    EXPECT_EQ(queue.dispose(), &dummy);
    EXPECT_EQ(queue.dispose(), nullptr);
}

// ---- assertions

TEST_F(Logging, ReportsAssertionsWholeAndPastTheLogger)
{
    plc.framework().remove("vorta.Com.Diag");
    const std::string expression(400, 'e');
    vorta::Assert::log(expression.c_str(), "f", 12);
    EXPECT_EQ(log.records().back().event_id, 0x80900415u);
    // All 400 characters arrive, although formatted texts end at 255.
    EXPECT_EQ(last_values(), Values{"f:12:" + expression});
    vorta::Assert::fail("e", nullptr, 12);
    // The test stands outside any cycle here, so this check is content and adds no record.
    vorta::Assert::logIfNotIdleContext("f", 7);
    EXPECT_EQ(log.records().size(), 1u);

    plc.start();
    plc.in_cycle(1, [] {
        vorta::Assert::logIfNotIdleContext("f", 7);
        // Both checks run inside a cycle, where the first one fails and this one holds, which
        // makes one record more.
        vorta::Assert::failIfNotCyclicContext("f", 8);
    });
    EXPECT_EQ(log.records().size(), 2u);
    EXPECT_EQ(last_values(), Values{"f:7:Expected call from idle context but was from cyclic context"});
}

} // namespace
