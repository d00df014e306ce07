/*
 * Keeps entries in a list ordered by last use and finds them through a map of list iterators.
 * TryGet moves its entry to the front, Set puts a new one there and drops the last when the list
 * outgrows the capacity. List and map change together under one lock, so they hold the same keys.
 */
#pragma once
#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "sdk/util/LightLock.h"
#include <list>
#include <optional>
#include <unordered_map>

// Keeps the values that were asked for last, up to a number and perhaps for a time. From any thread.
template <class TKey, class TValue> class LruCache {
public:
    explicit LruCache(int capacity, std::optional<TimeSpan> ttl = std::nullopt) : capacity(capacity), ttl(ttl) {
        if (capacity <= 0) throw ArgumentException("Capacity must be greater than zero", "capacity");
        if (ttl && *ttl == TimeSpan())
            throw ArgumentException(
                "TTL cannot be zero. Zero TTL means 'don't cache' and should be handled at the caller layer.", "ttl");
    }

    bool TryGet(const TKey& key, TValue& value) {
        LightLock::Guard guard(lock);
        auto found = index.find(key);
        if (found == index.end()) return false;
        // Expiry is checked when the key is asked for; until then an expired entry keeps its place
        // and counts. Reading doesn't extend its time.
        if (found->second->expiresAt && DateTime::UtcNow() >= *found->second->expiresAt) {
            Remove(found);
            return false;
        }
        // Relinks the node without copying it, so the iterator in the index stays valid.
        entries.splice(entries.begin(), entries, found->second);
        value = found->second->value;
        return true;
    }
    void Set(const TKey& key, TValue value) {
        LightLock::Guard guard(lock);
        std::optional<DateTime> expiresAt;
        // A negative ttl passes the constructor and means no expiry.
        if (ttl && *ttl > TimeSpan()) expiresAt = DateTime::UtcNow() + *ttl;
        auto found = index.find(key);
        // The emplace below wouldn't replace the iterator of a key that is already there, so the
        // old entry goes first.
        if (found != index.end()) Remove(found);
        entries.push_front({key, std::move(value), expiresAt});
        index.emplace(key, entries.begin());
        // With capacity 2, after setting a and b and reading a, setting c removes b.
        if (int(entries.size()) > capacity) Remove(index.find(entries.back().key));
    }
    bool Evict(const TKey& key) {
        LightLock::Guard guard(lock);
        auto found = index.find(key);
        if (found == index.end()) return false;
        Remove(found);
        return true;
    }
    void Clear() {
        LightLock::Guard guard(lock);
        index.clear();
        entries.clear();
    }
    int Count() const {
        LightLock::Guard guard(lock);
        return int(entries.size());
    }

private:
    struct CacheEntry {
        TKey key;
        TValue value;
        std::optional<DateTime> expiresAt;
    };
    using Index = std::unordered_map<TKey, typename std::list<CacheEntry>::iterator>;
    // Needs the lock held and an entry that was found. The list goes first because its iterator
    // lives in the index row.
    void Remove(typename Index::iterator found) {
        entries.erase(found->second);
        index.erase(found);
    }

    int capacity;
    std::optional<TimeSpan> ttl;
    std::list<CacheEntry> entries;              // the last one asked for stands first
    Index index;
    mutable LightLock lock;
};
