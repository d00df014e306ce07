#include "liveops/collection_bar/CollectionBarManager.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(CollectionBarManager, Component);

PerRun<Ref<CollectionBarManager>> CollectionBarManager::instance;
PerRun<std::string> CollectionBarManager::LastLoadSourceDescription;

void CollectionBarManager::OnWake() {
    if (!instance) instance = this;
}         // unbuilt: the event itself
void CollectionBarManager::RefreshConfig() {}                                   // unbuilt
