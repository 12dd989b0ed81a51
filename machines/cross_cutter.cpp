// A knife drum cuts a web into products. It runs with the web while it cuts and catches up in between. After every fifth cut
// the length changes between 2000 and 1500 units, without a stop.
#include "machine_run.h"
#include "motion_blocks.h"
#include "powered_axis.h"

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    bench::Controller plc;
    PoweredAxis web(plc, "gWeb");
    PoweredAxis knife(plc, "gKnife", {.attributes = R"(PLCopen_ModPos="3600,1")"}); // 3600 units are one turn
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    MC_KQ_CrossCutterControl_typ cutter{.Master = &web.axis,
                                        .Slave = &knife.axis,
                                        .SyncMasterDistance = 400,
                                        .SyncSlaveDistance = 360,
                                        .MasterMaxVelocity = 1000,
                                        .Signal = true};
    MC_MoveVelocity_typ feed{.Axis = &web.axis, .Velocity = 1000, .Acceleration = 2000, .Deceleration = 2000};
    int cut_at = 0, product = 0;

    plc.program(2, [&] {
        const float length = cutter.CutCount / 5 % 2 == 0 ? 2000 : 1500;
        cutter.Update = cutter.Active && length != cutter.ProductLength;
        cutter.ProductLength = length;
        const bool web_ready = web.process();
        cutter.Enable = knife.process() && web_ready;
        plc.call(cutter);
        feed.Execute = cutter.Active;
        plc.call(feed);

        if (cutter.OutOfCut && cutter.LatchedPosition != cut_at) { // `OutOfCut` is TRUE in the material
            product = cutter.LatchedPosition - cut_at;
            cut_at = cutter.LatchedPosition;
        }
    });

    plc.start();
    run.show(plc, [&] {
        std::printf("web %7d   knife %4d   cuts %u   last product %4d", web.position(),
                    knife.position() % 3600, unsigned(cutter.CutCount), product);
    });
}
