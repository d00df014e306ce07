/*
 * Lists the modules that static entries have registered, the last registered first.
 */
#include "backend/core/NakamaModule.h"

namespace Nakama {

// Null before any entry's constructor runs, whichever file comes first.
constinit ModuleEntry* ModuleEntry::first = nullptr;

std::vector<NakamaModule> ModuleEntry::All() {
    std::vector<NakamaModule> modules;
    for (const ModuleEntry* entry = first; entry; entry = entry->next) modules.push_back(entry->module);
    return modules;
}

}
