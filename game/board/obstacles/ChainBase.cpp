/*
 * Strings chains over a level's buckets, keeps those buckets blocked and takes each chain down
 * once it is opened. SpawnChains makes a root for each active entry; Build hangs lock, heads and
 * links under it and registers the chain as a blocker on the buckets between its first two
 * positions. DisableChainBuckets repeats the hold and drops buckets that have left, while
 * EnableChainBuckets ends it for good and starts the routines that blast the links. All of them
 * share chainBuckets, so Build needs the level's buckets to exist already.
 */
#include "game/board/obstacles/ChainBase.h"
#include "engine/async/Routine.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/physics/Physics.h"
#include "engine/render/MeshMoves.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(ChainBase, Component, OPTIONAL_FIELD(chainRenderer), OPTIONAL_FIELD(chainNameText));

// Null for a template that does not exist, so that a chain can do without its lock or links. Only
// the heads are required.
static const Template* FindTemplate(const char* name) {
    const std::string path = LevelManager::instance->PrefabFolderPath() + name;
    return ObjectFiles::HasTemplate(path) ? LoadAsset<Template>(path) : nullptr;
}

// ---- how it lies

void ChainBase::SetChainGroup(const std::string& groupName, BallTypes ballType) {
    chainGroupName = groupName;
    groupBallType = ballType;
    if (chainRenderer) chainRenderer->SetActive(true);
    if (chainNameText) {
        chainNameText->SetText(groupName);
        chainNameText->object->SetActive(true);
    }
    SetBallTypeColor(ballType);
}

void ChainBase::SetBallTypeColor(BallTypes ballType) {
    auto* renderer = Get<MeshRenderer>();
    if (ballType == BallTypes::None || !renderer) return;
    const MetaLevel* theme = MetaLevel::InUse();
    if (const Material* color = theme ? theme->BallMaterial(ballType) : nullptr) renderer->SetSharedMaterial(color);
}

void ChainBase::Build(const ChainData& data, LevelBase* levelBase) {
    SetChainGroup(data.chainName, data.groupBallType);
    if (data.positions.empty()) return;
    Vector3 middle(0);
    // Positions from the third on count towards the middle too, although they hold nothing.
    for (Vector2Int cell : data.positions)
        middle += LevelManager::instance->CellPosition(cell.x, cell.y) / float(data.positions.size());
    // The root must lie in its place before any head is made, because PlaceHead subtracts its
    // position.
    object->SetLocalPosition(middle);
    SpawnLockInChainGroup();
    if (data.positions.size() < 2) {
        PlaceHead(data.positions[0]);
        return;
    }
    for (size_t i = 2; i < data.positions.size(); i++) PlaceHead(data.positions[i]);        // they hold no chain

    const Vector2Int first = data.positions[0], second = data.positions[1];
    SpawnChainGridInGroup({first, second}, data.chainSpacing);
    const bool isBlock = first.x != second.x && first.y != second.y;        // a cross shows all that is held
    // Corners (1, 2) and (0, 1) give the second diagonal (1, 1) to (0, 2). Within one row or
    // column it would be the same line again, and its links would lie there twice.
    if (isBlock) SpawnChainGridInGroup({{first.x, second.y}, {second.x, first.y}}, data.chainSpacing);
    FindAndAddChainBuckets({first, second}, *levelBase);
    DisableChainBuckets();
}

// Takes the corners in either order and includes both: (1, 2) and (0, 1) cover rows 0 to 1 and
// columns 1 to 2.
void ChainBase::FindAndAddChainBuckets(Corners ends, const LevelBase& level) {
    const auto isBetween = [](int value, int a, int b) { return value >= std::min(a, b) && value <= std::max(a, b); };
    for (Bucket* bucket : level.buckets)
        if (isBetween(bucket->row, ends.from.x, ends.to.x) && isBetween(bucket->column, ends.from.y, ends.to.y)) {
            chainBuckets.push_back(bucket);
            bucket->BlockByFeature(this);
        }
}

void ChainBase::SpawnLockInChainGroup() {
    const Template* prefab = FindTemplate("Lock");
    if (!prefab) return;
    Object* lock = prefab->Create(object);
    // ForgetBucketsThatLeft finds the lock by this name, so the root must not be renamed
    // afterwards.
    lock->name = "ChainLock_" + object->name;
    lock->SetLocalPosition({0, chainYPosition, -0.12f});
    const MetaLevel* theme = MetaLevel::InUse();
    if (theme && lock->ChildCount() > 0 && groupBallType != BallTypes::None)
        if (auto* body = lock->Child(0)->Get<MeshRenderer>())
            body->SetSharedMaterial(theme->KeyLockMaterial(groupBallType));
    // Child 0 is the coloured body, 1 and 2 are the points for the key. With fewer children keyPos
    // and backPos stay unset.
    if (lock->ChildCount() < 3) return;
    keyPos = lock->Child(1);
    backPos = lock->Child(2);
}

Object* ChainBase::PlaceHead(Vector2Int cell) {
    Object* head = Need(FindTemplate("ChainHead")).Create(object);
    head->SetLocalPosition(LevelManager::instance->CellPosition(cell.x, cell.y) - object->LocalPosition());
    head->name = Format("ChainHead_{0}_{1}", cell.x, cell.y);
    // The label stores both values, so its own OnStart shows them again instead of its defaults.
    if (auto* label = head->Get<ChainBase>()) label->SetChainGroup(chainGroupName, groupBallType);
    return head;
}

// The heads stand further out than the middles of their cells.
static void ApplyChainHeadSpacing(Object* from, Object* to, float spacing) {
    // The sign is taken for each axis: along a row only one coordinate moves, on a diagonal both
    // move by the full spacing. Equal positions stay put.
    const Vector3 outwards = glm::sign(to->LocalPosition() - from->LocalPosition()) * spacing;
    from->SetLocalPosition(from->LocalPosition() - outwards);
    to->SetLocalPosition(to->LocalPosition() + outwards);
}

void ChainBase::SpawnChainGridInGroup(Corners ends, float spacing) {
    Object *from = PlaceHead(ends.from), *to = PlaceHead(ends.to);
    ApplyChainHeadSpacing(from, to, spacing);
    // Measured after the heads have moved apart, so that the links reach all the way to them.
    const Vector3 way = to->LocalPosition() - from->LocalPosition();

    const Template* prefab = FindTemplate("ChainGrid");
    if (!prefab || ends.from == ends.to) return;
    int count = 1;                              // odd, so that both ends lie alike; known with the first link's size
    for (int i = 0; i < count; i++) {
        Object* link = prefab->Create(object);
        if (i == 0) {
            const auto* renderer = link->GetInChildren<MeshRenderer>();
            const float size = renderer ? renderer->LocalBounds().Size().z * 0.55f : 1;  // they reach into each other
            // Rounds up, then makes an even number odd: a way of 3 with links of 0.55 gives 6 and
            // so 7, while 5 stays 5.
            count = int(std::ceil(glm::length(way) / size)) | 1;
        }
        chainGrids.push_back(link);
        link->name = Format("ChainGrid_{0}_{1}", object->name, chainGrids.size());
        // Seven links lie at 0, 1/6 and so on up to 1. A single link would divide by zero and
        // takes the first end instead.
        const float part = count > 1 ? float(i) / float(count - 1) : 0;
        Vector3 place = Lerp(from->LocalPosition(), to->LocalPosition(), part);
        place.y = chainYPosition;
        link->SetLocalPosition(place);
        // Turns the link's z axis along the way and rolls every second one by a quarter, so that
        // neighbours interlock.
        link->SetLocalEuler({0, glm::degrees(std::atan2(way.x, way.z)), i % 2 ? 90.0f : 0.0f});
    }
}

// ---- what it holds

// A rope pulls even a chained bucket into a slot, and a loop may take it to another cell. A chain that holds none any
// more falls without its key.
void ChainBase::ForgetBucketsThatLeft() {
    const size_t left = std::erase_if(chainBuckets, [this](Bucket* bucket) {
        if (bucket && bucket->area) bucket->ReleaseByFeature(this);
        return !bucket || !bucket->IsHeldBy(this);
    });
    // Without a loss in this very call nothing opens. That keeps a chain strung over empty cells
    // standing, and stops further checks from opening a fallen one again before it is gone.
    if (!left || !chainBuckets.empty() || isOpening) return;
    if (Object* lock = object->Find("ChainLock_" + object->name)) lock->SetActive(false);
    EnableChainBuckets();
}

void ChainBase::DisableChainBuckets() {
    // Has to come first, or a bucket that has left would be shut again. If this opens the chain,
    // the loop finds an empty list.
    ForgetBucketsThatLeft();
    for (Bucket* bucket : chainBuckets) {
        bucket->SetClickabe(false);
        if (bucket->boxCover) bucket->boxCover->SetActive(false);
    }
}

void ChainBase::EnableChainBuckets() {
    // The list is emptied before the board is checked below; otherwise a DisableChainBuckets
    // during that check would shut the same buckets again.
    for (Bucket* bucket : std::exchange(chainBuckets, {}))
        if (bucket) bucket->ReleaseByFeature(this);
    isOpening = false;
    if (LevelBase::instance) LevelBase::instance->UpdateAllBucketsAroundCheck();
    FXPoolManager::PlayFX("particles/ChainParticle", Position() + Vector3(0, chainYPosition, 0));
    SoundManager::Play("Chain");
    for (Object* part : object->Children())
        if (part->name.starts_with("ChainHead_")) Tweens::Scale(part, 0, 0.3f).SetEase(Ease::InBack);
    BlastLinks();
}

Routine ChainBase::BlastLinks() {
    // Link 50 starts after 0.5 seconds and has shrunk 0.45 seconds later, well before the links
    // are destroyed at 1.5.
    for (size_t i = 0; i < chainGrids.size(); i++) BlastSingleGrid(chainGrids[i], 0.01f * float(i));
    co_await Seconds(1.5f);
    for (Object* link : std::exchange(chainGrids, {}))
        if (link) link->Destroy();
    if (LevelBase::instance) LevelBase::instance->CheckAllCarriersForMovement();
    co_await Seconds(0.5f);
    if (LevelBase::instance)
        std::erase_if(LevelBase::instance->chains, [this](Object* chain) { return chain == object; });
    // Only the component goes; the root stays, with its heads shrunk to nothing. It leaves the
    // level's list first, so that nobody finds a root there without its chain.
    Destroy();
}

Routine ChainBase::BlastSingleGrid(Ref<Object> link, float delay) {
    LogInfo("BlastSingleGrid başlatıldı, delay: {0}", delay);
    // The link may be destroyed during the wait, hence the Ref and the test after it.
    co_await Seconds(delay);
    if (!link) {
        LogInfo("ChainGrid null, blast iptal edildi");
        co_return;
    }
    LogInfo("ChainGrid blast ediliyor: {0}", link->name);
    FXPoolManager::PlayFX("particles/ChainLinkParticle", link->Position());
    auto* body = link->AddComponent<Body>();
    body->mass = body->damping = body->angularDamping = 0.5f;
    body->usesGravity = true;
    const auto any = [](float limit) { return Random::Range(-limit, limit); };
    body->AddImpulse({any(1.5f), Random::Range(3.0f, 6.0f), any(1.5f)});
    body->AddTorqueImpulse({any(15), any(15), any(15)});
    Sequence& shrinking = Tweens::NewSequence();
    shrinking.Append(Tweens::Scale(link, link->LocalScale() * 1.1f, 0.05f))
        .Append(Tweens::Scale(link, 0, 0.4f).SetEase(Ease::InBack))
        .LinkTo(link);
    if (auto* renderer = link->GetInChildren<MeshRenderer>()) {
        // Read before the flash to red starts, so that the second step can lead back to it.
        const Color color = renderer->OwnMaterial().color;
        Sequence& glowing = Tweens::NewSequence();
        glowing.Append(MeshMoves::Recolor(renderer, {1, 0, 0, 1}, 0.1f))
            .Append(MeshMoves::Recolor(renderer, color, 0.2f))
            .LinkTo(link);
    }
}

// ---- the builder's part

void LevelManager::SpawnChains(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.chains.empty() || !FindTemplate("ChainHead")) return;
    int number = 0;
    for (const ChainData& data : levelData.chains) {
        // Counts inactive entries as well, so the number in the name matches the place in the
        // level data.
        number++;
        if (!data.isActive) continue;
        Object* root = Object::Create(Format("ChainGroup_{0}_{1}", number, data.chainName), levelBase->bucketParent);
        root->AddComponent<ChainBase>()->Build(data, levelBase);
        levelBase->chains.push_back(root);
    }
}
