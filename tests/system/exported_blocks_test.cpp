// Every block that a user program can name is there.

#include "bench/controller.h"
#include "library_blocks.h"

#include <gtest/gtest.h>

TEST(ExportedBlocks, TheMotionLibraryHasAllOfItsTable)
{
    bench::Controller plc;
    plc.load({"DRX40MAN", "DRX40_MC"});
    plc.start();
    const std::vector<std::string> names = library_block_names();
    EXPECT_EQ(names.size(), 137u);
    for (const std::string& name : names)
        EXPECT_NO_THROW(plc.function<void(void*)>("DRX40_MC", name.c_str())) << name;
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
