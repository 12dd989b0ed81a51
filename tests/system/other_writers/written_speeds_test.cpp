// Blocks send a value only when the drive has another one. Here others write it.

#include "cams.h"
#include "coupled_axes.h"

#include "data_module.h"
#include "parameter_ids.h"
#include "parameter_lists.h"
#include "parid_access.h"

namespace other_writers_test
{

// Checks that a movement runs at the speed of its inputs after somebody else has written another
// speed to the drive. A movement at the usual speed comes first, then a write of 7000 by one of
// several blocks or by an event in the drive, then a second movement whose longest step tells
// which speed was in force. The constructor adds the parameter tables that write_table names
// later, one for the real and one for the virtual axis. The writing helpers return the error
// number of their block, 0 for success.
class WrittenSpeeds : public CoupledAxes
{
protected:
    static constexpr float usual_speed = 1000; ///< one unit a cycle
    static constexpr float written_speed = 7000;

    WrittenSpeeds()
    {
        // The value in the text is that of written_speed and has to change along with it.
        for (const uint16_t par_id : {parid::move_speed_positive, parid::vax_move_speed_positive}) {
            const std::string text = "<DraxisParameters><Parameter ID=\"" + std::to_string(par_id) +
                                     "\" Value=\"7000\" /></DraxisParameters>";
            plc.add({.name = table_of(par_id),
                     .nc_type = data_module_type::parameter_table,
                     .sections = {{2, text}}});
        }
    }

    static std::string table_of(uint16_t par_id) { return "table" + std::to_string(par_id); }
    // Real and virtual axes keep their speed under different parameter numbers, so the type of the
    // object decides.
    static uint16_t speed_of(const MachineAxis& axis)
    {
        return axis.axis->head.object_type == ncAXIS ? parid::move_speed_positive
                                                     : parid::vax_move_speed_positive;
    }

    template <class Block>
    uint16_t execute(Block block)
    {
        return execute_to_result(plc, block);
    }

    template <class Entry>
    uint16_t write_list(DRX40AXIS_typ* through, Entry entry, uint16_t mode)
    {
        // The list holds a single entry, a copy owned by this function, so its address stays good
        // until the block has ended.
        const ParList list = {.length = sizeof(entry), .entries = &entry, .mode = mode};
        return execute(MC_KQ_InitParList_typ{.Axis = through, .ParList = &list});
    }

    uint16_t run_sequence(DRX40AXIS_typ* through, uint16_t par_id)
    {
        par_entry_text9 entry = {par_id, "7000"};
        // Both blocks get the same structure, so the index under which the sequence is downloaded
        // is the one that is then started. After a failed download nothing is started, and its
        // error is returned.
        const ParSequ sequence = {
            .length = sizeof(entry), .entries = &entry, .index = 3, .format = par_list_mode::text9};
        const uint16_t error = execute(MC_KQ_DownloadParSequ_typ{.Axis = through, .ParSequ = &sequence});
        return error != 0 ? error : execute(MC_KQ_InitParSequ_typ{.Axis = through, .ParSequ = &sequence});
    }

    uint16_t write_table(DRX40AXIS_typ* through, uint16_t par_id)
    {
        MC_KQ_InitParTabObj_typ block{.Axis = through};
        // copy() appends no terminating zero. One byte is left out, and the zero there comes from
        // the initialisation of the block.
        table_of(par_id).copy(block.DataObjectName, sizeof(block.DataObjectName) - 1);
        return execute(block);
    }

    void move_on(MachineAxis& axis)
    {
        // The longest step is cleared first, so that it tells of this movement alone. At 1000 an
        // axis makes one unit a cycle; with 7000 left in the drive it would make up to 7.
        axis.longest_step = 0;
        move_to(axis, static_cast<float>(axis.position() + 50), usual_speed);
    }
};

TEST_F(WrittenSpeeds, TheNextMovementHasTheSpeedOfItsInputs)
{
    float speed = written_speed;
    par_entry_value value = {};
    std::memcpy(value.value, &speed, sizeof(speed));
    using Writer = std::function<uint16_t(DRX40AXIS_typ*, uint16_t)>;
    const struct
    {
        const char* name;
        Writer write;
    } writers[] = {
        {"number",
         [&](auto* through, uint16_t par_id) {
             return execute(MC_KQ_WriteParID_typ{through, par_id, &speed, any_data_type});
         }},
        {"number, as text",
         [&](auto* through, uint16_t par_id) {
             return execute(MC_KQ_WriteParIDText_typ{through, par_id, "7000"});
         }},
        {"list of addresses",
         [&](auto* through, uint16_t par_id) {
             return write_list(through, par_entry_address{par_id, 0, &speed}, par_list_mode::address);
         }},
        {"list of short texts",
         [&](auto* through, uint16_t par_id) {
             return write_list(through, par_entry_text9{par_id, "7000"}, par_list_mode::text9);
         }},
        {"list of values",
         [&](auto* through, uint16_t par_id) {
             // The entry is shared by all calls and already holds the bytes of the speed; only the
             // parameter number differs from call to call.
             value.par_id = par_id;
             return write_list(through, value, par_list_mode::value);
         }},
        {"list of long texts",
         [&](auto* through, uint16_t par_id) {
             return write_list(through, par_entry_text13{par_id, "7000"}, par_list_mode::text13);
         }},
        {"table", [&](auto* through, uint16_t par_id) { return write_table(through, par_id); }},
        {"sequence", [&](auto* through, uint16_t par_id) { return run_sequence(through, par_id); }},
    };
    // Two moved axes, two structures to write through and eight writers give 32 cases.
    for (MachineAxis* moved : {&slave, &master}) {
        for (MachineAxis* through : {&slave, &master}) {
            for (const auto& [name, write] : writers) {
                SCOPED_TRACE(std::string(name) + (moved == &slave ? ", real axis" : ", virtual axis") +
                             (moved == through ? "" : ", through the other one's structure"));
                // This movement has the block send its speed, so that the drive and the block
                // agree before the other value is written.
                move_on(*moved);
                EXPECT_EQ(write(*through, speed_of(*moved)), 0);
                move_on(*moved);
                EXPECT_EQ(moved->longest_step, 1);
            }
        }
    }
}

/// The user has given the drive an event writer, which copies one of his variables when the other becomes 1.
TEST_F(WrittenSpeeds, AnEventInTheDriveMayWriteThemAtAnyMoment)
{
    uint16_t event = parid::function_block_user_i4_variable1,
             source = parid::function_block_user_r4_variable1;
    uint16_t target = parid::move_speed_positive, first = parid::fb_evwr_parid_event_input;
    float speed = written_speed;
    // The entries hold addresses, so even parameter numbers need variables of their own. The event
    // writer is created first, and the entries behind it set its inputs and its target.
    par_entry_address entries[] = {{parid::function_block_create, 0, &first},
                                   {parid::fb_evwr_parid_event_input, 0, &event},
                                   {parid::fb_evwr_parid_input, 0, &source},
                                   {source, 0, &speed},
                                   {parid::fb_evwr_parid_output_value, 0, &target}};
    const ParList list = {.length = sizeof(entries), .entries = entries};
    ASSERT_EQ(execute(MC_KQ_InitParList_typ{.Axis = slave, .ParList = &list}), 0);
    for (int i = 0; i < 3; ++i) {
        move_on(slave);
        EXPECT_EQ(slave.longest_step, 1) << i;
        // The change from 0 to 1 sets off the copy. Going back to 0 makes the next round's 1 a
        // change again, so the movements of the second and third round each follow a fresh copy.
        EXPECT_EQ(execute(MC_KQ_WriteParIDText_typ{slave, event, "1"}), 0);
        EXPECT_EQ(execute(MC_KQ_WriteParIDText_typ{slave, event, "0"}), 0);
    }
}

} // namespace other_writers_test
