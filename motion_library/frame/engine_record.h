/// An engine that serves several kinds of record, each with only some of its members, works on a record of its own. This
/// copies between the two. A new engine had better be a template that works on the block's record itself.
#pragma once

#include <type_traits>

namespace motion_library
{

/// Names a member of both records.
#define ENGINE_MEMBER(name) [](auto& record) -> decltype((record.name)) { return record.name; }

/// Copies members between an engine's record and a block's, leaving out those that the block lacks. `Records` are the
/// kinds that the engine serves. A member that none of them has does not compile.
template <class... Records>
struct EngineRecords
{
    template <class To, class From, class... Members>
    static void copy(To& to, From& from, Members... members)
    {
        (copy_member(to, from, members), ...);
    }

private:
    template <class To, class From, class Member>
    static void copy_member([[maybe_unused]] To& to, [[maybe_unused]] From& from,
                            [[maybe_unused]] Member member)
    {
        static_assert((std::is_invocable_v<Member, Records&> || ...), "no record has this member");
        if constexpr (std::is_invocable_v<Member, To&> && std::is_invocable_v<Member, From&>)
            member(to) = member(from);
    }
};

} // namespace motion_library
