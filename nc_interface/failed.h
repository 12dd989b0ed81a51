/// The result of a function that may fail. It is true after a failure, which the type says at every declaration:
///
///     Failed write_parameter(drive_node&, uint16_t par_id, ...);
///     if (write_parameter(node, parid::lag_error_stop, ...)) // it has failed
///
/// A function that another module calls returns a bool: a class comes back in another way.
#pragma once

class Failed
{
public:
    constexpr Failed(bool failed) : failed_(failed) {}
    constexpr explicit operator bool() const { return failed_; }

private:
    bool failed_;
};
