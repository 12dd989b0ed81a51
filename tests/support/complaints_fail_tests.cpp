// Complaints of the platform that a test did not expect make it fail.

#include "bench/controller.h"

#include <gtest/gtest.h>

static const bool installed = [] {
    bench::report_failure = [](const std::string& text) { ADD_FAILURE() << text; };
    return true;
}();
