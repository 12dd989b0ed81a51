/// How one task hands data to another one that may come in between at any moment: the reader looks at a flag, a counter or a
/// sequence number first, and that is written last.
#pragma once

#include <type_traits>

/// Writes what tells the reader that the data are there. A plain assignment may be moved in front of them by the compiler.
template <class T>
void publish(T& flag, std::type_identity_t<T> value)
{
    __atomic_store_n(&flag, value, __ATOMIC_RELEASE);
}

/// Reads what another task publishes. The compiler may read data that stand behind a plain comparison before it.
template <class T>
T published(const T& flag)
{
    return __atomic_load_n(&flag, __ATOMIC_ACQUIRE);
}
