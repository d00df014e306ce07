// Values of fixed size and their table, as a profiler of requests shows them frame by frame. Requests
// aren't profiled in this build: WithHttpProfiling gives back what it gets.
#pragma once
#include <array>
#include <cstdint>
#include <string_view>
#include <unordered_map>
#include <vector>

// A text of up to 128 bytes; a longer one is cut between two letters, the rest is zero.
class BlittableString128 {
public:
    BlittableString128(std::string_view text = "");
    std::string_view Text() const;
    size_t GetHashCode() const;
    bool operator==(const BlittableString128&) const = default;

private:
    std::array<uint64_t, 16> words{};
};

// One row for each key, and a count of changes for who copies them on.
template <class TKey, class TValue> class ProfilerFrameData {
public:
    explicit ProfilerFrameData(int capacity = 0) { data.reserve(size_t(capacity)); }
    bool Add(const TKey& key, TValue value) {   // false: it replaced a row
        version++;
        return data.insert_or_assign(key, std::move(value)).second;
    }
    bool Remove(const TKey& key) {
        if (!data.erase(key)) return false;
        version++;
        return true;
    }
    bool TryGetValue(const TKey& key, TValue& value) const {
        const auto found = data.find(key);
        if (found == data.end()) return false;
        value = found->second;
        return true;
    }
    const std::vector<TValue>& Rows() {         // copied anew only after a change
        if (rowsVersion == version) return rows;
        rows.clear();
        for (const auto& [key, value] : data) rows.push_back(value);
        rowsVersion = version;
        return rows;
    }
    int Version() const { return version; }

private:
    std::unordered_map<TKey, TValue> data;
    std::vector<TValue> rows;
    int rowsVersion = 0, version = 0;
};

template <class Handler> Handler WithHttpProfiling(Handler handler) { return handler; }

template <> struct std::hash<BlittableString128> {
    size_t operator()(const BlittableString128& text) const { return text.GetHashCode(); }
};
