// The controller computes a cam from four sections and downloads it. A ram then follows it: once in each turn of the main
// shaft it goes out by 1000 units, waits, comes back and waits again.
#include "machine_run.h"
#include "motion_blocks.h"
#include "powered_axis.h"

namespace
{

constexpr uint8_t cam_number = 1;

// Each law shapes the stretch from its own point to the next: modified sine carries the ram from 0
// to 1000 while the shaft goes from 0 to 1200. First and last slave values are equal, so the
// periodic cam repeats without a jump.
constexpr CamSectionPoint sections[] = {
    {.master = 0, .slave = 0, .law = CamSectionLaw::modified_sine},
    {.master = 1200, .slave = 1000, .law = CamSectionLaw::straight_line},
    {.master = 1800, .slave = 1000, .law = CamSectionLaw::fifth_order_polynomial},
    {.master = 3000, .slave = 0, .law = CamSectionLaw::straight_line},
    {.master = 3600, .slave = 0, .law = CamSectionLaw::end_of_list},
};

} // namespace

int main(int argc, char** argv)
{
    const MachineRun run(argc, argv);
    bench::Controller plc;
    PoweredAxis shaft(plc, "gShaft", {.attributes = R"(PLCopen_ModPos="3600,1")"}); // a period of 3600 units
    PoweredAxis ram(plc, "gRam");
    plc.load({"DRX40MAN", "DRX40PXC", "DRX40_MC"});

    // `calculate` fills this and `download` reads it by address, so it must outlive the cyclic
    // calls.
    CamProfile_typ cam{};
    MC_KQ_CalcCamFromSections_typ calculate{
        .SectionsAddress = sections, .DataAddress = &cam.head, .Execute = true};
    MC_KQ_DownloadCamProfileData_typ download{
        .Axis = &ram.axis, .DataAddress = &cam.head, .Index = cam_number, .Periodic = true};
    MC_CamIn_typ follow{.Master = &shaft.axis,
                        .Slave = &ram.axis,
                        .MasterScaling = 1,
                        .SlaveScaling = 1,
                        .StartMode = cam_in_start::within_cam,
                        .CamTableID = cam_number};
    // At 900 units per second a turn of 3600 takes 4 s.
    MC_MoveVelocity_typ turn{
        .Axis = &shaft.axis, .Velocity = 900, .Acceleration = 2000, .Deceleration = 2000};
    int strokes = 0;

    // Each block starts on the result of the one before, so the shaft turns only once the ram is
    // coupled.
    plc.program(2, [&] {
        plc.call(calculate);
        // `process()` stands left of `&&` because it must run in every cycle, even before `Done`.
        download.Execute = ram.process() && calculate.Done;
        plc.call(download);
        follow.Execute = shaft.process() && download.Done;
        plc.call(follow);
        turn.Execute = follow.InSync;
        plc.call(turn);
        strokes += follow.EndOfProfile;
    });

    plc.start();
    // The bar has one sign per 40 units, 25 at full stroke.
    run.show(plc, [&] {
        std::printf("shaft %4d   strokes %d   ram %4d  %s", shaft.position() % 3600, strokes, ram.position(),
                    std::string(std::abs(ram.position()) / 40, '=').c_str());
    });
}
