/*
 * Holds a flow's values as a linked list whose nodes count their users and keep their key and
 * value for good. Each thread points to the list in force; a change builds a new list on top of a
 * shared tail, so a flow that kept the earlier list still sees the earlier values.
 */
#include "engine/async/FlowLocal.h"

#include <atomic>
#include <utility>

// An unchangeable list of values by the FlowLocal that they belong to; flows share its tails.
struct FlowValues {
    std::atomic<int> users = 1;
    const FlowLocalCore* key = nullptr;
    std::shared_ptr<const void> value;
    FlowValues* next = nullptr;
};

static thread_local constinit FlowValues* current = nullptr;

static FlowValues* Share(FlowValues* values) {
    if (values) values->users.fetch_add(1, std::memory_order_relaxed);
    return values;
}

void Flow::Drop(FlowValues* values) {
    while (values && values->users.fetch_sub(1, std::memory_order_acq_rel) == 1) {
        FlowValues* next = values->next;
        delete values;
        values = next;
    }
}

FlowValues* Flow::Keep() { return Share(current); }
FlowValues* Flow::Swap(FlowValues* values) { return std::exchange(current, values); }

const void* FlowLocalCore::Find() const {
    for (const FlowValues* at = current; at; at = at->next)
        if (at->key == this) return at->value.get();
    return nullptr;
}

// Taking B out of A, B, C copies A and shares C.
static FlowValues* Without(const FlowLocalCore* key, FlowValues* values) {
    if (!values) return nullptr;
    if (values->key == key) return Share(values->next);
    FlowValues* rest = Without(key, values->next);
    if (rest == values->next) {                 // nothing was taken away: the old list serves
        Flow::Drop(rest);
        return Share(values);
    }
    return new FlowValues{1, values->key, values->value, rest};
}

void FlowLocalCore::Put(std::shared_ptr<const void> value) const {
    FlowValues* changed = Without(this, current);
    if (value) changed = new FlowValues{1, this, std::move(value), changed};
    // The new list is in place before the old one goes, as a value's destructor may read the
    // values in force.
    Flow::Drop(std::exchange(current, changed));
}
