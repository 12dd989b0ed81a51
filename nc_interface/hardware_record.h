#pragma once

// Order and serial numbers of a drive, its plug-in cards and its motors.

#include <cstdint>

/// Identification of a drive or of a plug-in card; texts without terminator when full.
struct nc_hw_card
{
    char order_number[20];
    char serial_text[20];
    char revision[4];
};
static_assert(sizeof(nc_hw_card) == 44);

/// Identification of a motor, from its encoder.
struct nc_hw_motor
{
    char order_number[36];
    char serial_text[20];
    char revision[4];
};
static_assert(sizeof(nc_hw_motor) == 60);

/// Identification of a drive with its cards and motors.
struct nc_hw_record
{
    uint8_t valid; ///< 1 when read, 0 at re-initialisation; the library tests it as a whole word
    uint8_t reserved_1[3];
    nc_hw_card drive;
    uint8_t reserved_48[4];
    nc_hw_card card[4]; ///< plug-in cards
    nc_hw_motor motor[3];
};
static_assert(sizeof(nc_hw_record) == 408);
