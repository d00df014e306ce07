#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "engine/platform/Haptics.h"
#include "engine/render/Particles.h"
#include "engine/scene/Time.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/offers/endless/EndlessOfferConveyorMotion.h"
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include <algorithm>

// A step is taken: its reward rises, its tile leaves to the left, the others ride one place, the next lock opens and
// breaks, and the tile that left comes back from the right with a new step.

namespace {
// Unscaled seconds from the start of the slide.
constexpr float RewardFlyDuration = 0.7f;
constexpr float UnlockOpenStart = 0.5f, UnlockOpenDuration = 0.18f;
constexpr float TileMovementStart = 0.7f, TileMovementStagger = 0.075f, TileMovementDuration = 0.6f;
constexpr float ConveyorTravelDuration = 0.975f;
constexpr float CurrentActivationStart = 1.375f, CurrentActivationDuration = 0.65f;
constexpr float IncomingStart = 1.45f, IncomingDuration = 0.38f;
constexpr float ClaimTransitionDuration = 2.025f, CompletionMargin = 0.16f;

Vector2 OutOfSight(const EndlessOfferTileView* tile) {
    const RectTransform *rect = tile->Rect(), *parent = rect->ParentRect();
    return {(parent ? parent->Size().x : 0) + rect->Size().x, 0};
}
}

bool EndlessOfferPanel::IsPresentingCompletion() const { return Time::UnscaledNow() < _completionPresentationUntil; }

void EndlessOfferPanel::CaptureSlots() {
    if (!_canonicalTiles.empty()) return;
    _canonicalTiles = _tiles;
    for (const EndlessOfferTileView* tile : _tiles) _slotPositions.push_back(tile->Rect()->AnchoredPosition());
}

void EndlessOfferPanel::StartSlide() {
    if (_state->IsComplete()) PresentCompletion(ClaimTransitionDuration + CompletionMargin);
    SoundManager::Play("Collect Coin");
    Haptics::Play(Haptic::Light);
    for (EndlessOfferTileView* tile : _tiles) tile->BlockActionInput();
    _tiles[0]->ShowClaimed();

    Sequence& slide = Tweens::NewSequence();
    _slideSequence = &slide;
    _tiles[0]->AppendRewardFly(slide, RewardFlyDuration);
    _tiles[0]->SendRewardHome();
    for (size_t slot = 0; slot < VisibleTileCount; slot++) {
        const Vector2 to = slot > 0 ? _slotPositions[slot - 1] : _slotPositions[0] - OutOfSight(_tiles[0]);
        slide.Insert(TileMovementStart + float(slot) * TileMovementStagger,
            UiMoves::AnchoredMove(_tiles[slot]->Rect(), to, TileMovementDuration).SetEase(Ease::InOutSine));
    }
    if (_conveyorMotion) {
        Sequence& belt = Tweens::NewSequence();
        _conveyorMotion->AppendSlideMotion(belt, ConveyorTravelDuration);
        slide.Insert(TileMovementStart, belt);
    }
    if (StepAt(0)) {
        _tiles[1]->InsertUnlockOpen(slide, UnlockOpenStart, UnlockOpenDuration);
        _tiles[1]->InsertCurrentActivation(slide, CurrentActivationStart, CurrentActivationDuration);
    }
    InsertIncomingTile(slide);
    slide.SetUnscaled().LinkTo(object).OnComplete([this] { FinishSlide(); });
    RefreshSubtitle();
}

void EndlessOfferPanel::InsertIncomingTile(Sequence& slide) {
    constexpr size_t lastSlot = VisibleTileCount - 1;
    const Ref<EndlessOfferTileView> tile = _tiles[0];
    const Vector2 end = _slotPositions[lastSlot], start = end + OutOfSight(tile);
    slide.InsertCallback(TileMovementStart + TileMovementDuration, [this, tile, start] {
        tile->ResetAnimationVisuals();
        tile->Rect()->SetAnchoredPosition(start);
        BindTile(tile, lastSlot);
    });
    if (!StepAt(lastSlot)) return;
    const auto place = [tile, start, end](
                           float progress) { tile->Rect()->SetAnchoredPosition(glm::mix(start, end, progress)); };
    slide.Insert(IncomingStart, Tweens::Value(0, 1, IncomingDuration, place).SetEase(Ease::OutCubic));
}

void EndlessOfferPanel::FinishSlide() {
    _slideSequence = nullptr;
    if (_conveyorMotion) _conveyorMotion->NormalizeSuccessfulSlide();
    std::rotate(_tiles.begin(), _tiles.begin() + 1, _tiles.end());
    _tiles.back()->Rect()->SetAnchoredPosition(_slotPositions.back());
    Render();
    if (!_state->IsComplete()) return;

    PresentCompletion(0);
    SoundManager::Play("Success");
    Haptics::Play(Haptic::Success);
    for (const Particles* particles : _completionParticles) {
        if (!particles) continue;
        particles->object->SetActive(true);
        Particles::RestartAll(particles->object);
    }
}

void EndlessOfferPanel::PresentCompletion(float secondsBefore) {
    _completionPresentationUntil =
        Time::UnscaledNow() + secondsBefore + std::max(0.0f, _completionPresentationDuration);
}

// All tiles go back to where the scene has them; the next rendering gives them their steps.
void EndlessOfferPanel::CancelSlide() {
    if (Tween* slide = std::exchange(_slideSequence, nullptr)) slide->Kill();
    if (object->IsBeingDestroyed() || _canonicalTiles.empty()) return;
    if (_conveyorMotion) _conveyorMotion->ResetMotion();
    _tiles = _canonicalTiles;
    for (size_t slot = 0; slot < VisibleTileCount; slot++) {
        if (!_tiles[slot]) continue;
        _tiles[slot]->Rect()->SetAnchoredPosition(_slotPositions[slot]);
        _tiles[slot]->ResetAnimationVisuals();
    }
}
