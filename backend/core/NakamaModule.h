#pragma once
#include "engine/async/Task.h"
#include <vector>

namespace Nakama {

// The packages that stand on the account, in the order in which they start.
enum class ModuleName { Storage, FeatureInstance, DailyRewards, BattlePass, LavaQuest, StreakTournament, Gifts };

// One of them, as NakamaPackage starts and stops it. When it starts, server, facade and the modules before it
// stand in DravikServices and nobody has connected yet; if it throws, the whole account fails to start. It is
// also stopped when it never started.
struct NakamaModule {
    ModuleName name;
    void (*initialize)();
    Task<void> (*shutdown)();
};

// Enters a module in the table; a static object in the module's own .cpp:
//     static ModuleEntry entry({ModuleName::Storage, &StorageModule::Initialize, &StorageModule::Shutdown});
class ModuleEntry {
public:
    explicit ModuleEntry(NakamaModule module) : module(module), next(first) { first = this; }
    static std::vector<NakamaModule> All();

private:
    NakamaModule module;
    ModuleEntry* next;
    static ModuleEntry* first;
};

}
