/// Data as they look after a bad transfer or a slip of the hand: for everything that reads what others have written.
#pragma once

#include <cstddef>
#include <random>
#include <string>

namespace test_support
{

/// Damages the data in one to four places: other bytes, missing or doubled pieces, an early end.
inline std::string damaged(std::string data, std::mt19937& random)
{
    const auto below = [&](size_t limit) { return limit == 0 ? 0 : random() % limit; };
    for (size_t count = 1 + below(4); count != 0 && !data.empty(); --count) {
        const size_t at = below(data.size());
        switch (below(4)) {
        case 0: data[at] = static_cast<char>(random()); break;
        case 1: data.erase(at, 1 + below(20)); break;
        case 2: data.insert(at, data.substr(below(data.size()), below(40))); break;
        default: data.resize(at); break;
        }
    }
    return data;
}

} // namespace test_support
