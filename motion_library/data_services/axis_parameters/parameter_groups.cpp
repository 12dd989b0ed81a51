// Sending, saving and loading the parameters of the axis structure. The manager does the work; the four blocks differ in
// what they ask of it, and in what the library has to take over afterwards.

#include "axis_parameters.h"

#include "frame/axis_request.h"
#include "frame/block_frame.h"
#include "frame/text_fields.h"

#include "function_block_ids.h"

#include <algorithm>
#include <cstddef>

namespace motion_library
{

namespace
{

// The two states between the frame's idle_state and done_state: the command is yet to be accepted,
// or its answer is awaited.
constexpr uint8_t sending = 1;
constexpr uint8_t waiting = 2;

/// What a command changes in the drive that the library keeps a copy of, as bits.
enum Copies : uint8_t
{
    no_copy = 0,
    of_limits = 0x1,
    of_basis_move = 0x2,
    of_trigger_stop = 0x4
};

// One command to the manager, with what has to hold before it and what has to be copied after it.
// The defaults suit the rows of `subjects`; the commands for the whole axis override the error,
// and those for data objects the action too.
struct AxisCommand
{
    uint16_t subject;
    size_t done_byte;    ///< offset in the axis structure
    uint32_t conditions; ///< of `check`
    uint8_t copies = no_copy;
    uint16_t error = error::data_initialization_failed;
    uint16_t action = ncINIT;
};

// An offset instead of a pointer lets the constant tables serve every axis; `done_byte` adds it to
// the address of the axis at hand.
#define DONE(member) offsetof(DRX40AXIS_typ, member)

constexpr uint32_t at_rest_and_off = check::controller_off | check::no_movement;

// clang-format off
constexpr AxisCommand subjects[] = {
    {axis_subject::limits,         DONE(limits.init_done),         check::no_movement, of_limits},
    {axis_subject::all,            DONE(global_init_done),         at_rest_and_off,    of_limits | of_basis_move},
    {axis_subject::digital_inputs, DONE(digital_inputs.init_done), check::not_virtual | at_rest_and_off},
    {axis_subject::encoder,        DONE(encoder.init_done),        check::not_virtual | at_rest_and_off},
    {axis_subject::controller,     DONE(controller.init_done),     check::not_virtual},
    {axis_subject::homing,         DONE(homing.init_done),         check::not_virtual | check::no_homing},
    {axis_subject::basis_move,     DONE(basis_move.init_done),     0,                  of_basis_move},
    {axis_subject::trigger_stop,   DONE(trigger_stop.init_done),   check::not_virtual, of_trigger_stop},
    {axis_subject::stop,           DONE(stop.init_done),           at_rest_and_off},
};

constexpr AxisCommand init_all = {ncGLOBAL, DONE(global_init_done), check::not_switched_on, of_limits | of_basis_move,
                                  error::global_init_failed};
constexpr AxisCommand save_all = {ncGLOBAL, DONE(par_module.done), 0, no_copy, error::init_parameter_save_failed, ncSAVE};
constexpr AxisCommand load_all = {ncGLOBAL, DONE(par_module.done), 0, no_copy, error::init_parameter_load_failed, ncLOAD};
// clang-format on

#undef DONE

/// Returns 0 for a subject that has no parameters.
const AxisCommand* command_of(const MC_KQ_InitAxisSubjectPar_typ& block)
{
    // An unlisted subject ends the block in `take_inputs`, so the later states can dereference the
    // result: they look up the same latched subject.
    const auto* row = std::ranges::find(subjects, block.SubjectLatch, &AxisCommand::subject);
    return row != std::end(subjects) ? row : nullptr;
}
// These blocks have one fixed command each. The overloads let the shared templates ask for it in
// the same way as for a subject.
const AxisCommand* command_of(const MC_KQ_InitAxisPar_typ&) { return &init_all; }
const AxisCommand* command_of(const MC_KQ_SaveAxisPar_typ&) { return &save_all; }
const AxisCommand* command_of(const MC_KQ_LoadAxisPar_typ&) { return &load_all; }

// True for the blocks that save and load. It decides at compile time whether a name is latched and
// sent, and how the block takes a lost drive.
template <class Block>
constexpr bool with_data_object = requires(Block block)
{
    block.DataObjectName;
};

const uint8_t& done_byte(const DRX40AXIS_typ& axis, const AxisCommand& command)
{
    return reinterpret_cast<const uint8_t*>(&axis)[command.done_byte];
}

// An initialisation reports its error in the record of the NC object, saving and loading in the
// axis structure's `par_module`.
const uint8_t& error_byte(const DRX40AXIS_typ& axis, const AxisCommand& command)
{
    return command.action == ncINIT ? axis.head.nc_object->axis_record->command_error : axis.par_module.error;
}

/// Until the manager is through, nobody knows which values the drive has.
void void_shadows(McObj& object, uint8_t copies)
{
    // Each bit is handled by itself, since one command may carry several: `all` has both
    // `of_limits` and `of_basis_move`.
    if ((copies & of_basis_move) != 0)
        void_shadow(object.shadow);
    if ((copies & of_trigger_stop) != 0)
        void_shadow(object.startShadow.stopAfterTrigger);
    if ((copies & (of_limits | of_basis_move)) != 0)
        distrust_limits(object.automat); // the drive gives the states those of the axis
}

// The counterpart of `void_shadows`, for when the command is done. The caller holds the axis lock,
// so that the copies change together.
void take_copies(McObj& object, const DRX40AXIS_typ& axis, uint8_t copies)
{
    if ((copies & of_limits) != 0)
        take_axis_limits(object, axis);
    if ((copies & of_basis_move) != 0) {
        // The initialiser goes by position: both speeds, then acceleration and deceleration of the
        // positive direction, then those of the negative one.
        const axis_basis_move& move = axis.basis_move;
        object.shadow = {move.speed_pos, move.speed_neg, move.accel_pos,
                         move.decel_pos, move.accel_neg, move.decel_neg};
        object.plcopen.velocityOverride = move.speed_override;
        take_basis_movement(object, axis);
    }
    if ((copies & of_trigger_stop) != 0)
        object.startShadow.stopAfterTrigger = {axis.trigger_stop.remaining_distance, axis.trigger_stop.event};
}

// Latches what the command depends on. A name or subject that the user program changes later has
// no effect on a command under way.
template <class Block>
Step take_inputs(BlockCall<Block>& call, Block& block)
{
    if constexpr (with_data_object<Block>) {
        copy_name(block.NameLatch, block.DataObjectName);
        if (block.NameLatch[0] == 0)
            return call.fail(error::data_object_name_missing);
    } else if constexpr (requires { block.Subject; }) {
        block.SubjectLatch = block.Subject;
    }
    return command_of(block) != nullptr ? call.go(sending) : call.fail(error::subject_invalid);
}

template <class Block>
Step send_command(BlockCall<Block>& call, Block& block, const AxisCommand& command)
{
    // Each early return below leaves the block in `sending`, so the next call tests the conditions
    // and tries for the request again.
    if (!call.ready(check::ready | command.conditions))
        return Step::wait;
    AxisRequest request(block.AxisLatch, block.ListLockKey);
    if (!request)
        return Step::wait;
    DRX40AXIS_typ& axis = call.axis();
    // The text field belongs to the axis, not to the block, so it is filled after the request has
    // been obtained and before the command goes out.
    if constexpr (with_data_object<Block>)
        copy_name(axis.service.text, block.NameLatch);
    if (!request.send(command.subject, command.action, nullptr, call.fb_id(), done_byte(axis, command),
                      error_byte(axis, command)))
        return Step::wait;
    // This waits until the command is accepted: after a refused attempt the drive still has the
    // old values, and the copies remain valid.
    void_shadows(call.object(), command.copies);
    return call.go(waiting, Step::wait);
}

template <class Block>
Step take_answer(BlockCall<Block>& call, Block& block, const AxisCommand& command)
{
    // The lock is read before the done byte. If the manager finishes between the two reads, the
    // block sees either a done command or one more wait. In the opposite order it could take a
    // command that has just succeeded for a failed one.
    const DRX40AXIS_typ& axis = call.axis();
    // Commands that need no list lock, such as a commanded error, clear the error byte: an idle axis that is not done has failed.
    const bool manager_works = axis.head.nc_object->command_lock != 0;
    if (done_byte(axis, command) == 0) {
        // An error byte that is set ends the wait at once, even while the manager still holds its
        // lock.
        if (manager_works && error_byte(axis, command) == 0)
            return Step::wait;
        call.release_list();
        return call.fail(command.error);
    }
    // When the lock is taken by another, the state stays `waiting` and the next call finds the
    // done byte again.
    const AxisLock lock(&axis);
    if (!lock)
        return Step::wait;
    take_copies(call.object(), axis, command.copies);
    // Of the four blocks, the saving one alone has this output; for the others the line is not
    // compiled.
    if constexpr (requires { block.DataObjectIdent; })
        block.DataObjectIdent = axis.par_module.ident;
    return call.go(done_state);
}

template <class Block>
void SaveLoadInitAxisPar(Block& record, uint16_t fb_id)
{
    constexpr LostDrive lost_drive = with_data_object<Block> ? LostDrive::ignored : LostDrive::ends_block;
    run_block(record, {.fb_id = fb_id, .lost_drive = lost_drive}, [](BlockCall<Block>& call, Block& block) {
        switch (block.State) {
        case idle_state: return take_inputs(call, block);
        case sending: return send_command(call, block, *command_of(block));
        // The default is `waiting`, in which the command is looked up afresh from the latched
        // inputs.
        default: return take_answer(call, block, *command_of(block));
        }
    });
}

} // namespace
} // namespace motion_library

using namespace motion_library;

void MC_KQ_InitAxisPar(MC_KQ_InitAxisPar_typ* block)
{
    SaveLoadInitAxisPar(*block, fb_id::MC_KQ_InitAxisPar);
}

void MC_KQ_InitAxisSubjectPar(MC_KQ_InitAxisSubjectPar_typ* block)
{
    SaveLoadInitAxisPar(*block, fb_id::MC_KQ_InitAxisSubjectPar);
}

void MC_KQ_SaveAxisPar(MC_KQ_SaveAxisPar_typ* block)
{
    SaveLoadInitAxisPar(*block, fb_id::MC_KQ_SaveAxisPar);
    // The ident is shown together with Done and falls back to 0 with it.
    if (!block->Done)
        block->DataObjectIdent = 0;
}

void MC_KQ_LoadAxisPar(MC_KQ_LoadAxisPar_typ* block)
{
    SaveLoadInitAxisPar(*block, fb_id::MC_KQ_LoadAxisPar);
}
