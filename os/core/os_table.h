#pragma once
// Tables that tell something of every value of an enumeration. Each row names its value:
//
//     constexpr OsRow<EDEVSTS, const char*> kWords[] = {{DEV_STS_SUCCESS, "success"}, ...};
//     static_assert(OsNamesAll(kWords, DEV_STS_LAST));

#include <cstddef>

template <class Key, class Value>
struct OsRow {
    Key key;
    Value value;
};

// Whether the rows are those of the values from 0 to before the last, in their order.
template <class Key, class Value, size_t Count>
constexpr bool OsNamesAll(const OsRow<Key, Value> (&rows)[Count], Key last)
{
    for (size_t row = 0; row < Count; ++row)
        if (static_cast<size_t>(rows[row].key) != row)
            return false;
    return Count == static_cast<size_t>(last);
}

// For a table that names all; what it tells of any other number is the caller's choice.
template <class Key, class Value, size_t Count, class Otherwise>
constexpr Value OsValueOf(const OsRow<Key, Value> (&rows)[Count], int key, Otherwise otherwise)
{
    return key >= 0 && static_cast<size_t>(key) < Count ? rows[key].value : otherwise;
}
