#include "game/conveyor/BucketAreas.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/conveyor/boosters/WaitAreaAddButton.h"
#include "game/flow/BusSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/MetaLevel.h"
#include "game/level/ResourcePaths.h"
#include <cmath>

TYPE_TABLE(BucketAreas, Component, FIELD(waitingAreas));

PerRun<Ref<BucketAreas>> BucketAreas::instance;

// A new slot slides in from beyond the edge.
static void EnterFromEdge(Object* slot) {
    const Vector3 place = slot->Position();
    slot->SetPosition({6, place.y, place.z});
}

// Dresses a slot in the ground theme of the level.
static void ApplyTheme(const Object* slot, bool isTemp) {
    const MetaLevelColor* theme = MetaLevel::GroundInUse();
    auto* mesh = theme && slot->ChildCount() > 0 ? slot->Child(0)->Get<MeshRenderer>() : nullptr;
    if (!mesh) return;
    mesh->SetSharedMaterial(theme->Wallblock3, 0);
    mesh->SetSharedMaterial(isTemp ? theme->Wallblock2Transparent : theme->Wallblock2, 1);
}

void BucketAreas::OnWake() { instance = this; }

void BucketAreas::OnStart() {
    for (Object* slot : waitingAreas)
        if (slot) ApplyTheme(slot, false);      // the level, and with it the theme, is known only by now
    const bool wantsButton = InitializeManager::instance && InitializeManager::instance->remoteNewAddSlot.isGroupB &&
                             BoosterManager::instance &&
                             BoosterManager::instance->IsBoosterUnlocked(BoosterTypes::ExtraSlot) && RowParent();
    if (wantsButton) CreateAddButton();
}

void BucketAreas::CreateAddButton() {
    const auto* prefab = LoadAsset<Template>("Prefabs/WaitArea_Add(Clone)");
    if (!prefab) return LogError("[BucketAreas] Prefabs/WaitArea_Add(Clone) could not be loaded from Resources!");
    Object* button = prefab->Create(RowParent());
    button->SetLocalPosition({0, 0, -0.2f});
    button->SetLocalRotation(Quaternion(1, 0, 0, 0));
    if (!button->Get<WaitAreaAddButton>()) button->AddComponent<WaitAreaAddButton>();
    waitAreaAddButtonInstance = button;
    UpdateWaitingAreaPositions();
}

Object* BucketAreas::RowParent() const {
    const Object* first = waitingAreas.empty() ? nullptr : waitingAreas[0].Get();
    return first ? first->Parent() : nullptr;
}

void BucketAreas::UpdateWaitingAreaPositions() {
    const Object* row = RowParent();
    if (!row) return;
    if (Object* button = waitAreaAddButtonInstance) {
        const bool wasThere = button->IsActiveSelf();
        Need<WaitAreaAddButton>(button).UpdateUI();
        if (button->IsActiveSelf()) button->SetAsLastSibling();
        if (!wasThere) EnterFromEdge(button);   // a new slot lies in its old place, and a finger may still be there
    }
    float width = 0;
    for (const Object* child : row->Children())
        if (child->IsActiveSelf()) width += child->LocalScale().x;
    float x = -0.5f * width - 0.5f;
    if (width > 4 && StashBooster::IsActive()) x += 0.5f;       // the tray before them has no room else
    for (Object* child : row->Children()) {
        if (!child->IsActiveSelf()) continue;
        x += child->LocalScale().x;
        // A new slot comes from so far that it would swing into its neighbour.
        const bool isNew = std::abs(x - child->LocalPosition().x) > 1;
        Tweens::LocalMoveX(child, x, 0.5f)      // it may be trembling in its other directions
            .SetEase(isNew ? Ease::OutCubic : Ease::OutBack);
    }
}

Area* BucketAreas::AddNewArea(bool isTemp) {
    Object* row = RowParent();
    const auto* prefab =
        row ? LoadAsset<Template>(isTemp ? ResourcePaths::WaitingAreaTempAB() : ResourcePaths::WaitingAreaAB())
            : nullptr;
    Object* slot = prefab ? prefab->Create(row) : nullptr;
    auto* area = slot ? slot->Get<Area>() : nullptr;
    if (!area) return nullptr;
    ApplyTheme(slot, isTemp);
    EnterFromEdge(slot);
    waitingAreas.push_back(slot);
    BusSystem::CallAreaCleared(area);
    UpdateWaitingAreaPositions();
    if (LevelBase::instance) LevelBase::instance->ForceApplyCameraSettings();  // a seventh slot needs more room
    onNewAreaAdded.Raise(area);
    return area;
}

void BucketAreas::RemoveArea(Area* area) {
    if (!area) return;
    std::erase(waitingAreas, area->object);
    UpdateWaitingAreaPositions();
    onAreaRemoved.Raise(area);
}

void BucketAreas::DisableShadowOnArea() {
    for (Object* slot : waitingAreas) {
        const Area* area = slot ? slot->Get<Area>() : nullptr;
        const Bucket* bucket = area ? area->currentBucket.Get() : nullptr;
        if (bucket && bucket->shadow) bucket->shadow->SetActive(false);
    }
}
