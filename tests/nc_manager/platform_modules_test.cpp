// Modules of the controller, with the present set of module functions and with that of older controllers.

#include "core/runtime/platform_functions.h"
#include "core/runtime/platform_modules.h"
#include "network/drive_startup/system_module_image.h"

#include "bench/controller.h"
#include "clock_and_text.h"

#include <gtest/gtest.h>

#include <cstring>

using namespace nc_manager;

namespace
{

/// Table entry of older controllers.
struct TableEntry
{
    uint8_t reserved_0[4];
    uint8_t name[8];
    uint8_t reserved_12;
    char kind;
    uint8_t reserved_14[2];
    void* address;
    uint32_t size;
    uint8_t reserved_24[6];
    uint8_t version, revision;
};
std::vector<TableEntry> old_table;

Status get_table(uint32_t, uint32_t, void** start, uint32_t* count, uint32_t* size)
{
    *start = old_table.data();
    *count = static_cast<uint32_t>(old_table.size());
    *size = sizeof(TableEntry);
    return 0;
}

void* search_table(const char* name)
{
    for (TableEntry& entry : old_table) {
        char text[12];
        conv_kqstr2asc(entry.name, text);
        if (std::strcmp(text, name) == 0)
            return &entry;
    }
    return nullptr;
}

Status install(void*, uint32_t, uint16_t*, uint32_t*) { return 0; }

struct PlatformModules : testing::TestWithParam<bool>
{
    PlatformModules()
    {
        plc.add({.name = "map1", .nc_type = 28, .version = 0x1234, .sections = {{2, "first"}}});
        plc.add({.name = "texts", .nc_type = 13, .sections = {{2, "x"}}});
        plc.add({.name = "map2", .nc_type = 28, .owner = 144, .sections = {{2, "second"}}});
        plc.add({.name = "code", .kind = 'P', .raw = "no data"});
        if (GetParam())
            offer_old_set();
        EXPECT_FALSE(InitHxFunct(functions));
        EXPECT_EQ(functions.old_module_set, GetParam());
    }

    void offer_old_set()
    {
        old_table.clear();
        for (const char* name : {"map1", "texts", "map2", "code"}) {
            const auto* const module = plc.modules().find(name);
            TableEntry entry{
                .kind = name[0] == 'c' ? 'P' : 'F', .address = module->image, .size = module->size};
            conv_asc2kqstr(name, entry.name);
            entry.version = name == std::string("map1") ? 0x12 : 0x52;
            entry.revision = name == std::string("map1") ? 0x34 : 0x40;
            old_table.push_back(entry);
        }
        plc.hide("_moGetFirst");
        plc.replace("_SS_get_tab", reinterpret_cast<void*>(get_table));
        plc.replace("_MO_modul_search", reinterpret_cast<void*>(search_table));
        plc.replace("_KQ_install", reinterpret_cast<void*>(install));
    }

    std::vector<std::string> names(uint8_t owner)
    {
        std::vector<std::string> found;
        module_position position;
        nc_mod_props module;
        while (!search_next_nc_mod(functions, 28, owner, position, module))
            found.push_back(module.name);
        return found;
    }

    bench::Controller plc;
    HxFunct functions{};
};

/// A download that gets fewer bytes than it has asked for ends before anything is burnt.
TEST_P(PlatformModules, AreNotReadBeyondTheirEnd)
{
    const auto manager = std::make_unique<global_block>();
    manager->functions = functions;
    system_module module{};
    ASSERT_FALSE(open_system_module(*manager, "code", module));
    char bytes[20] = {};
    EXPECT_EQ(ncMoRead(*manager, module, bytes, 3, sizeof bytes), 4);
    EXPECT_STREQ(bytes, "data");
    EXPECT_EQ(ncMoRead(*manager, module, bytes, 8, 1), -1);
    EXPECT_EQ(ncMoRead(*manager, module, bytes, 0xFFFFFFFF, 2), -1);
    clear_ncsysmod_struct(*manager, module);
}

TEST_P(PlatformModules, AreFoundByNameAndByType)
{
    nc_mod_props module;
    get_ncmod_properties_by_name(functions, "map1", module);
    EXPECT_STREQ(module.name, "map1");
    EXPECT_EQ(module.version, 0x1234);
    EXPECT_EQ(module.kind, 'F');
    get_ncmod_properties_by_name(functions, "none", module);
    EXPECT_EQ(module.address, nullptr);

    EXPECT_EQ(names(0), (std::vector<std::string>{"map1", "map2"}));
    EXPECT_EQ(names(144), (std::vector<std::string>{"map2"}));
}

TEST_P(PlatformModules, TellWhyTheyCannotBeUsed)
{
    const struct
    {
        const char* name;
        uint8_t section;
        uint16_t code;
        uint32_t info;
    } cases[] = {{"none", 2, module_error::missing, 0},
                 {"code", 2, module_error::no_data_module, 0},
                 {"texts", 2, module_error::wrong_type, 28 << 8 | 13},
                 {"map1", 9, module_error::section_unreadable, 7102},
                 {"map1", 1, module_error::section_empty, 1}};
    for (const auto& test : cases) {
        nc_err_rec error{};
        void* section = nullptr;
        uint32_t length = 0;
        nc_mod_props module;
        EXPECT_TRUE(search_nc_mod(functions, test.name, 28, error, test.section, section, length, module));
        EXPECT_EQ(error.number, test.code) << test.name;
        EXPECT_EQ(error.info, test.info) << test.name;
    }
}

INSTANTIATE_TEST_SUITE_P(Functions, PlatformModules, testing::Bool(),
                         [](const auto& info) { return info.param ? "Old" : "New"; });

TEST(PlatformFunctions, AreReportedWhenNeitherSetIsComplete)
{
    bench::Controller plc;
    plc.hide("_moGetFirst");
    plc.hide("_moDetach");
    plc.replace("_SS_get_tab", reinterpret_cast<void*>(get_table));
    HxFunct functions{};
    EXPECT_TRUE(InitHxFunct(functions));
    const uint32_t new_mask = 1u << 0 | 1u << 9;
    const uint32_t old_mask = 1u << 0 | 1u << 2;
    EXPECT_EQ(plc.logbook().entries().size(), 4u);
    EXPECT_TRUE(plc.logbook().has(10760, new_mask, "\"_moGetFirst\" (see info)"));
    EXPECT_TRUE(plc.logbook().has(10760, new_mask, "\"_moDetach\" (see info)"));
    EXPECT_TRUE(plc.logbook().has(10760, old_mask, "\"_KQ_install\" (see info)"));
    EXPECT_TRUE(plc.logbook().has(10760, old_mask, "\"_MO_modul_search\" (see info)"));
}

} // namespace
