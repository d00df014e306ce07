#include "engine/base/Ref.h"

#include "engine/base/Exceptions.h"
#include <cstdlib>
#include <cstring>
#include <new>

// Slot 0 stands for "never set": no handle has its generation. The table is there before the first
// Living is made and after the last one is gone, so static objects may live too.
static const uint32_t noLives[1] = {1};
constinit const uint32_t* LifeHandle::generations = noLives;

static constinit uint32_t* lives = nullptr;     // what "generations" shows, once there is more than slot 0
static constinit uint32_t* nextFree = nullptr;  // for a free slot: the free one after it
static constinit uint32_t firstFree = 0, slotCount = 0;

static void Grow() {
    const uint32_t count = slotCount ? slotCount * 2 : 4096;
    auto* grown = static_cast<uint32_t*>(std::realloc(lives, count * sizeof(uint32_t)));
    auto* links = static_cast<uint32_t*>(std::realloc(nextFree, count * sizeof(uint32_t)));
    if (!grown || !links) throw std::bad_alloc();
    lives = grown;
    nextFree = links;
    if (!slotCount) lives[slotCount++] = noLives[0];
    for (uint32_t slot = count - 1; slot >= slotCount; slot--) {
        lives[slot] = 1;
        nextFree[slot] = firstFree;
        firstFree = slot;
    }
    slotCount = count;
    LifeHandle::generations = lives;
}

Living::Living() {
    if (!firstFree) Grow();
    life.slot = firstFree;
    life.generation = lives[firstFree];
    firstFree = nextFree[firstFree];
}

Living::~Living() { EndLife(); }

void Living::EndLife() {
    if (!life.IsAlive()) return;
    lives[life.slot]++;
    nextFree[life.slot] = firstFree;
    firstFree = life.slot;
}

void ThrowMissingReference(const char* type) {
    std::string_view name = type;               // "const char* TypeNameOf() [with T = Bucket]"
    if (size_t from = name.find("T = "); from != name.npos)
        name = name.substr(from + 4, name.find_first_of(";]", from) - from - 4);
    throw MissingReference("The " + std::string(name) + " is missing or was destroyed.");
}
