// MC_KQ_Offset and MC_KQ_Phasing: shifts in time, with a master, or at a speed.

#include "gear/shifts/target_shift.h"

namespace motion_library::shift
{

namespace
{

// The class hands itself to TargetShift, whose functions it extends: a function of the same name
// here replaces the one of the base, and calls it by `Base::` where it is still needed.
template <ShiftOf which>
struct ShiftFunction : TargetShift<Shift_typ<which>, ShiftFunction<which>>
{
    using Block = Shift_typ<which>;
    using Base = TargetShift<Block, ShiftFunction>;

    static constexpr ShiftOf shift = which;
    static constexpr uint16_t id = generator_owner(which);

    static uint16_t generator_mode(const Block& block)
    {
        // Without this bit the rest can be compared with the plain values of `shift_mode`.
        // ModeLatch keeps the bit, because find_generator_master() decides by it.
        return block.ModeLatch & ~shift_mode::by_coupling_master;
    }

    static bool follows_master(const Block& block)
    {
        const uint16_t mode = generator_mode(block);
        return mode == shift_mode::with_master || mode == shift_mode::over_master_distance;
    }

    static uint16_t take_inputs(Block& block)
    {
        if (const uint16_t error = Base::take_common_inputs(block))
            return error;
        block.RelativeLatch = block.RelativeOutput;
        block.OutputReference = 0;
        block.RunsAtVelocity = false;
        // The second line admits by_coupling_master for an offset in the two modes that follow a
        // master. A phase has no such choice, since add_limits() always gives it the coupling's
        // master.
        const bool mode_exists =
            (block.ModeLatch >= shift_mode::in_time && block.ModeLatch <= shift_mode::at_velocity) ||
            (shift == ShiftOf::offset && follows_master(block));
        // A shift that is read from a parameter has no output since its start, so whole is the
        // last choice there.
        const uint8_t last_output =
            Base::by_parameter(block) ? shift_output::whole : shift_output::since_start;
        return mode_exists && block.RelativeLatch <= last_output ? 0 : error::input_parameter_invalid;
    }

    static void notice(Block& block, bool listens)
    {
        Base::note_start_edge(block, listens);
        edge::note(block.VelocityLatch, block.VelocityShift);
        // The edge is dropped where it has no meaning; otherwise it would wait and make watch()
        // ask for a run later.
        if (!listens || !Base::at_velocity(block) || Base::by_parameter(block))
            edge::take(block.VelocityLatch);
        block.ShiftDone = block.ShiftDone && !edge::waits(block.VelocityLatch);
    }

    static void add_sources(const Block& block, const DriveBlocks& blocks, ParameterList& list)
    {
        // The generator reads the user's parameter directly, so neither the speed variable nor the
        // sources of the base are wired.
        if (Base::by_parameter(block) && Base::at_velocity(block))
            return blocks.set(list, dfx::mpgen::parid_target_speed, block.ParIDLatch);
        Base::add_sources(block, blocks, list);
        if (!Base::by_parameter(block))
            blocks.set(list, dfx::mpgen::parid_target_speed, blocks(speed_variable));
    }

    static uint16_t add_limits(Block& block, const DriveBlocks& blocks, ParameterList& list, Request request,
                               const ModuloRecord& units, uint16_t& master_source)
    {
        GeneratorMaster master = {};
        if (follows_master(block)) {
            // The source stays as the caller set it unless the shift follows a master.
            const uint16_t mode = shift == ShiftOf::phase ? shift_mode::by_coupling_master : block.ModeLatch;
            if (const uint16_t error =
                    find_generator_master(block.AxisLatch, mode, units, block.MasterMaxVelocity, master))
                return error;
            blocks.set(list, dfx::mpgen::max_master_speed, master.max_speed);
            master_source = master.source;
        }
        blocks.set(list, dfx::mpgen::max_acceleration, to_drive_speed(units, block.Acceleration));
        // The limit is a magnitude; the sign of Velocity has no place in it.
        blocks.set(list, dfx::mpgen::max_speed, to_drive_speed(units, std::abs(block.Velocity)));
        Base::add_output(block, blocks, list);

        // A distance in this mode implies follows_master(), so master.units has been set above.
        // The distance is in the master's units, not in those of the shift.
        if (generator_mode(block) == shift_mode::over_master_distance &&
            (request == Request::start || Base::by_parameter(block))) {
            int32_t distance = 0;
            if (!to_drive_distance(*master.units, block.MasterDistance, distance))
                return error::input_parameter_invalid;
            blocks.set(list, dfx::mpgen::master_compensation_distance, distance);
        }
        return 0;
    }

    /// A shift that is started during another begins at that one's target.
    static void note_reference(Block& block, Request request)
    {
        // With a shift to 1000 under way and the output at 400, a new start takes 1000 as its
        // reference. Once the generator rests, the output itself is taken.
        if (request == Request::initialise)
            block.OutputReference = block.NextTarget;
        else if (request == Request::start)
            block.OutputReference =
                Base::status(block) > GeneratorStatus::at_rest ? block.Target : Base::output(block);
    }

    static void sent(Block& block, Request request)
    {
        // This reads the target of the previous shift and so has to come before take_target().
        if (block.RelativeLatch == shift_output::since_start)
            note_reference(block, request);
        Base::take_target(block, request);
        // Each other request that is sent ends the run, also stop_running, after which watch()
        // listens to StartShift again.
        block.RunsAtVelocity = request == Request::run;
        if (block.RunsAtVelocity) {
            edge::take(block.VelocityLatch);
            block.GeneratorPhase = shifting;
        }
    }

    static Request watch(Block& block)
    {
        // A new edge comes first, so it is served even while the generator already runs at a
        // speed.
        if (edge::waits(block.VelocityLatch))
            return Request::run;
        // VelocityShift works by its level here: the run lasts as long as it is set, and no start
        // or rest is looked at meanwhile.
        if (block.RunsAtVelocity)
            return block.VelocityShift ? Request::none : Request::stop_running;
        return Base::start_or_watch_rest(block);
    }

    static void run(Block& block)
    {
        Base::rest_edge(block, block.VelocityLatch, block.VelocityShift);
        // The reference is 0 unless RelativeOutput asks for the way since the start, as only then
        // does sent() change it.
        Base::run_and_show(block, block.OutputReference);
    }
};

} // namespace
} // namespace motion_library::shift

void MC_KQ_Offset(MC_KQ_Offset_typ* block)
{
    motion_library::shift::ShiftFunction<ShiftOf::offset>::run(*block);
}
void MC_KQ_Phasing(MC_KQ_Phasing_typ* block)
{
    motion_library::shift::ShiftFunction<ShiftOf::phase>::run(*block);
}
