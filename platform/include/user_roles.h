/// Asks the controller whether one of its users has a role.
#pragma once

#include <cstddef>
#include <cstdint>

struct UserRoleRequest
{
    char user[129];
    char role[129];
    uint8_t reserved258[62];
    uint8_t one; ///< always 1
    uint8_t reserved321[3];
    uint8_t answer; ///< 1 = has the role
    uint8_t reserved325[3];
};
static_assert(sizeof(UserRoleRequest) == 328 && offsetof(UserRoleRequest, role) == 129 &&
              offsetof(UserRoleRequest, one) == 320 && offsetof(UserRoleRequest, answer) == 324);

extern "C" void HxUserHasRole(UserRoleRequest* request);
