/// The chance of the badly treated machine. The same seed gives the same throws on every target.
#pragma once

#include <initializer_list>
#include <random>

namespace badly_treated
{

class Dice
{
public:
    explicit Dice(unsigned seed) : random_(seed) {}

    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    bool one_in(int count) { return below(count) == 0; }
    /// Returns a whole number, both ends included.
    float between(int low, int high) { return static_cast<float>(low + below(high - low + 1)); }
    template <class Value>
    Value of(std::initializer_list<Value> values)
    {
        return values.begin()[below(static_cast<int>(values.size()))];
    }

private:
    std::mt19937 random_;
};

} // namespace badly_treated
