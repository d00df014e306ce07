/*
 * Runs a box that covers cells, hides what lies on them and counts buckets of its colour.
 * Initialize sets the count and listens for buckets that start to move; each match sends an orb,
 * and the count drops when the orb arrives. At zero, Open stops listening, releases the buckets
 * below and plays a sequence that shrinks the box, brings back what was hidden and destroys the
 * box. The sizes in hiddenScales link Hide at the start with RevealHidden at the end.
 */
#include "game/board/obstacles/ColorBox.h"
#include "engine/base/EnumName.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/ArrowBox.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/JellyWobble.h"
#include "game/board/obstacles/ObstacleBlocker.h"
#include "game/flow/BusSystem.h"
#include "game/flow/SoundManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelData.h"
#include "game/level/LevelManager.h"
#include "game/level/MetaLevel.h"
#include <algorithm>

RECORD_TABLE(ColorBox::ColorMaterial, FIELD(color), FIELD(material));
TYPE_TABLE(ColorBox, CounterBox, FIELD(jelly), FIELD(modelRenderer), FIELD(colorMaterials));

static constexpr float HIDDEN_SCALE = 0.001f;

// ---- at the start

void ColorBox::Initialize(LevelBase* levelBase, Grid* originGrid, BallTypes newColor, int count) {
    Cover(levelBase, originGrid);
    color = newColor;
    // At least 1, because OnOrbReached opens the box only on the step from 1 to 0; a box that
    // began at 0 would stay shut.
    counter = std::max(count, 1);
    // Asks coveredGrids, so it has to follow Cover.
    HideCellObjects(levelBase);
    BuildVisual();
    UpdateCounterText();
    BusSystem::OnBucketStartedMoving->Add(this, &ColorBox::OnBucketSentToSlot);
}

void ColorBox::HideCellObjects(const LevelBase* levelBase) {
    const auto isCovered = [this](const Grid* cell) {
        return cell &&
               std::any_of(coveredGrids.begin(), coveredGrids.end(), [cell](const Grid* each) { return each == cell; });
    };
    for (ArrowBox* arrow : levelBase->arrowBoxes)
        if (arrow && isCovered(arrow->HostGrid())) Hide(arrow->object);
    for (ObstacleBlocker* obstacle : levelBase->obstacles)
        if (obstacle && isCovered(obstacle->SourceGrid())) Hide(obstacle->object);
}

// The box's own material for a colour goes before the theme's; null if neither has one.
const Material* ColorBox::ResolveJellyMaterial(BallTypes ofColor) const {
    for (const ColorMaterial& own : colorMaterials)
        if (own.color == ofColor && own.material) return own.material;
    const MetaLevel* theme = MetaLevel::InUse();
    return theme ? theme->BucketMaterial(ofColor) : nullptr;
}

void ColorBox::BuildVisual() {
    material = ResolveJellyMaterial(color);
    // Without a material the looks stay as the template has them, and TintOrb and PlayTinted do
    // nothing.
    if (!material) return;
    if (modelRenderer) modelRenderer->SetSharedMaterial(material);
    if (numberText) numberText->outline = material->shade;
    if (jelly) jelly->Build();
}

// Buckets are hidden here, not in Initialize with the arrows and obstacles.
void ColorBox::OnStart() {
    for (Bucket* bucket : blockedBuckets)
        if (bucket) Hide(bucket->object);
}

void ColorBox::OnDestroy() { BusSystem::OnBucketStartedMoving->Remove(this, &ColorBox::OnBucketSentToSlot); }

// ---- what is below

void ColorBox::Hide(Object* hidden) {
    const Vector3 scale = hidden->LocalScale();
    const bool isFlat = std::min({std::abs(scale.x), std::abs(scale.y), std::abs(scale.z)}) < 0.01f;
    // Something already shrunk to almost nothing, for example by HIDDEN_SCALE, has no useful size
    // to return to, so it comes back at 1.
    hiddenScales.emplace_back(hidden, isFlat ? Vector3(1) : scale);
    hidden->SetLocalScale(HIDDEN_SCALE);
}

void ColorBox::RevealHidden() {
    for (const auto& [hidden, scale] : hiddenScales)
        if (hidden) Tweens::Scale(hidden, scale, 0.45f).SetEase(Ease::OutBack);
    // Open calls this twice; the empty list makes the second call do nothing.
    hiddenScales.clear();
}

// ---- counting

void ColorBox::OnBucketSentToSlot(Bucket* bucket) {
    // Sending an orb doesn't lower the counter, which is why IsSaturated is asked as well before
    // another one goes.
    if (isOpened || !bucket || bucket->ballType != color || IsSaturated()) return;
    SoundManager::Play("ColorBoxOrbSpawn");
    SpawnOrb(bucket, 0.35f, "ColorBoxOrbTouch");
}

void ColorBox::TintOrb(Object* orb) {
    if (!material) return;
    for (auto* renderer : orb->GetAllInChildren<MeshRenderer>(true)) renderer->SetSharedMaterial(material);
    for (auto* particles : orb->GetAllInChildren<Particles>(true)) particles->color = material->color;
}

void ColorBox::PlayTinted(Object* effect) {
    if (!effect || !material) return;
    for (auto* particles : effect->GetAllInChildren<Particles>(true)) {
        particles->color = material->color;
        // Particles drawn as meshes take the jelly's material; the others are only coloured.
        if (particles->look.mesh) particles->look.materials = {material};
    }
    PlayEffect(effect);
}

void ColorBox::OnOrbReached(Vector3 direction) {
    if (jelly) jelly->Hit(direction, 1);
    if (numberText) {
        // Finishes a punch that is still running, so that the next one starts from the full size
        // and quick hits don't add up.
        Tweens::Complete(numberText->object);
        Tweens::PunchScale(numberText->object, Vector3(0.35f), 0.3f, 6, 0.5f);
    }
    PlayTinted(orbPlaceParticle);
    // A counter of 2 goes to 1, then to 0 and opens the box. An orb that arrives after that finds
    // 0 and can't open it again.
    if (counter > 0 && --counter == 0) Open();
    UpdateCounterText();
}

void ColorBox::Open() {
    isOpened = true;
    SoundManager::Play("Unlock");
    BusSystem::OnBucketStartedMoving->Remove(this, &ColorBox::OnBucketSentToSlot);
    if (const Ref<Object> burst = destroyParticle) {
        // Detached, because the box is destroyed after 0.62 seconds while the burst has 3 seconds
        // to play out.
        burst->SetParent(nullptr);
        PlayTinted(burst);
        Tweens::DelayedCall(3, [burst] {
            if (burst) burst->Destroy();
        });
    }
    if (jelly) jelly->Hit(Vector3(0), 1.6f);
    // The steps last 0.15, 0.12 and 0.35 seconds, so the reveal at 0.55 begins while the box is
    // still shrinking. The tweens of the revealed objects are not part of this sequence, which
    // ends with the box.
    Tweens::NewSequence()
        .AppendInterval(0.15f)
        .Append(Tweens::Scale(boxVisual, boxVisual->LocalScale() * 1.12f, 0.12f))
        .Append(Tweens::Scale(boxVisual, 0, 0.35f).SetEase(Ease::InBack))
        .InsertCallback(0.55f, [this] { RevealHidden(); })
        .OnComplete([this] {
            RevealHidden();
            LookAtBoardAgain();
            object->Destroy();
        })
        .LinkTo(object);
    // Runs at once, not at the end of the sequence above.
    ReleaseBuckets();
}

// ---- the builder's part

void LevelManager::SpawnColorBoxes(LevelBase* levelBase, const LevelData& levelData) {
    // The template is loaded only if the level has such boxes.
    const auto* prefab = levelData.colorBoxes.empty() ? nullptr : LoadAsset<Template>("Prefabs_New/ColorBox");
    for (const ColorBoxData& data : levelData.colorBoxes) {
        Grid* origin;
        if (auto* box = CoveringBox::Spawn<ColorBox>(levelBase, prefab, "Color box", data.row, data.column, origin))
            box->Initialize(levelBase, origin, data.color, data.count);
    }
}
