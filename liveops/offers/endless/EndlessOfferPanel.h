#pragma once
#include "app/services/purchases/IAPManager.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "liveops/offers/ui/OfferPopupsCanvasController.h"
#include <array>

class EndlessOfferConveyorMotion;
class EndlessOfferTileView;
class Sequence;

// The screen of the endless offer: the next six steps of the chain as tiles on a belt. Taking a step is the purchase
// service's business; when the chain has moved on by one, the tiles slide after it.
class EndlessOfferPanel : public OfferPanel {
public:
    static constexpr size_t VisibleTileCount = 6;

    bool IsPresentingCompletion() const;
    bool IsSliding() const { return _slideSequence != nullptr; }
    void ClosePanel();
    void HandleTileSelected(int stepIndex);

    // Set in the scene file.
    std::vector<Ref<EndlessOfferTileView>> _tiles;          // by slot; each slide turns the list by one
    Ref<Button> _closeButton;
    Ref<Label> _timerLabel, _subtitle, _completionLabel;    // the last two may be one
    std::vector<Ref<Particles>> _completionParticles;
    Ref<EndlessOfferConveyorMotion> _conveyorMotion;
    float _completionPresentationDuration = 2.5f;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void Listen(bool isOn);
    void BindStore(IAPManager* store);
    void OnChainChanged() { RefreshFromStore(true); }
    void OnProductPurchaseResult(const std::string& productId, bool isSuccess);
    void OnPriceUpdated(const std::string& productId, const IAPManager::ProductPriceInfo&);
    void OnLocalizationChange(std::string) { RefreshLocalizedTexts(); }

    void RefreshFromStore(bool allowSlide);
    void Render();
    void BindTile(EndlessOfferTileView* tile, size_t slot);
    const EndlessOfferStep* StepAt(size_t slot) const;
    std::string GetActualPrice(const EndlessOfferStep* step) const;
    bool TryResolveMissingVisiblePrices() const;
    bool IsEventActive() const;
    bool IsWaitingForStore(int stepIndex) const;
    bool IsCurrentStepWaiting() const { return _state && IsWaitingForStore(_state->nextStepIndex); }
    void SetStatus(const char* key);
    void RefreshSubtitle();
    void RefreshTimer();
    void RefreshLocalizedTexts();
    void TrackImpression();

    // EndlessOfferPanel.Slide.cpp
    void CaptureSlots();
    void StartSlide();
    void InsertIncomingTile(Sequence& slide);
    void FinishSlide();
    void PresentCompletion(float secondsBefore);
    void CancelSlide();

    std::vector<Vector2> _slotPositions;
    std::vector<Ref<EndlessOfferTileView>> _canonicalTiles;
    std::array<std::string, VisibleTileCount> _renderedPrices;
    std::optional<EndlessOfferEventState> _state;           // during a slide already the one that it leads to
    Ref<IAPManager> _subscribedIap;
    bool _lastObservedIapReady = false;
    Ref<Tween> _slideSequence;
    std::string _lastRenderedEventId, _impressionEventId;
    int _lastRenderedNextStep = -1;
    bool _lastRenderedWaiting = false;
    double _nextClockRefreshAt = 0, _completionPresentationUntil = 0;       // unscaled seconds
    bool _hasTrustedLiveOpsTime = false, _referencesValidated = false;
    const char* _statusKey = nullptr;           // none: the usual subtitle
};
