// The blocks that compute and read cam profiles. Each checks its inputs and calls the mathematics, all in one call.

#include "cam/profiles/cam_objects.h"
#include "cam/profiles/descriptions.h"
#include "cam/profiles/evaluation.h"
#include "cam/profiles/interpolation.h"
#include "cam/profiles/polynomials.h"
#include "cam/profiles/sections.h"
#include "frame/block_frame.h"

#include "cam_calculation.h"
#include "function_block_ids.h"

namespace motion_library
{
namespace
{

/// Runs a block whose work is one function that returns 0 or an error.
template <class Block>
void run_calculation(Block& block, uint16_t fb_id, uint16_t (*calculate)(Block&))
{
    // The axis may be left out because these calculations need it at most for its units; the two
    // conversions below then pass a position on as it is.
    run_block(block, {.fb_id = fb_id, .axis_input = AxisInput::optional},
              [calculate](BlockCall<Block>& call, Block&) {
                  const uint16_t failure = calculate(call.block);
                  return failure != 0 ? call.fail(failure) : call.done();
              });
}

// Block inputs are in the user's units, while a profile counts in those of the drive. With 1000
// units, 2.5 becomes 2500.
float to_drive_units(const DRX40AXIS_typ* axis, float position)
{
    return axis != nullptr ? position * static_cast<float>(object_of(axis).modulo.units) : position;
}

// Is the way back, by the stored reciprocal instead of a division: with 1000 units, 2500 becomes
// 2.5, up to the rounding of a float.
float to_user_units(const DRX40AXIS_typ* axis, float position)
{
    return axis != nullptr ? position * object_of(axis).modulo.reciprocal : position;
}

/// Checks what the two blocks that read a cam have in common, and gives the profile.
template <class Block>
uint16_t find_profile(const Block& block, const DRX40AXIS_typ* master, float master_position,
                      const CamProfileData*& profile)
{
    uint16_t failure = 0;
    // A missing master is accepted, but one that is given must be valid, and its error number goes
    // out unchanged.
    if (master != nullptr && !axisValid(master, nullptr, failure))
        return failure;
    // The comparison is negated so that a position that is no number fails as well; "less than 0"
    // would be false for it and let it through.
    if (!(master_position >= 0) || block.MasterFactor == 0)
        return error::input_parameter_invalid;
    // A name outranks the address: the lookup replaces the pointer when it finds the object. The
    // address counts only while the name is empty.
    profile = block.DataAddress;
    return block.DataObjectName[0] != '\0' ? getCamProfileDataAddress(block.DataObjectName, profile) : 0;
}

// Master and slave may have different units, so the position goes in by those of the master and
// the result comes out by those of the slave.
uint16_t find_slave_position(MC_KQ_GetCamSlavePosition_typ& block)
{
    const DRX40AXIS_typ* const master = block.Master;
    const CamProfileData* profile = nullptr;
    if (const uint16_t failure = find_profile(block, master, block.MasterPosition, profile))
        return failure;
    float position = 0;
    const uint16_t failure = camSlavePosition(profile, to_drive_units(master, block.MasterPosition),
                                              block.MasterFactor, block.SlaveFactor, position);
    // This also runs after a failed evaluation. The exported function clears the output again
    // whenever the block is not done.
    block.SlavePosition = to_user_units(block.SlaveLatch, position);
    return failure;
}

// Inverts the lookup above. A cam can pass the same slave position at several master positions, so
// the evaluation also gets a start position. Only that one is held to be at least 0; the slave
// position is not checked here.
uint16_t find_master_position(MC_KQ_GetCamMasterPosition_typ& block)
{
    const DRX40AXIS_typ* const master = block.Master;
    const CamProfileData* profile = nullptr;
    if (const uint16_t failure = find_profile(block, master, block.StartMasterPosition, profile))
        return failure;
    float position = 0;
    const uint16_t failure = camMasterPosition(profile, to_drive_units(master, block.StartMasterPosition),
                                               to_drive_units(block.SlaveLatch, block.SlavePosition),
                                               block.MasterFactor, block.SlaveFactor, position);
    block.MasterPosition = to_user_units(master, position);
    return failure;
}

uint16_t cam_from_sections(MC_KQ_CalcCamFromSections_typ& block)
{
    if (block.SectionsAddress == nullptr || block.DataAddress == nullptr)
        return error::data_address_invalid;
    const SectionResult result = CalculateCamFromSections(block.SectionsAddress, *block.DataAddress);
    // The index is handed out even when the calculation fails, because it goes with the error.
    block.SectionIndex = result.index;
    return result.error;
}

/// Finds a cam that is to be described. A value in it that is no number would go into the description.
uint16_t find_described_cam(const char* name, const CamProfileData*& profile)
{
    if (const uint16_t failure = getCamProfileDataAddress(name, profile))
        return failure;
    return has_finite_polynomials(*profile) ? 0 : error::input_parameter_invalid;
}

uint16_t sections_from_cam(MC_KQ_CalcSectionsFromCam_typ& block)
{
    if (block.SectionsAddress == nullptr)
        return error::data_address_invalid;
    const CamProfileData* profile = nullptr;
    if (const uint16_t failure = find_described_cam(block.DataObjectName, profile))
        return failure;
    // The user's sections are written only after the cam has been found and its polynomials have
    // proved finite, so those failures leave them untouched.
    describe_as_sections(*profile, block.SectionsAddress);
    return 0;
}

// Master positions are optional, slave points are not. Without master positions their check is
// skipped and the null pointer goes on to the description.
uint16_t points_from_cam(MC_KQ_CalcPointsFromCam_typ& block)
{
    constexpr size_t fewest_points = 3;
    const float* const masters = block.MasterPointsAddress;
    if (block.SlavePointsAddress == nullptr)
        return error::data_address_invalid;
    const std::span slaves(block.SlavePointsAddress, block.NumberOfPoints);
    if (slaves.size() < fewest_points)
        return error::input_parameter_invalid;
    // One count serves both arrays: with five slave points, five master positions are read. They
    // are checked before the cam is looked up, so a bad position is reported even if the name is
    // wrong too.
    if (const uint16_t failure = masters != nullptr ? check_sample_positions({masters, slaves.size()}) : 0)
        return failure;

    const CamProfileData* profile = nullptr;
    if (const uint16_t failure = find_described_cam(block.DataObjectName, profile))
        return failure;
    if (const uint16_t failure = describe_as_points(*profile, masters, slaves))
        return failure;
    // The options are derived from the profile only once the points have been written. With points
    // and options together the cam can be handed to the block that computes one from points.
    block.Options = spline_options_of(*profile);
    return 0;
}

/// The only one of them that may have to wait, for the equation area.
Step cam_from_points(BlockCall<MC_KQ_CalcCamFromPoints_typ>& call, MC_KQ_CalcCamFromPoints_typ& block)
{
    // Must differ from the idle state, or a call that resumes after waiting would latch the
    // options again.
    constexpr uint8_t waiting_for_equations = 1;
    if (p_mc_list == nullptr)
        return call.fail(error::initialization_failed);
    if (block.SlavePointsAddress == nullptr || block.DataAddress == nullptr)
        return call.fail(error::data_address_invalid);
    // The options are taken once, at the start, so changing them during the wait has no effect.
    // The addresses and the number of points are not latched: each call reads them anew, and they
    // have to stay valid until the block has finished.
    if (block.State == idle_state)
        block.OptionsLatch = block.Options;

    // The calculation takes the lock as an argument, which ties its use of the equation area to
    // holding it. When another caller has the area, the block tries again in a later call instead
    // of failing.
    const EquationLock lock;
    if (!lock)
        return call.go(waiting_for_equations, Step::wait);
    const uint16_t failure =
        CalculateCamFromPoints(lock, block.MasterPointsAddress, block.SlavePointsAddress,
                               block.NumberOfPoints, block.OptionsLatch, *block.DataAddress);
    return failure != 0 ? call.fail(failure) : call.done();
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_GetCamSlavePosition(MC_KQ_GetCamSlavePosition_typ* block)
{
    run_calculation(*block, fb_id::MC_KQ_GetCamSlavePosition, find_slave_position);
    // Applies to a failed block as well as an idle one, so a position from an earlier call cannot
    // be mistaken for a result.
    if (!block->Done)
        block->SlavePosition = 0;
}

void MC_KQ_GetCamMasterPosition(MC_KQ_GetCamMasterPosition_typ* block)
{
    run_calculation(*block, fb_id::MC_KQ_GetCamMasterPosition, find_master_position);
    if (!block->Done)
        block->MasterPosition = 0;
}

void MC_KQ_CalcCamFromSections(MC_KQ_CalcCamFromSections_typ* block)
{
    run_calculation(*block, fb_id::MC_KQ_CalcCamFromSections, cam_from_sections);
    // Unlike the other outputs this one belongs to the failure, so it is kept while the error is
    // shown and is 0 otherwise.
    if (!block->Error)
        block->SectionIndex = 0;
}

void MC_KQ_CalcCamFromPoints(MC_KQ_CalcCamFromPoints_typ* block)
{
    // Goes to the frame directly, since a function that returns just 0 or an error has no way to
    // ask for another call.
    run_block(*block, {.fb_id = fb_id::MC_KQ_CalcCamFromPoints}, cam_from_points);
}

void MC_KQ_CalcSectionsFromCam(MC_KQ_CalcSectionsFromCam_typ* block)
{
    run_calculation(*block, fb_id::MC_KQ_CalcSectionsFromCam, sections_from_cam);
}

void MC_KQ_CalcPointsFromCam(MC_KQ_CalcPointsFromCam_typ* block)
{
    run_calculation(*block, fb_id::MC_KQ_CalcPointsFromCam, points_from_cam);
    // Empties the options unless they describe points that this block has delivered.
    if (!block->Done)
        block->Options = {};
}
