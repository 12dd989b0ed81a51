#pragma once
// The six interfaces through which an emulated axis reaches real hardware: process variables that the user
// program connects to I/O modules. Each is bound once at the start and then served in every cycle.

#include <cstdint>

#include "emulation_hardware.h"
#include "parameters/parameter_message.h"

namespace drive_emulation
{

struct encod_rec;

/// The interface of an encoder counter. The pointers lead into the interface variable; null = no variable.
struct pxc_encif_rec
{
    const uint8_t* life_sign;
    const uint8_t* status;
    const uint16_t* time_stamp;
    const void* counter;         ///< u16 or u32 by type
    const void* latched_counter; ///< at the reference mark
    const uint8_t* mark_counter;
    encod_rec* encoder;
    int64_t range;
    int64_t half_range;
    int64_t last_counter;
    int32_t tolerance; ///< us between time stamps
    uint16_t type;
    uint16_t last_time_stamp;
    bool has_time_stamp; ///< false until the first reading
    uint8_t last_life_sign;
};

/// The interface of the power stage.
struct pxc_drvif_rec
{
    const uint8_t* life_sign;
    const uint8_t* drive_ok;
    const uint8_t* drive_input;
    uint16_t* time_stamp;
    void* set_value; ///< i16 or i32 by type
    uint8_t* boost;
    uint8_t* standstill;
    uint8_t* brake;
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign;
};

struct pxc_trigif_rec
{
    const uint8_t* life_sign;
    const uint8_t* level;
    const uint8_t* edge_counter[2];
    const uint16_t* edge_time[2];
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign;
    uint8_t last_counter[2];
};

struct pxc_didoif_rec
{
    pxc_didoif_pv* variable; ///< null: all inputs are 0
    uint16_t type;
    bool supervised;
    uint8_t last_life_sign[5];
};

struct pxc_axis_if
{
    pxc_encif_rec encoder[2];
    pxc_drvif_rec drive;
    pxc_trigif_rec trigger[2];
    pxc_didoif_rec digital_io;
};

/// These bind an interface to its variable. They return 0 or the error number that ends the start; the reason is in the
/// logbook.
uint16_t pxc_pv_init_EncIf(pxc_axis& axis, int index, uint16_t type, const char* name);
uint16_t pxc_pv_init_DrvIf(pxc_axis& axis, uint16_t type, const char* name);
uint16_t pxc_pv_init_TrigIf(pxc_axis& axis, int index, uint16_t type, const char* name);
uint16_t pxc_pv_init_DiDoIf(pxc_axis& axis, uint16_t type, const char* name);

/// These run one cycle of each interface; those without a variable have nothing to do, except triggers: their input is 0.
void pxc_cyc_EncIf(pxc_axis& axis, pxc_encif_rec& interface);
void pxc_cyc_DrvIf(pxc_axis& axis);
void pxc_cyc_TrigIf(pxc_axis& axis, int index);
void pxc_cyc_DiDoIf(pxc_axis& axis);

inline constexpr int no_edge = -1;
/// Lets the state of a digital input follow its level, unless it is forced, and returns the edge of this cycle:
/// 0 into the active level, 1 out of it.
int follow_input(pxc_axis& axis, uint8_t level, uint32_t bit, uint32_t& state);

/// Computes the interface's numbers anew after a change of the counter range or of the increments per revolution.
void pxc_calc_parameter_EncIf(pxc_axis& axis, encod_rec& encoder);
/// Enters the errors of the encoder's interface into the error list.
void pxc_error_info_EncIf(pxc_axis& axis, encod_rec& encoder);
/// Switches the supervision of all interfaces, which runs while the controller is on.
void supervise_interfaces(pxc_axis& axis, bool on);

} // namespace drive_emulation
