/*
 * Builds a level's chains and takes them down again. SpawnChainBoxes puts a ring on a bucket,
 * which blocks it, and ties it by links to adjoining cells. A link listens to its cell and breaks
 * when the bucket it was tied to goes; it then tells its ring, leaves the level's list and removes
 * the addon on that bucket if no other link needs it. A ring that loses its last link frees its
 * bucket and shrinks away. The lists chainBoxRings and chainBoxLinks in LevelBase are shared
 * state, so a link has to leave them before they are searched for others.
 */
#include "game/board/obstacles/ChainRing.h"
#include "engine/base/Format.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ChainLinkMotion.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

TYPE_TABLE(ChainRing, Component, FIELD(chainAnchor));
TYPE_TABLE(ChainLink, Component);
TYPE_TABLE(ChainLinkAddon, Component, FIELD(chainAnchor));
TYPE_TABLE(ChainLinkVisual, Component, FIELD(modelHorizontal), FIELD(modelVertical), FIELD(modelDiagonal),
    FIELD(verticalYawDegrees), FIELD(horizontalYawDegrees), FIELD(diagonalYawOffsetDegrees),
    FIELD(anchorLookEulerOffset));

// Empty references go too, so that they can't keep a ring's list from counting as empty.
template <class T> static void Forget(std::vector<Ref<T>>& all, const T* gone) {
    std::erase_if(all, [gone](const T* each) { return !each || each == gone; });
}

// ---- the ring

void ChainRing::Initialize(Bucket* newBucket) {
    _bucket = newBucket;
    // The ring itself is the key of the block, so ReleaseByFeature has to be given the same ring.
    if (_bucket) _bucket->BlockByFeature(this);
}

// A link is listed once, however often it registers.
void ChainRing::RegisterLink(ChainLink* link) {
    if (std::none_of(_links.begin(), _links.end(), [link](const ChainLink* each) { return each == link; }))
        _links.push_back(link);
}

// With two links, the first break only shortens the list; the second empties it and removes the
// ring.
void ChainRing::OnLinkBroken(ChainLink* link) {
    Forget(_links, link);
    if (_links.empty()) RemoveRing();
}

// May run again: RemoveRing clears _bucket, so the later call from OnDestroy finds nothing to
// release.
void ChainRing::ReleaseBlockImmediate() {
    if (_bucket) _bucket->ReleaseByFeature(this);
}

// A rope has pulled its bucket into a slot, chained or not.
void ChainRing::OnFrame() {
    if (!_bucket || !_bucket->area) return;
    // Goes over a copy, because BreakChain comes back through OnLinkBroken and erases from _links.
    // The last link to break also runs RemoveRing, which leaves _bucket null for the test below.
    for (ChainLink* link : std::vector(_links))
        if (link) link->BreakChain();
    if (_bucket) RemoveRing();                  // it had no links
}

// The block is lifted before SetAroundBuckets, so that whatever this works out finds the bucket
// without it.
void ChainRing::RemoveRing() {
    ReleaseBlockImmediate();
    if (_bucket) _bucket->SetAroundBuckets();
    // The ring lives on for 0.3 seconds while it shrinks. Without a bucket, OnFrame does nothing
    // in that time and OnDestroy releases nothing.
    _bucket = nullptr;
    if (LevelBase::instance) Forget(LevelBase::instance->chainBoxRings, this);
    const Ref<Object> ring = object;
    Tweens::NewSequence()
        .Append(Tweens::Scale(ring, 1.15f, 0.1f))
        .Append(Tweens::Scale(ring, 0, 0.2f).SetEase(Ease::InBack))
        .LinkTo(ring)
        .OnComplete([ring] { ring->Destroy(); });
}

// ---- its links

void ChainLink::Initialize(ChainRing* ring, Grid* linkedGrid) {
    _ring = ring;
    _linkedGrid = linkedGrid;
    // The link is tied to the bucket that stands here now, not to the cell; one that comes later
    // doesn't count.
    _linkedBucket = linkedGrid ? linkedGrid->bucket() : nullptr;
    if (ring) ring->RegisterLink(this);
    if (linkedGrid) linkedGrid->onBucketChanged.Add(this, &ChainLink::OnLinkedGridBucketChanged);
    // Comes after the ring and the bucket are set, so that Ring() and LinkedBucket() already
    // answer.
    if (auto* boost = Get<ChainLinkIdleShakeBoost>()) boost->BindBuckets();
}

// Needed for links that are destroyed without BreakChain, as when a chain is taken off the board
// whole.
void ChainLink::OnDestroy() {
    if (_linkedGrid) _linkedGrid->onBucketChanged.Remove(this, &ChainLink::OnLinkedGridBucketChanged);
}

// Reacts to the departure of the tied bucket only. A link whose cell was empty at the start has no
// bucket to match and doesn't break here.
void ChainLink::OnLinkedGridBucketChanged(Grid*, Bucket* previousBucket) {
    if (previousBucket && previousBucket == _linkedBucket) BreakChain();
}

void ChainLink::BreakChain() {
    _linkedGrid->onBucketChanged.Remove(this, &ChainLink::OnLinkedGridBucketChanged);
    PlayChainExplodeParticle();
    if (_ring) _ring->OnLinkBroken(this);
    // Has to come before the search for the last link, which would otherwise find this one and
    // keep the addon.
    if (LevelBase::instance) Forget(LevelBase::instance->chainBoxLinks, this);
    TryDestroyChainLinkAddonIfLastLinkOnBucket();
    object->Destroy();
}

void ChainLink::PlayChainExplodeParticle() const {
    FXPoolManager::PlayFX("particles/Particle_ChainExplode", Position(), object->Rotation());
    SoundManager::Play("Chain");
}

void ChainLink::TryDestroyChainLinkAddonIfLastLinkOnBucket() const {
    if (!_linkedBucket || !LevelBase::instance) return;
    const auto& links = LevelBase::instance->chainBoxLinks;
    // Two rings may be tied to one bucket and share its addon: when the first link breaks, the
    // other is still listed and the addon stays.
    const bool isLast = std::none_of(links.begin(), links.end(),
        [this](const ChainLink* link) { return link && link->LinkedBucket() == _linkedBucket; });
    if (isLast) ChainLinkAddon::DestroyAllUnderBuckets({_linkedBucket});
}

// ---- it follows both ends: a bucket rises as its lid opens, and a carrier may take the ring along

void ChainLink::Span(Object* from, Object* to) {
    _from = from;
    _to = to;
    // The distance at this moment counts as the rest length, so the link starts at scale 1.
    _length = glm::length(to->Position() - from->Position());
    Stretch();
}

void ChainLink::OnLateFrame() {
    // Stretch notes the versions of both poses, so a link between resting ends is left alone.
    if (_from && _to && (_from->PoseVersion() != _fromVersion || _to->PoseVersion() != _toVersion)) Stretch();
}

void ChainLink::Stretch() {
    _fromVersion = _from->PoseVersion();
    _toVersion = _to->PoseVersion();
    const Vector3 from = _from->Position(), to = _to->Position();
    Vector3 way = from - to;
    // Uses the full distance, before the height is reduced below: a link of rest length 2 whose
    // ends are now 3 apart gets 1.5 along its z axis. A rest length of 0 would divide by zero, so
    // the scale then stays.
    if (_length > 0) object->SetLocalScale({1, 1, glm::length(way) / _length});
    // Reduces the height for the direction only; the middle and the length still use the real
    // positions.
    way.y *= LevelManager::ChainLinkAnchorElevationScale;
    const auto* visual = Get<ChainLinkVisual>();
    // Ends that nearly coincide give no direction to look in, so the link stays unturned.
    const Quaternion look = glm::length(way) > 1e-5f ? LookRotation(way) : Quaternion(1, 0, 0, 0);
    // The offset stands on the right of the product and so turns the models about the link's own
    // axes.
    object->SetPose((from + to) * 0.5f, visual ? look * Euler(visual->anchorLookEulerOffset) : look);
}

// ---- looks

void ChainLinkAddon::DestroyAllUnderBuckets(const std::vector<Ref<Bucket>>& buckets) {
    // One addon for each bucket is enough, as AddonOn doesn't add a second. Empty entries are
    // skipped.
    for (Bucket* bucket : buckets)
        if (auto* addon = bucket ? bucket->object->GetInChildren<ChainLinkAddon>(true) : nullptr)
            addon->object->Destroy();
}

// At most one model shows; with both steps 0 none does.
void ChainLinkVisual::ApplyGridTopology(int rowStep, int columnStep) {
    if (modelHorizontal) modelHorizontal->SetActive(rowStep == 0 && columnStep != 0);
    if (modelVertical) modelVertical->SetActive(columnStep == 0 && rowStep != 0);
    if (modelDiagonal) modelDiagonal->SetActive(rowStep != 0 && columnStep != 0);
}

// For links without anchors, which Stretch doesn't turn.
void ChainLinkVisual::Configure(int rowStep, int columnStep, float columnSpacing, float rowSpacing) {
    ApplyGridTopology(rowStep, columnStep);
    float yaw = rowStep ? verticalYawDegrees : columnStep ? horizontalYawDegrees : 0;
    // With equal spacing, row step -1 and column step 1 give atan2(1, 1), 45 degrees; row step 1
    // and column step 1 give 135. The row step is negated, so a step to a lower row counts as
    // straight ahead.
    if (rowStep && columnStep)
        yaw = glm::degrees(std::atan2(float(columnStep) * columnSpacing, -float(rowStep) * rowSpacing)) +
              diagonalYawOffsetDegrees;
    object->SetLocalEuler({0, yaw, 0});
}

// ---- the builder's part

namespace {
struct ChainBoxParts {
    const Template *ring, *link, *addon;
};
}

// The level manager's own folder wins over the common one; null if neither has the part.
static const Template* FindPart(const char* name) {
    for (const std::string& folder : {LevelManager::instance->PrefabFolderPath(), std::string("Prefabs/")})
        if (ObjectFiles::HasTemplate(folder + name)) return LoadAsset<Template>(folder + name);
    return nullptr;
}

// Gives back the addon that an earlier link put there, so that links from several rings meet in
// one. Null without a bucket or a template.
static ChainLinkAddon* AddonOn(Bucket* bucket, const Template* prefab) {
    if (!bucket) return nullptr;
    if (auto* addon = bucket->object->GetInChildren<ChainLinkAddon>(true)) return addon;
    return prefab ? prefab->CreateAs<ChainLinkAddon>(bucket->mainBox ? bucket->mainBox.Get() : bucket->object)
                  : nullptr;
}

static void PlaceLink(const ChainBoxParts& parts, ChainRing* ring, Vector2Int ringCell, Grid* cell) {
    LevelBase* level = LevelBase::instance;
    const LevelManager& manager = **LevelManager::instance;
    const int rowStep = cell->row - ringCell.x, columnStep = cell->column - ringCell.y;
    Object* placed = Need(parts.link).Create(level->bucketParent);
    placed->name = Format("ChainLink_{0}{1}_to_{2}{3}", ringCell.x, ringCell.y, cell->row, cell->column);
    auto* visual = placed->Get<ChainLinkVisual>();
    auto* link = placed->Get<ChainLink>() ? placed->Get<ChainLink>() : placed->AddComponent<ChainLink>();
    if (ChainLinkAddon* addon = AddonOn(cell->bucket(), parts.addon)) {
        link->Span(ring->ChainAnchor(), addon->ChainAnchor());
        if (visual) visual->ApplyGridTopology(rowStep, columnStep);
    } else {
        // Without an addon there is no far anchor: the link lies midway between the two cells and,
        // as Span wasn't called, doesn't follow anything.
        placed->SetLocalPosition(
            (manager.CellPosition(ringCell.x, ringCell.y) + manager.CellPosition(cell->row, cell->column)) * 0.5f);
        if (visual) visual->Configure(rowStep, columnStep, manager.GridSpacing().y, manager.GridSpacing().x);
    }
    // Has to be there before Initialize, which looks for it to bind its buckets.
    if (!placed->Get<ChainLinkIdleShakeBoost>()) placed->AddComponent<ChainLinkIdleShakeBoost>();
    link->Initialize(ring, cell);
    level->chainBoxLinks.push_back(link);
}

void LevelManager::SpawnChainBoxes(LevelBase* levelBase, const LevelData& levelData) {
    if (levelData.chainBoxes.empty()) return;
    const ChainBoxParts parts{FindPart("ChainRing"), FindPart("ChainLink"), FindPart("ChainLinkAddon")};
    // The addon may be missing, as PlaceLink can do without it; the other two may not.
    if (!parts.ring || !parts.link) return LogWarning("ChainRing or ChainLink prefab not found in Resources");
    for (const ChainBoxData& data : levelData.chainBoxes) {
        const Grid* ringCell = levelBase->GridAt(data.ringRow, data.ringColumn);
        if (data.linkedPositions.empty() || !ringCell) continue;
        Bucket* bucket = ringCell->bucket();
        if (!bucket) {
            LogWarning("ChainBox: Ring grid [{0},{1}] has no bucket", data.ringRow, data.ringColumn);
            continue;
        }
        Object* placed = Need(parts.ring).Create(bucket->object);
        placed->name = Format("ChainRing_{0}_{1}", data.ringRow, data.ringColumn);
        auto* ring = placed->Get<ChainRing>() ? placed->Get<ChainRing>() : placed->AddComponent<ChainRing>();
        ring->Initialize(bucket);
        levelBase->chainBoxRings.push_back(ring);
        for (Vector2Int position : data.linkedPositions) {
            Grid* cell = levelBase->GridAt(position.x, position.y);
            if (!cell) continue;
            // The larger of the two distances must be 1. From ring (1, 1), cell (0, 0) gives 1 and
            // is tied, (3, 1) gives 2 and is refused, and the ring's own cell gives 0 and is
            // refused, too.
            if (std::max(std::abs(position.x - data.ringRow), std::abs(position.y - data.ringColumn)) == 1)
                PlaceLink(parts, ring, {data.ringRow, data.ringColumn}, cell);
            else
                LogWarning("ChainBox: Linked position [{0},{1}] is not 8-neighbor adjacent to ring [{2},{3}]",
                    position.x, position.y, data.ringRow, data.ringColumn);
        }
    }
}
