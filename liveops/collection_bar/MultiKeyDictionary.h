#pragma once
#include <unordered_map>

// Values by two keys. Indexing makes the inner map where there is none yet: table[row][column] = value.
template <class T1, class T2, class T3>
class MultiKeyDictionary : public std::unordered_map<T1, std::unordered_map<T2, T3>> {
public:
    bool ContainsKey(const T1& key1, const T2& key2) const {
        const auto inner = this->find(key1);
        return inner != this->end() && inner->second.contains(key2);
    }
};
