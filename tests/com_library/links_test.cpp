// The function and the two blocks that wire components together.

#include "com_library_test.h"

using namespace test_support;

namespace
{

// Sets up the tree Machine with Axis1 below it. The tests change it through the link function or
// the link block and read the result back with parent_of.
class ComLinks : public ComLibraryTest
{
protected:
    uint32_t link(VtComIdentType* parent, VtComIdentType* child)
    {
        // Looks the function up by name in the loaded module, with the type of its declaration, so
        // the call goes through the module's export.
        return plc.function<decltype(VtComLink)>("VtCom", "VtComLink")(parent, child);
    }

    VtComIdentType main{com_parent::main_registry, 0};
    VtComIdentType machine = link_to(component("Machine"));
    VtComIdentType axis = link_to(component("Axis1", "Machine"));
    // A flag set here makes the next such step of the factory fail and is used up by it; a flag
    // that is still TRUE shows that the step was not tried.
    platform::TreeRefusals& refuse_next = framework.factory().refuse_next();
};

TEST_F(ComLinks, RefusesBadLinksAndLeavesTheTreeAlone)
{
    VtComIdentType none{0, 0};
    // The check is right, since 1000 ^ 0x5A5A5A5A = 0x5A5A59B2, so only the address itself can be
    // the reason for the refusal.
    VtComIdentType low{1000, 0x5A5A59B2};
    // An address is not equal to itself ^ 0x5A5A5A5A, so this check cannot match.
    VtComIdentType corrupt{machine.address, machine.address};
    VtComIdentType deleted = link_to_deleted_component();
    const struct
    {
        const char* name;
        VtComIdentType* parent;
        VtComIdentType* child;
        uint32_t status;
    } cases[] = {
        {"parent NULL", nullptr, &axis, 0xC09005E0},     {"no parent", &none, &axis, 0xC09005E0},
        {"parent too low", &low, &axis, 0xC0910003},     {"parent corrupt", &corrupt, &axis, 0xC0910005},
        {"parent deleted", &deleted, &axis, 0xC0910001}, {"child NULL", &main, nullptr, 0xC0910002},
        {"child too low", &main, &low, 0xC0910003},      {"child corrupt", &main, &corrupt, 0xC0910005},
        {"child deleted", &main, &deleted, 0xC0910001},
    };
    for (const auto& tried : cases)
        EXPECT_EQ(link(tried.parent, tried.child), tried.status) << tried.name;

    // An empty child has to be made by the factory, so without that service the link fails.
    framework.remove("vorta.Com.Factory");
    EXPECT_EQ(link(&main, &none), 0xC0910001);
    framework.remove("vorta.Com.Main");
    EXPECT_EQ(link(&main, &axis), 0xC0910001);
    EXPECT_EQ(parent_of("Axis1"), "Machine");
    EXPECT_EQ(take_log(), "");
}

TEST_F(ComLinks, MakesAComponentForAnEmptyLinkAndThenLeavesItWhereItIs)
{
    VtComIdentType child{};
    struct VtComLinkToParent block = {.Parent = main, .VtLink = &child};
    call(block);
    ASSERT_EQ(block.StatusID, 0);
    // The check of a link is its address ^ 0x5A5A5A5A, the rule by which corrupt links are found.
    EXPECT_EQ(child.check, child.address ^ 0x5A5A5A5A);
    EXPECT_EQ(block.VtLinkOut.address, child.address);
    EXPECT_EQ(block.VtLinkOut.check, child.check);
    const std::string name = reinterpret_cast<vorta::IRegistry*>(child.address)->getInstanceName();
    EXPECT_EQ(parent_of(name), "vorta.Com.Main");

    // The parent is already the right one, so a repeated call must succeed even though both steps
    // would be refused.
    refuse_next = {.attach = true, .detach = true};
    call(block);
    EXPECT_EQ(block.StatusID, 0);
    EXPECT_TRUE(refuse_next.attach && refuse_next.detach); // neither was asked for
    refuse_next = {};

    // For the predefined parents the check does not matter: 77 is accepted here as 0 was for the
    // main one.
    block.Parent = {com_parent::default_registry, 77};
    call(block);
    EXPECT_EQ(parent_of(name), "vorta.Com.Default");
    block.Parent = axis;
    call(block);
    EXPECT_EQ(parent_of(name), "Axis1");

    block.VtLink = nullptr;
    call(block);
    EXPECT_EQ(block.StatusID, vtCOM_ERR_VTLINK_NULL);
    EXPECT_EQ(block.VtLinkOut.address | block.VtLinkOut.check, 0u);
}

TEST_F(ComLinks, LogsWhatTheTreeRefuses)
{
    // The number is 0xC09003F3 read as a signed 32-bit value: 3230663667 - 4294967296 =
    // -1064303629. It is the factory's status, while the function itself returns C0910100.
    const std::string refused = "C0910100 by vorta.Com: -1064303629, ";
    refuse_next.detach = true;
    EXPECT_EQ(link(&main, &axis), 0xC0910100);
    EXPECT_EQ(parent_of("Axis1"), "Machine");
    EXPECT_EQ(take_log(), refused + "Axis1, vorta.Com.Main\n");

    EXPECT_EQ(link(&axis, &machine), 0xC0910100); // that would be a circle
    EXPECT_EQ(take_log(), refused + "Machine, Axis1\n");

    // A move detaches first and attaches then. When the second step fails the first is not undone,
    // and Axis1 is left without a parent.
    refuse_next.attach = true;
    EXPECT_EQ(link(&main, &axis), 0xC0910100);
    EXPECT_EQ(parent_of("Axis1"), "no parent");
    take_log();

    VtComIdentType fresh{};
    refuse_next.attach = true;
    EXPECT_EQ(link(&main, &fresh), 0xC09003F3); // the factory's own status
    EXPECT_EQ(fresh.address, 0u);
    EXPECT_EQ(take_log(), "");
}

TEST_F(ComLinks, FindsAComponentOnceForEachEdge)
{
    // Execute is TRUE from the start, and the very first call counts that as an edge.
    struct VtComGetLink block = {.ComponentName = "nobody", .Execute = true};
    call(block);
    EXPECT_TRUE(block.Error && block.Done);
    EXPECT_EQ(block.StatusID, vtCOM_ERR_COMPONENT_NOT_FOUND);

    // Makes a full edge and checks on the way that the call with Execute FALSE clears the outputs.
    const auto next_edge = [&](const char* name) {
        block.Execute = false;
        call(block);
        EXPECT_FALSE(block.Error || block.Done || block.StatusID || block.VtLink.address ||
                     block.VtLink.check);
        block.ComponentName = name;
        block.Execute = true;
        call(block);
        return block.StatusID;
    };
    // The name is good now, but without a new edge the block keeps its old error.
    block.ComponentName = "Axis1";
    call(block);
    EXPECT_TRUE(block.Error);
    EXPECT_EQ(next_edge("Axis1"), 0);
    EXPECT_TRUE(block.Done && !block.Error);
    EXPECT_EQ(block.VtLink.address, axis.address);
    EXPECT_EQ(block.VtLink.check, axis.check);

    EXPECT_EQ(next_edge(nullptr), vtCOM_ERR_COMPONENT_NOT_FOUND);
    framework.remove("vorta.Com.Factory");
    EXPECT_EQ(next_edge("Axis1"), vtCOM_ERR_ACTIVATION);
}

} // namespace
