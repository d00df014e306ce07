#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include <cstdint>

// What the player owns or has chosen, and an online account keeps too.
enum class PlayerValue : uint8_t {
    Level,
    Coins,
    Boosters,
    StartingGrants,
    StarterBundle,
    InfiniteLives,
    Language,
    Sound,
    Music,
    Vibration
};

// Every store tells here of a change that it has just written; whoever keeps a copy elsewhere listens.
//     PlayerChanges::Tell(PlayerValue::Coins, before, money);
struct PlayerChanges {
    static inline PerRun<Event<PlayerValue, int, int>> onChanged;  // before and after, of numbers; else 0
    static void Tell(PlayerValue value, int before = 0, int after = 0) { onChanged->Raise(value, before, after); }
};
