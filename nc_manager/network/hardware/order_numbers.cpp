/*
 * Finds the order number for a product code by binary search in a table that is built at compile
 * time. The table has a fixed 128 rows: the products come first in ascending order, and the rest
 * is filled with the highest code so that the whole stays sorted.
 */
#include "network/hardware/order_numbers.h"

#include <algorithm>
#include <iterator>

namespace nc_manager
{
namespace
{

constexpr uint32_t unused_code = 0xFFFFFFFF;

constexpr order_information products[] = {
    {301, "DRAXIS-S-02"}, {302, "DRAXIS-S-04"}, {303, "DRAXIS-S-08"},  {304, "DRAXIS-S-16"},
    {501, "DRAXIS-IO-1"}, {502, "DRAXIS-IO-2"}, {511, "DRAXIS-ENC-1"}, {512, "DRAXIS-ENC-2"},
};

constexpr bool by_product_code(const order_information& left, const order_information& right)
{
    return left.product_code < right.product_code;
}
// The search depends on ascending codes; a row in the wrong place stops the build.
static_assert(std::is_sorted(std::begin(products), std::end(products), by_product_code));

constexpr order_information_table make_table()
{
    order_information_table table{};
    // The count covers the filler rows too, so the search runs over all 128.
    table.count = order_information_table::capacity;
    for (order_information& row : table.row)
        row.product_code = unused_code;
    std::copy(std::begin(products), std::end(products), table.row);
    return table;
}

} // namespace

constexpr order_information_table DRX_ORDER_INFO_BIN_DAT = make_table();

const char* DrxHwInfo_DrxOrderInfo(uint32_t product_code)
{
    const order_information_table& table = DRX_ORDER_INFO_BIN_DAT;
    const order_information* const end = table.row + table.count;
    const order_information* const row =
        std::lower_bound(table.row, end, order_information{product_code, {}}, by_product_code);
    // The search yields the first row that isn't smaller: 303 hits its own row, while 305 lands on
    // 501 and gives nullptr. The filler code would match a filler row and is therefore excluded.
    return row != end && row->product_code == product_code && product_code != unused_code ? row->order_number
                                                                                          : nullptr;
}

} // namespace nc_manager
