#include "liveops/collection_bar/CollectionBarManager.h"
#include "engine/base/TypeTable.h"

// unbuilt: no scene holds it yet
TYPE_TABLE(CollectionBarManager, Component);

PerRun<Ref<CollectionBarManager>> CollectionBarManager::instance;
PerRun<std::string> CollectionBarManager::LastLoadSourceDescription;

void CollectionBarManager::OnWake() {
    if (!instance) instance = this;
}         // unbuilt: the event itself
void CollectionBarManager::RefreshConfig() {}                                   // unbuilt
