/*
 * Shows the next six steps of the chain on six tiles and sends taps on the first one to the
 * purchase service. Nothing is advanced here: the chain, purchase and price events lead to
 * RefreshFromStore, which loads the state anew and then either slides by one step or draws all
 * tiles at once. OnFrame polls for changes that come without an event. OnWake has to find the
 * references in place first, since the refreshing methods return early without them. _state holds
 * what is shown or being slid to, and the _lastRendered fields hold what was last drawn, for
 * comparison.
 */
#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/ui/Button.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupManager.h"
#include "liveops/offers/OfferPopupScheduler.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferConveyorMotion.h"
#include "liveops/offers/endless/EndlessOfferLocalization.h"
#include "liveops/offers/endless/EndlessOfferPurchaseIntentStore.h"
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "sdk/Dravik.h"

TYPE_TABLE(EndlessOfferPanel, OfferPanel, FIELD(_tiles), FIELD(_closeButton), FIELD(_timerLabel), FIELD(_subtitle),
    FIELD(_completionLabel), FIELD(_completionParticles), FIELD(_conveyorMotion),
    FIELD(_completionPresentationDuration));

using Words = EndlessOfferLocalization;
using Intents = Zubrik::LiveOpsRewards::EndlessOfferPurchaseIntentStore;

// Turns the out-parameter into an optional, so that a missing trusted time can't be mistaken for
// the timestamp 0.
static std::optional<int64_t> TrustedNow() {
    int64_t now = 0;
    return OfferPopupTime::TryGetLiveOpsUnixNowSeconds(now) ? std::optional(now) : std::nullopt;
}

void EndlessOfferPanel::OnWake() {
    OfferPanel::OnWake();
    // Only logged: a missing belt doesn't keep the panel from working, while each check below
    // leaves _referencesValidated false.
    if (!_conveyorMotion) LogError("[EndlessOfferPanel] The conveyor motion reference is missing.");
    if (_tiles.size() != VisibleTileCount)
        return LogError("[EndlessOfferPanel] Exactly six serialized tile views are required.");
    for (size_t slot = 0; slot < VisibleTileCount; slot++)
        if (!_tiles[slot]) return LogError("[EndlessOfferPanel] Tile view reference is missing at slot {0}.", slot);
    _referencesValidated = _closeButton && _timerLabel && _subtitle;
    if (!_referencesValidated)
        LogError("[EndlessOfferPanel] Close button, timer, and subtitle references are required.");
}

// The refresh must come before TrackImpression, which needs the _state that it loads. It may not
// slide, because the chain can have moved on while the panel was closed.
void EndlessOfferPanel::OnEnable() {
    Listen(true);
    if (!_referencesValidated) return;
    CaptureSlots();
    RefreshFromStore(false);
    RefreshLocalizedTexts();
    TrackImpression();
}

void EndlessOfferPanel::OnDisable() {
    Listen(false);
    CancelSlide();
    _nextClockRefreshAt = _completionPresentationUntil = 0;
    // Forgetting the id makes the next opening count as a new impression, even for the same event.
    _impressionEventId.clear();
    OfferPanel::OnDisable();
}

// One list serves both subscribing and unsubscribing, so a handler added here is also taken off
// again in OnDisable.
void EndlessOfferPanel::Listen(bool isOn) {
    Offers::Listen(isOn, *Texts::onChanged, this, &EndlessOfferPanel::RefreshLocalizedTexts);
    Offers::Listen(isOn, *BusSystem::OnLocalizationChange, this, &EndlessOfferPanel::OnLocalizationChange);
    Offers::Listen(isOn, *EndlessOfferStateStore::Changed, this, &EndlessOfferPanel::OnChainChanged);
    if (_closeButton) Offers::Listen(isOn, _closeButton->onClick, this, &EndlessOfferPanel::ClosePanel);
    BindStore(isOn ? IAPManager::Instance.Get().Get() : nullptr);
}

void EndlessOfferPanel::BindStore(IAPManager* store) {
    // Visits the old store and the new one: the old one is unsubscribed if it differs, the new one
    // subscribed. With null as the new store only the unsubscribing remains.
    for (IAPManager* each : {_subscribedIap.Get(), store}) {
        if (!each) continue;
        Offers::Listen(each == store, each->OnProductPurchaseResult, this, &EndlessOfferPanel::OnProductPurchaseResult);
        Offers::Listen(each == store, each->OnPriceUpdated, this, &EndlessOfferPanel::OnPriceUpdated);
    }
    _subscribedIap = store;
    // The baseline that OnFrame compares with, to notice a store that becomes ready later.
    _lastObservedIapReady = store && store->IsInitialized();
}

void EndlessOfferPanel::OnProductPurchaseResult(const std::string& productId, bool isSuccess) {
    // Only a success may slide, and even then RefreshFromStore slides only if the chain really
    // stands one step further.
    if (OfferIapIds::IsEndlessProduct(productId)) RefreshFromStore(isSuccess);
}

void EndlessOfferPanel::OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&) {
    if (OfferIapIds::IsEndlessProduct(productId)) RefreshFromStore(false);
}

// Once a second: the timer, and whatever has come or gone meanwhile.
void EndlessOfferPanel::OnFrame() {
    if (!_referencesValidated || !Offers::IsDue(_nextClockRefreshAt, 1)) return;
    IAPManager* store = IAPManager::Instance;
    // A null store counts as not ready, so a store that appears, vanishes, is replaced or finishes
    // its start-up each shows up here.
    const bool hasStoreChanged = store != _subscribedIap || (store && store->IsInitialized()) != _lastObservedIapReady;
    if (hasStoreChanged) BindStore(store);
    // A purchase that fails after its time-out raises no event.
    const bool hasWaitChanged = !IsSliding() && IsCurrentStepWaiting() != _lastRenderedWaiting;
    // The price check comes last because it asks for the price of each visible step that was drawn
    // without one; it is skipped when a cheaper test already calls for a refresh.
    if (hasStoreChanged || hasWaitChanged || TrustedNow().has_value() != _hasTrustedLiveOpsTime ||
        TryResolveMissingVisiblePrices())
        RefreshFromStore(false);
    TrackImpression();
    RefreshTimer();
}

// ---- what it shows

void EndlessOfferPanel::RefreshFromStore(bool allowSlide) {
    if (!_referencesValidated) return;
    // One that has ended, or whose time isn't trusted yet, is still shown.
    EndlessOfferEventState event;
    // The scheduler's current event goes first. The stored chain is the fallback, which keeps an
    // offer on screen after the configuration has dropped it.
    const bool hasEvent =
        OfferPopupScheduler::TryGetCurrentEndlessState(Offers::Config(), GameManager::PlayerLevel(), event) ||
        EndlessOfferStateStore::TryLoad(event);
    _hasTrustedLiveOpsTime = TrustedNow().has_value();
    // Each refresh also clears the message of an earlier failed tap, so such a message lasts only
    // until the next one.
    _statusKey = _hasTrustedLiveOpsTime ? nullptr : Words::SyncingOfferTimeKey;

    if (IsSliding()) {
        // During a slide _state is already the target. A refresh that finds the same event and
        // step, such as one for a price, lets the slide run on; anything else stops it and is
        // drawn at once.
        if (hasEvent && event.eventId == _state->eventId && event.nextStepIndex == _state->nextStepIndex) return;
        CancelSlide();
        allowSlide = false;
    }
    _state = hasEvent ? std::optional(event) : std::nullopt;
    // Slides only for exactly one step within the same event. From step 3 to 4 the belt moves;
    // from 3 to 5, or into another event, the tiles are simply redrawn.
    if (allowSlide && hasEvent && event.eventId == _lastRenderedEventId &&
        event.nextStepIndex == _lastRenderedNextStep + 1)
        StartSlide();
    else Render();
}

void EndlessOfferPanel::Render() {
    for (size_t slot = 0; slot < VisibleTileCount; slot++) BindTile(_tiles[slot], slot);
    // These three record what is now on screen. The next refresh measures its step against them,
    // and OnFrame looks for a changed waiting state.
    _lastRenderedEventId = _state ? _state->eventId : "";
    _lastRenderedNextStep = _state ? _state->nextStepIndex : -1;
    _lastRenderedWaiting = IsCurrentStepWaiting();
    RefreshSubtitle();
}

void EndlessOfferPanel::BindTile(EndlessOfferTileView* tile, size_t slot) {
    const EndlessOfferStep* step = StepAt(slot);
    // With nextStepIndex 3, slot 2 shows step 5. Slots past the end of the chain get a null step
    // and the index -1.
    const int stepIndex = step ? _state->nextStepIndex + int(slot) : -1;
    // Kept so that TryResolveMissingVisiblePrices can tell which tiles were drawn without a price.
    _renderedPrices[slot] = GetActualPrice(step);
    // Only the first tile can be current, and only while trusted time lies within the event.
    const bool isCurrent = step && slot == 0 && IsEventActive();
    tile->Bind(stepIndex, step,
        {.isCurrent = isCurrent,
            .isPurchasePending = isCurrent && IsWaitingForStore(stepIndex),
            .price = _renderedPrices[slot]},
        [this](int selected) { HandleTileSelected(selected); });
}

// The pointer leads into _state and is void once _state is replaced. Null means no event or a slot
// past the last step: with 26 steps and nextStepIndex 24, slots 0 and 1 are filled and slot 2 is
// null.
const EndlessOfferStep* EndlessOfferPanel::StepAt(size_t slot) const {
    if (!_state) return nullptr;
    const size_t index = size_t(_state->nextStepIndex) + slot;
    return index < _state->definition.steps.size() ? &_state->definition.steps[index] : nullptr;
}

// Empty stands for a free or missing step as well as for a price that isn't known yet.
std::string EndlessOfferPanel::GetActualPrice(const EndlessOfferStep* step) const {
    return step && step->IsPaid() ? Offers::StorePrice(step->sku) : "";
}

bool EndlessOfferPanel::TryResolveMissingVisiblePrices() const {
    // Free and missing steps stay empty on both sides of the test, so they never ask for a redraw.
    // During a slide the loop doesn't run at all.
    for (size_t slot = 0; slot < VisibleTileCount && !IsSliding(); slot++)
        if (_renderedPrices[slot].empty() && !GetActualPrice(StepAt(slot)).empty()) return true;
    return false;
}

bool EndlessOfferPanel::IsEventActive() const {
    const std::optional<int64_t> now = TrustedNow();
    return now && _state && EndlessOfferStateStore::IsActiveAt(&*_state, *now);
}

// A purchase is open, and it isn't one of this very step that may go to the store once more.
bool EndlessOfferPanel::IsWaitingForStore(int stepIndex) const {
    // One open purchase blocks the tile whichever step or event it belongs to; only the match
    // below lifts that.
    if (!_subscribedIap || !_subscribedIap->HasPendingEndlessPurchase()) return false;
    const EndlessOfferStep* step = StepAt(0);
    Intents::Intent intent;
    // The saved intent must agree in event, step, time window and product. A non-null step implies
    // that _state is set, so the comparisons after it may read _state.
    const bool canRetry = step && step->IsPaid() && _subscribedIap->CanRetryEndlessPurchase() &&
                          Intents::TryLoad(intent) && intent.eventId == _state->eventId &&
                          intent.stepIndex == stepIndex && intent.startUnix == _state->startUnix &&
                          intent.endUnix == _state->endUnix && intent.productId == step->sku;
    return !canRetry;
}

void EndlessOfferPanel::SetStatus(const char* key) {
    _statusKey = key;
    RefreshSubtitle();
}

void EndlessOfferPanel::RefreshSubtitle() {
    // During the slide after the last step _state is already complete, but the tiles still move,
    // so the closing text has to wait.
    const bool isComplete = _state && _state->IsComplete() && !IsSliding();
    const char* usualKey = _state ? Words::ClaimOffersKey : Words::UnavailableKey;
    Label* shown = isComplete && _completionLabel ? _completionLabel : _subtitle;
    // Works with one label or two: if both fields hold the same label, both comparisons are true
    // and it stays visible.
    Offers::SetActive(_completionLabel, _completionLabel == shown);
    Offers::SetActive(_subtitle, _subtitle == shown);
    if (!isComplete && !_statusKey && IsCurrentStepWaiting())  // its tile takes no taps
        return shown->SetText(Texts::Find("UIs", IAPManager::PaymentPendingText));
    // Completion outranks a status message, which outranks the pending payment, which outranks the
    // usual text.
    shown->SetText(Words::Get(isComplete ? Words::AllClaimedKey : _statusKey ? _statusKey : usualKey));
}

void EndlessOfferPanel::RefreshTimer() {
    const std::optional<int64_t> now = TrustedNow();
    // Without trusted time the label says that it is syncing; with time but no event it shows zero
    // seconds left.
    _timerLabel->SetText(
        "<sprite=clock 42><space=10>" +
        (now ? Words::FormatRemainingSeconds(_state ? _state->endUnix - *now : 0) : Words::Get(Words::SyncingKey)));
}

void EndlessOfferPanel::RefreshLocalizedTexts() {
    if (!_referencesValidated) return;
    for (Label* label : {_timerLabel, _subtitle, _completionLabel}) Offers::ApplyFont(label);
    RefreshSubtitle();
    RefreshTimer();
    for (EndlessOfferTileView* tile : _tiles) tile->RefreshLocalization();
}

// Once for each event and opening.
void EndlessOfferPanel::TrackImpression() {
    // IsEventActive must come first, as it vouches for _state. The exchange stores the id and
    // hands back the old one, so an equal old id means already sent. The id is stored before
    // sending, so a failing tracker isn't called again every second.
    if (!IsEventActive() || std::exchange(_impressionEventId, _state->eventId) == _state->eventId) return;
    try {
        Dravik::TrackCustomEventWithContext("Endless_Offer_Impression",
            JsonValue::Object({{"event_id", _state->eventId}, {"revision", _state->definition.revision},
                {"game_level", std::to_string(GameManager::PlayerLevel())}}));
    } catch (const std::exception& error) {
        LogWarning("[EndlessOfferPanel] Impression analytics failed: {0}", ReadableName(typeid(error)));
    }
}

// ---- taps

void EndlessOfferPanel::HandleTileSelected(int stepIndex) {
    // A tile may still carry the index of an earlier binding, so the index is checked against the
    // chain as it stands now.
    if (IsSliding() || !StepAt(0) || stepIndex != _state->nextStepIndex || IsWaitingForStore(stepIndex)) return;
    // The store may have appeared since the last poll in OnFrame; binding it here spares the
    // player a needless refusal.
    if (!_subscribedIap) BindStore(IAPManager::Instance);
    if (!_subscribedIap) return SetStatus(Words::StoreUnavailableKey);

    const EndlessOfferStep step = *StepAt(0);   // a copy: the chain may move on inside the calls below
    if (step.IsFree()) {
        // Success needs no redraw here: the store's change comes back through OnChainChanged,
        // which starts the slide.
        if (!_subscribedIap->TryClaimEndlessFreeStep(_state->eventId, stepIndex)) SetStatus(Words::ClaimFailedKey);
    } else if (!step.IsPaid()) SetStatus(Words::PurchaseCouldNotStartKey);
    else if (GetActualPrice(&step).empty()) SetStatus(Words::PriceUnavailableKey);
    else if (_subscribedIap->TryBuyEndlessStep(_state->eventId, stepIndex)) RefreshFromStore(false);
    else IAPManager::ShowFailUI("Satın alma başarısız oldu. Lütfen tekrar deneyin.");
}

void EndlessOfferPanel::ClosePanel() {
    CancelSlide();
    if (!OfferPopupManager::Instance && !OfferPopupsCanvasController::Instance)
        return LogError(
            "[EndlessOfferPanel] No OfferPopupManager or OfferPopupsCanvasController is available to close this panel.");
    // The popup manager goes first if it exists; the canvas controller is asked directly only
    // without it.
    if (OfferPopupManager::Instance) OfferPopupManager::Instance->CloseActiveOfferFromExit();
    else OfferPopupsCanvasController::Instance->CloseEndless();
}
