/*
 * KeepAcrossScenes refuses an object with a parent, so waking first climbs to the root or
 * detaches; a second scope destroys itself.
 */
#include "engine/scene/DontDestroyOnLoadScope.h"

#include "engine/base/TypeTable.h"

TYPE_TABLE(DontDestroyOnLoadScope, Component, FIELD(useRoot));

void DontDestroyOnLoadScope::OnWake() {
    if (Get<DontDestroyOnLoadScope>() != this) return Destroy();
    Object* kept = object;
    while (useRoot && kept->Parent()) kept = kept->Parent();
    if (kept->Parent()) kept->SetParent(nullptr);
    kept->KeepAcrossScenes();
}
