/// Order numbers of drives and cards that tell only their product code.
#pragma once

#include <cstdint>

namespace nc_manager
{

struct order_information
{
    uint32_t product_code;
    char order_number[20];
};
static_assert(sizeof(order_information) == 24);

struct order_information_table
{
    static constexpr uint32_t capacity = 128;

    uint32_t count;
    order_information row[capacity]; ///< by product code; unused ones at the end with the highest code
};

/// The list of the products. New ones get a row here.
extern const order_information_table DRX_ORDER_INFO_BIN_DAT;

/// Returns the order number of a product, or 0 when it is not in the list.
const char* DrxHwInfo_DrxOrderInfo(uint32_t product_code);

} // namespace nc_manager
