// Modules of different makers call each other through tables of virtual functions: a function that changes its place
// would make them call something else.

#include "configuration.h"
#include "data_document.h"
#include "diagnostics.h"
#include "display_and_text.h"
#include "registry.h"
#include "small_services.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace vorta;

namespace
{

/// Place in the table of virtual functions. A pointer to such a member holds its offset; x86 adds 1 to tell it from an
/// address.
template <class Function>
uintptr_t slot(Function function)
{
    uintptr_t offset = 0;
    static_assert(sizeof function == 2 * sizeof offset);
    // Copied as bytes because a member pointer cannot be cast to a number. It consists of two
    // words, and the first one is the offset in bytes for a virtual function. With pointers of 8
    // bytes place 9 reads as 9 * 8 + 1 = 73, and the division by 8 drops the 1. For a function
    // that is not virtual the word would be an address and the result meaningless.
    std::memcpy(&offset, &function, sizeof offset);
    return offset / sizeof(void*);
}

TEST(Interfaces, KeepTheOrderOfTheirFunctions)
{
    using KQ::IAbstractService;
    // Places count from 0. A function added or removed ahead of a checked one moves it, so a check
    // also covers the number of functions before it.
    EXPECT_EQ(slot(&IAbstractService::release), 1u);
    EXPECT_EQ(slot(&IAbstractService::getClassification), 4u);
    EXPECT_EQ(slot(&IAbstractService::dumpInfo), 7u);
    EXPECT_EQ(slot(&IService::remove), 8u);
    EXPECT_EQ(slot(&ILibraryService::reinitialize), 12u);
    // A virtual destructor takes two places in such a table, so adding one at the front would move
    // what follows by two.
    EXPECT_EQ(slot(&IServiceCallback::onService), 2u);
    EXPECT_EQ(slot(&IServiceRef::assign), 3u);
    EXPECT_EQ(slot(&IFunction::execute), 2u);
    EXPECT_EQ(slot(&IAsyncResult::aborted), 5u);

    // A derived interface continues the table of its first base. A function added to a base
    // therefore shifts the new functions of the interfaces derived from it, and several of these
    // lines would fail together.
    EXPECT_EQ(slot(&IServiceRegistry::findService), 9u);
    EXPECT_EQ(slot(&IComService::executeAsync), 11u);
    EXPECT_EQ(slot(&IComService::createDump), 13u);
    EXPECT_EQ(slot(&IComService::bindService), 17u);
    EXPECT_EQ(slot(&IComService::linkMask), 22u);
    EXPECT_EQ(slot(&IRegistry::attachChild), 13u);
    EXPECT_EQ(slot(&IRegistry::detachChild), 15u);
    EXPECT_EQ(slot(&IRegistry::findChild), 18u);
    EXPECT_EQ(slot(&IRegistryFactory::createLinkedRegistry), 14u);

    EXPECT_EQ(slot(&IDisplayService::formatDatapoint), 11u);
    EXPECT_EQ(slot(&IDisplayService::convertDatapoint), 13u);
    EXPECT_EQ(slot(&ITextService::formatText), 12u);
    EXPECT_EQ(slot(&ITextService::formatTextWithArguments), 14u);
    EXPECT_EQ(slot(&ITextObserver::onText), 2u);

    using LogEvent = IDiagnosticService::LogEvent;
    EXPECT_EQ(slot(&IDiagnosticService::sendEvent), 12u);
    EXPECT_EQ(slot(&EventHead::dispose), 2u);
    EXPECT_EQ(slot(&Event::finish), 5u);
    // attach is overloaded, so its type has to be spelled out to choose one. The overloads have
    // places of their own, 6 for the number and 9 for the text.
    EXPECT_EQ(slot<long (LogEvent::*)(long)>(&LogEvent::attach), 6u);
    EXPECT_EQ(slot<long (LogEvent::*)(const char*)>(&LogEvent::attach), 9u);
    EXPECT_EQ(slot(&LogEvent::getText), 14u);
    // The same name stands at place 1 in IAbstractService: the place depends on the interface and
    // not on the name.
    EXPECT_EQ(slot(&LogEvent::release), 18u);
    EXPECT_EQ(slot(&IEventService::unsubscribe), 12u);
    EXPECT_EQ(slot(&IEventSubscriber::executeEvent), 2u);

    EXPECT_EQ(slot(&IConfigService::openAccessor), 18u);
    EXPECT_EQ(slot(&IConfigService::closeAccessor), 20u);
    EXPECT_EQ(slot(&IConfigService::registerPattern), 22u);
    EXPECT_EQ(slot(&IConfigService::exportConfig), 24u);
    // The accessor has a table of its own, so its places are independent of those of
    // IConfigService.
    EXPECT_EQ(slot(&IConfigAccessor::eraseGroup), 5u);
    EXPECT_EQ(slot(&IConfigAccessor::beginGroup), 10u);
    EXPECT_EQ(slot(&IConfigAccessor::setUInt), 14u);
    EXPECT_EQ(slot(&IConfigAccessor::setString), 16u);

    EXPECT_EQ(slot(&IDataService::createDocument), 12u);
    EXPECT_EQ(slot(&IDataDocument::load), 3u);
    EXPECT_EQ(slot(&IDataDocument::save), 6u);
    EXPECT_EQ(slot(&IDataDocument::root), 11u);
    EXPECT_EQ(slot(&IDataNode::hasData), 6u);
    EXPECT_EQ(slot(&IDataNode::accept), 8u);
    EXPECT_EQ(slot(&IDataNode::exists), 10u);
    EXPECT_EQ(slot(&IDataNode::intAttribute), 13u);
    // Here too the signature picks one of several functions with the same name.
    EXPECT_EQ(slot<long (IDataNode::*)(const char*, unsigned long)>(&IDataNode::attribute), 21u);
    EXPECT_EQ(slot(&IDataNode::beginNode), 25u);
    EXPECT_EQ(slot(&IDataVisitor::value), 4u);

    EXPECT_EQ(slot(&ITechnologyPackageService::unregisterLibrary), 15u);
    EXPECT_EQ(slot(&IPVNameService::getPVName), 11u);
    EXPECT_EQ(slot(&IFaceplateService::registerFaceplate), 11u);
    EXPECT_EQ(slot(&IFaceplateService::addConnection), 17u);
    // Two checks far apart in one table narrow a change down: if writeBool moves while writeError
    // stays, the change lies between 19 and 27.
    EXPECT_EQ(slot(&IFaceplateService::writeError), 19u);
    EXPECT_EQ(slot(&IFaceplateService::writeBool), 27u);
}

} // namespace
