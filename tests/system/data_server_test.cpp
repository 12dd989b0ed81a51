// The data server in a whole controller, as display clients and components see it.

#include "view_client.h"
#include "view_object.h"

#include <gtest/gtest.h>

using namespace bench;
using namespace test_support;

namespace
{

class DataServer : public testing::Test
{
protected:
    DataServer()
    {
        plc.load({"VtServer"});
        plc.start();
        plc.run(600ms); // a new session may publish at once
        press.emplace(plc, "Press1");
    }
    ~DataServer() override
    {
        if (press)
            press->remove();
        press.reset();
    }

    Controller plc;
    std::optional<ViewObject> press;
};

} // namespace

TEST_F(DataServer, AnswersEachRequestAndThenTellsTheOutcome)
{
    press->getter("Pos", [](IDataSet& out) { out.node().key("x").value(1.5).key("n").value(7).endNode(); });
    ViewClient client(plc);
    EXPECT_EQ(client.ask(request(1, "setupSession", R"({"clientVersion":"1.0","userId":"op"})") +
                         subscribe("Press1") + write("Press1", "Get", "Pos")),
              success(1) + success(2) +
                  update(1, "Press1", "GetActiveState", R"(,"data":null,"response":"OK")") + success(3) +
                  update(2, "Press1", "Pos", R"(,"data":{"x":1.5,"n":7},"response":"Data")"));
    ViewClient stranger(plc);
    EXPECT_EQ(stranger.ask(write("Press1", "Get", "Pos")),
              success(3) + update(4, "Press1", "Pos", error("GetError", -1064236540, "Object is inactive")));
}
