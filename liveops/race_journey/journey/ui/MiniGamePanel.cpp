#include "liveops/race_journey/journey/ui/MiniGamePanel.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/ui/EventReward.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/journey/ui/GlimraJourneyOnboardings.h"
#include "liveops/race_journey/journey/ui/MiniGameCard.h"
#include "liveops/race_journey/journey/ui/StageGateAnimator.h"

TYPE_TABLE(
    GlimraJourney::MiniGameTier, Component, FIELD(rewardText), FIELD(boosterText), FIELD(boosterIcon), FIELD(slots));
TYPE_TABLE(GlimraJourney::MiniGamePanel, Panel, FIELD(cards), FIELD(tiers), FIELD(closeButton),
    FIELD(miniGameOnboarding), FIELD(bottomItems), FIELD(midItems), FIELD(topItems), FIELD(fitHeightToDoorOpening),
    FIELD(gateFitPadding), FIELD(gatePreviewScaleFallback), FIELD(gatePreviewAnchoredOffset),
    FIELD(expandToFullscreenDuration), FIELD(decorIntroDuration), FIELD(decorIntroSettle), FIELD(decorIntroPeakScale),
    FIELD(decorIntroRowStagger), FIELD(decorIntroStartDelay));

namespace GlimraJourney {

static std::optional<MiniGameSaveData>& Game() { return Journey().currentData.miniGameState; }

// ---- the paytable

void MiniGameTier::ShowReward(const RewardItem& reward) {
    rewardText->SetText("<sprite=coin><space=8>" + std::to_string(reward.coins));
    boosterIcon->object->SetActive(reward.HasBooster());
    if (!reward.HasBooster()) return;
    boosterIcon->sprite = EventRewardIcon(BoosterRewardKind(std::max(BoosterPlace(reward.boosterType), 0)));
    boosterText->SetText("+" + std::to_string(reward.boosterAmount));
}

static void PopIntoSocket(Object* slot) {
    slot->SetLocalScale(0);
    Need<CanvasGroup>(slot).alpha = 0;
    Sequence& popping = Tweens::NewSequence();
    popping.Append(Tweens::Scale(slot, 1.18f, 0.28f).SetEase(Ease::OutBack));
    popping.Join(UiMoves::Fade(slot->Get<CanvasGroup>(), 1, 0.2f)).Append(Tweens::Scale(slot, 1, 0.12f));
    popping.Append(Tweens::PunchScale(slot, Vector3(0.12f), 0.22f, 6, 0.55f)).SetUnscaled().SetTarget(slot);
}

void MiniGameTier::ShowFound(int count, bool animate) {
    for (int i = 0; i < int(slots.size()); i++) {
        Object* slot = slots[size_t(i)];
        if (!animate) Tweens::Kill(slot, true);
        else if (i < count && !slot->IsActiveSelf()) PopIntoSocket(slot);
        slot->SetActive(i < count);
    }
}

// ---- opening and closing

void MiniGamePanel::OnWake() {
    closeButton->onClick.Add(this, &MiniGamePanel::OnCloseClicked);
    for (MiniGameCard* card : cards) card->OnCardClicked.Add(this, &MiniGamePanel::OnCardClicked);
}

void MiniGamePanel::Open(Callback<void()> onCompleted, Callback<void()> onClosed) {
    Active(true);
    if (SetupBoard()) BeginPlaying(std::move(onCompleted), std::move(onClosed));
    else if (onClosed) onClosed();
}

void MiniGamePanel::Close() {
    miniGameOnboarding->HideImmediate();
    Active(false);
    RestoreHomeTransformImmediate();
}

void MiniGamePanel::StayUntilCovered() {
    Active(true);
    group()->interactable = group()->blocksTouches = false;
    Tweens::DelayedCall(0.2f, [this] { Close(); }).SetUnscaled().SetTarget(this);
}

bool MiniGamePanel::SetupBoard() {
    if (!Game() || Game()->boardSymbols.size() != cards.size()) {
        LogWarning("[MiniGamePanel] Geçerli bir mini-game state bulunamadı. Panel açılmayacak.");
        Close();
        return false;
    }
    const StageRewardConfig rewards = Journey().config.GetStageReward(Game()->stageIndex);
    for (CardSymbol symbol : {Low, Mid, High}) tiers[symbol]->ShowReward(rewards.Of(symbol));
    for (size_t i = 0; i < cards.size(); i++)
        cards[i]->Setup(int(i), Game()->boardSymbols[i], Game()->revealedCards[i]);
    UpdateSockets(false);
    return true;
}

void MiniGamePanel::BeginPlaying(Callback<void()> onCompleted, Callback<void()> onClosed) {
    onGameCompletedCallback = std::move(onCompleted);
    onClosedCallback = std::move(onClosed);
    object->SetAsLastSibling();
    PlayDecorIntro();
    TryStartOnboarding();
    AssertInteractiveAfterGateHandoff();
    isProcessingCard = false;
    if (Game()->IsWon()) GameOverSequence(Game()->matchedSymbol);
}

void MiniGamePanel::PlayDecorIntro() {
    Tweens::Kill(this, true);
    Sequence& intro = Tweens::NewSequence();
    float start = decorIntroStartDelay;
    for (Object* row : {bottomItems, midItems, topItems}) {
        intro.Insert(start, Tweens::Scale(row, decorIntroPeakScale, decorIntroDuration).SetEase(Ease::OutBack));
        intro.Insert(start + decorIntroDuration, Tweens::Scale(row, 1, decorIntroSettle));
        start += decorIntroRowStagger;
    }
    intro.SetUnscaled().SetTarget(this);
}

void MiniGamePanel::OnCloseClicked() {
    if (Journey().currentData.HasUnclaimedMiniGameReward()) return Complete();
    if (isProcessingCard) return;  // a card that was seen is saved first
    const Callback<void()> next = onClosedCallback;
    Close();
    if (next) next();
}

// ---- in the gate

bool MiniGamePanel::PrepareForGateView(const StageGateAnimator& gate) {
    return PrepareForGateView(gate.MiniGameSlot());
}

bool MiniGamePanel::PrepareForGateView(Object* gateSlot) {
    RestoreHomeTransformImmediate();
    Active(true);
    if (!SetupBoard()) return false;
    group()->interactable = group()->blocksTouches = false;
    closeButton->object->SetActive(false);

    homeParent = object->Parent();
    RectTransform* rect = RectTransform::Of(object);
    const Vector2 homeSize = rect->ParentRect()->Size();
    const auto* gate = gateSlot->GetInParents<StageGateAnimator>();
    LastGatePreviewScale = gate && fitHeightToDoorOpening
                               ? gate->OpeningHeight() * std::clamp(gateFitPadding, 0.5f, 1.2f) / homeSize.y
                               : gatePreviewScaleFallback;
    if (gate) {  // the dive ends at the edges of the display, also of a tablet's
        RectTransform* slot = RectTransform::Of(gateSlot);
        slot->SetWidth(std::max(slot->Size().x, Display::Size().x / Canvas::Scale() * LastGatePreviewScale));
    }
    object->SetParent(gateSlot, false);
    rect->SetAnchors(Vector2(0.5f), Vector2(0.5f));
    rect->SetSize(homeSize);
    rect->SetAnchoredPosition(gatePreviewAnchoredOffset);
    object->SetLocalScale(LastGatePreviewScale);
    return true;
}

void MiniGamePanel::RestoreHomeTransformImmediate() {
    if (!homeParent) return;
    object->SetParent(std::exchange(homeParent, nullptr), false);
    object->SetLocalScale(1);
    Need<RectTransform>(this).Place();
}

void MiniGamePanel::ClaimFullscreenAfterDive(Callback<void()> onCompleted, Callback<void()> onClosed) {
    RestoreHomeTransformImmediate();
    BeginPlaying(std::move(onCompleted), std::move(onClosed));
}

Routine MiniGamePanel::CoExpandToFullscreen(
    float duration, Callback<void()> onCompleted, Callback<void()> onClosed, Callback<void()> onReparented) {
    const float seconds = duration < 0 ? expandToFullscreenDuration : duration;
    if (homeParent) object->SetParent(homeParent);  // it still looks the same
    object->SetAsLastSibling();
    if (onReparented) onReparented();
    Tweens::LocalMove(object, Vector3(0), seconds).SetEase(Ease::Linear).SetUnscaled().SetTarget(this);
    Tweens::Scale(object, 1, seconds).SetEase(Ease::Linear).SetUnscaled().SetTarget(this);
    co_await UnscaledSeconds(seconds);
    RestoreHomeTransformImmediate();
    if (onReparented) onReparented();
    BeginPlaying(std::move(onCompleted), std::move(onClosed));
}

void MiniGamePanel::AssertInteractiveAfterGateHandoff() {
    group()->interactable = group()->blocksTouches = true;
    RefreshInput();
}

// ---- playing

void MiniGamePanel::TryStartOnboarding() {
    constexpr int shown = MiniGameLogic::TutorialForcedCardIndex;
    if (miniGameOnboarding->ShouldShowForCurrentStage() && Game()->boardSymbols[shown] != High) {
        MiniGameLogic::EnsureSymbolAtIndex(Game()->boardSymbols, shown, High);
        Journey().SaveData();
        SetupBoard();
    }
    const bool hasStarted = miniGameOnboarding->TryStart([this] { RefreshInput(); }, [this] { Turn(shown); });
    if (!hasStarted && Game()->HasAnyRevealedCard()) Journey().MarkMiniGameOnboardingSeen();
}

void MiniGamePanel::RefreshInput() {
    const bool isBlocked = miniGameOnboarding->IsRunning();
    closeButton->object->SetActive(!isBlocked && !Journey().currentData.HasUnclaimedMiniGameReward());
    for (MiniGameCard* card : cards) card->SetInteractable(!isBlocked && !card->IsRevealed());
}

void MiniGamePanel::OnCardClicked(int index) {
    if (!isProcessingCard && !miniGameOnboarding->IsRunning()) Turn(index);
}

void MiniGamePanel::Turn(int index) {
    MiniGameCard* card = cards[size_t(index)];
    if (!Game() || card->IsRevealed()) return;
    isProcessingCard = true;
    card->FlipToFront([this, index] { OnTurned(index); });
}

void MiniGamePanel::OnTurned(int index) {
    isProcessingCard = false;
    Journey().RevealCard(index);
    if (!Game()) return;
    UpdateSockets(true);
    if (!Game()->IsWon()) return;
    Haptics::Play(Haptic::Light);
    GameOverSequence(Game()->matchedSymbol);
}

void MiniGamePanel::UpdateSockets(bool animate) {
    const std::array<int, 3> counts = MiniGameLogic::CountRevealedSymbols(*Game());
    for (CardSymbol symbol : {Low, Mid, High}) tiers[symbol]->ShowFound(counts[symbol], animate);
}

Routine MiniGamePanel::GameOverSequence(int winningSymbol) {
    isProcessingCard = true;
    closeButton->object->SetActive(false);
    co_await UnscaledSeconds(0.4f);
    SoundManager::Play("Success");
    for (MiniGameCard* card : cards) {
        if (card->SymbolIndex() != winningSymbol) continue;
        card->RevealInstant();
        card->HighlightAsWinner();
    }
    co_await UnscaledSeconds(1.5f);
    Complete();
}

void MiniGamePanel::Complete() {
    if (const Callback<void()> next = std::exchange(onGameCompletedCallback, nullptr)) next();
}

}
