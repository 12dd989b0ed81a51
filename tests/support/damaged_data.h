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

/// Calls `check(text)` with the XML text once for each blank, quote, bracket and the like that may be missing.
template <typename Check>
void for_each_missing_mark(const std::string& xml, Check check)
{
    for (size_t at = 0; (at = xml.find_first_of(" \"'<>/=", at)) != xml.npos; ++at)
        check(std::string(xml).erase(at, 1));
}

} // namespace test_support
