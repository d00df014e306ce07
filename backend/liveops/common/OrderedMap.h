/*
 * Keeps values by name in a vector, searched from the front, which suits a handful of entries.
 * Setting a known key keeps its place: after a=1, b=2, setting a to 3 gives a=3, b=2.
 */
#pragma once
#include <string>
#include <vector>

namespace Nakama {

// A few values by name, in the order in which they came.
template <class T> class OrderedMap {
public:
    using Entry = std::pair<std::string, T>;
    OrderedMap() = default;
    // Entries are taken as they are; of two with the same key Find() gives the first.
    OrderedMap(std::initializer_list<Entry> entries) : entries(entries) {}

    // The pointer holds until an entry is added, which may move them all.
    const T* Find(std::string_view key) const {  // or none
        for (const Entry& entry : entries)
            if (entry.first == key) return &entry.second;
        return nullptr;
    }
    bool Contains(std::string_view key) const { return Find(key); }
    void Set(std::string key, T value) {  // in place of the old one, else at the end
        // The cast is allowed because Set() isn't const, and so neither are the entries here.
        if (const T* old = Find(key)) *const_cast<T*>(old) = std::move(value);
        else entries.emplace_back(std::move(key), std::move(value));
    }
    std::vector<std::string> Keys() const {
        std::vector<std::string> keys;
        for (const Entry& entry : entries) keys.push_back(entry.first);
        return keys;
    }
    template <class Other> OrderedMap<Other> As() const {
        OrderedMap<Other> converted;
        for (const auto& [key, value] : entries) converted.Set(key, value);
        return converted;
    }

    const Entry& front() const { return entries.front(); }
    auto begin() const { return entries.begin(); }
    auto end() const { return entries.end(); }
    size_t size() const { return entries.size(); }
    bool empty() const { return entries.empty(); }

private:
    std::vector<Entry> entries;
};

}
