/// Environment variables by which a search with random seeds goes on for longer than CI does.
#pragma once

#include <cstdlib>
#include <sstream>

/// Returns the number at a place of an environment variable: that of `SEEDS="100 500"` at place 1 is 500.
inline int search_setting(const char* name, int otherwise, int place = 0)
{
    const char* const text = std::getenv(name);
    std::istringstream numbers(text != nullptr ? text : "");
    int value = 0;
    for (int i = 0; i <= place; ++i)
        numbers >> value;
    return numbers ? value : otherwise;
}
