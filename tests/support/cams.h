/// Cam profiles for tests in a whole controller: made by hand, kept as data objects, and downloaded.
#pragma once

#include "bench/controller.h"
#include "cam_download.h"
#include "data_module.h"

#include <algorithm>
#include <initializer_list>
#include <string>

inline CamProfile_typ cam_of(uint32_t master_period, int32_t slave_period,
                             std::initializer_list<CamProfilePolynomial> pieces)
{
    CamProfile_typ cam = {{master_period, slave_period, uint32_t(pieces.size())}};
    std::ranges::copy(pieces, cam.polynomial);
    return cam;
}

inline CamProfile_typ line_cam(uint32_t master_period, int32_t slave_period)
{
    return cam_of(master_period, slave_period,
                  {{{0, float(slave_period) / master_period}, float(master_period)}});
}

inline std::string bytes_of_cam(const CamProfile_typ& cam)
{
    return {reinterpret_cast<const char*>(&cam),
            sizeof cam.head + cam.head.polynomial_count * sizeof cam.polynomial[0]};
}

inline void add_cam_object(bench::Controller& plc, const std::string& name, const CamProfile_typ& cam)
{
    plc.add({.name = name, .nc_type = data_module_type::cam_data, .sections = {{2, bytes_of_cam(cam)}}});
}

/// Calls a block with `Execute` until it has a result, which it goes on showing. Returns its error, or 0xFFFF for none.
template <class Block>
uint16_t execute_to_result(bench::Controller& plc, Block& block)
{
    block.Execute = false;
    const int program = plc.program(2, [&] { plc.call(block); });
    plc.run_until([&] { return !block.Done && !block.Error; }, std::chrono::seconds(1));
    block.Execute = true;
    const bool ended = plc.run_until([&] { return block.Done || block.Error; }, std::chrono::seconds(60));
    plc.end_program(program);
    return ended ? block.ErrorID : 0xFFFF;
}

/// Returns 0 or the error of the download.
inline uint16_t download_cam(bench::Controller& plc, DRX40AXIS_typ& axis, uint16_t index,
                             const CamProfile_typ& cam, bool periodic = false)
{
    MC_KQ_DownloadCamProfileData_typ block{
        .Axis = &axis, .DataAddress = &cam.head, .Index = index, .Periodic = periodic};
    return execute_to_result(plc, block);
}
