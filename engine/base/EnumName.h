#pragma once
#include <string>
#include <string_view>
#include <utility>

// The names of all enumerators from 0 to 159 stand in the compiler's own text for this function.
template <class E, E... values> const char* EnumeratorList() { return __PRETTY_FUNCTION__; }
template <class E, int... values> const char* EnumeratorList(std::integer_sequence<int, values...>) {
    return EnumeratorList<E, E(values)...>();
}
std::string EnumeratorName(const char* list, long long value);
bool FindEnumerator(const char* list, std::string_view name, bool ignoreCase, int& value);

// An enumerator's name as it is written in the code, or its number when it has none.
template <class E> std::string EnumName(E value) {
    return EnumeratorName(EnumeratorList<E>(std::make_integer_sequence<int, 160>()), (long long)value);
}

// The enumerator of that name; false, and value unchanged, when there is none.
template <class E> bool ParseEnum(std::string_view name, E& value, bool ignoreCase = false) {
    int found = 0;
    if (!FindEnumerator(EnumeratorList<E>(std::make_integer_sequence<int, 160>()), name, ignoreCase, found))
        return false;
    value = E(found);
    return true;
}
