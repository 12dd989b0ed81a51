// Every block that a user program can name is there.

#include "bench/controller.h"
#include "function_block_names.h"

#include <gtest/gtest.h>

TEST(ExportedBlocks, TheMotionLibraryHasAllOfItsTable)
{
    bench::Controller plc;
    plc.load({"DRX40MAN", "DRX40_MC"});
    plc.start();
    // The loop follows the shared table, so a name added there is looked up here as well. A lookup
    // that throws fails with its name, and the loop goes on to the rest.
    for (const char* name : function_block_names)
        EXPECT_NO_THROW(plc.function<void(void*)>("DRX40_MC", name)) << name;
}

TEST(ExportedBlocks, TheComponentLibraryHasItsSix)
{
    bench::Controller plc;
    plc.load({"VtCom"});
    plc.start();
    for (const char* name : {"VtComLink", "VtComLinkToParent", "VtComGetLink", "VtComConfigManager",
                             "VtComDump", "VtComLoggerUI"})
        EXPECT_NO_THROW(plc.function<void(void*)>("VtCom", name)) << name;
}
