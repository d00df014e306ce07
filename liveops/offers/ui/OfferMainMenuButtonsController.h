#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "liveops/offers/OfferPopupKind.h"

class OfferMainMenuButton;
struct OfferPopupConfig;

// Decides which buttons of the offers the main menu shows. Those that leave are gone before others come.
class OfferMainMenuButtonsController : public Component {
public:
    struct OfferButtonSlot {
        Ref<OfferMainMenuButton> button;
        OfferPopupKind kind = OfferPopupKind::BuyAll;
    };
    enum class SlotVisibilityPolicy : int32_t {
        ShowAllSlotsSubjectToGlobalRules,
        ShowOnlyMatchingRemotePrimaryForToday,
        ShowOnlySlotsWithActiveCampaign
    };

    static PerRun<Ref<OfferMainMenuButtonsController>> Instance;

    void Refresh();                             // at any time; requests during a pass cause one more
    RectTransform* TryGetSpawnRectForKind(OfferPopupKind kind) const;
    void NotifyOfferRowExitBegan() { _activeOfferRowExitTweens++; }
    void NotifyOfferRowExitEnded() { _activeOfferRowExitTweens = std::max(0, _activeOfferRowExitTweens - 1); }

    // Set in the scene file.
    std::vector<OfferButtonSlot> slots;
    bool honorRemoteOffersEnabled = true, honorMinPlayerLevel = true;
    bool hideSlotWhenTrackFullyPurchased = true, hideSlotsWhenOfferUiBlocked = false;
    // These two ask for nothing that isn't asked anyway: no button is there without its campaign.
    SlotVisibilityPolicy visibilityPolicy = SlotVisibilityPolicy::ShowOnlyMatchingRemotePrimaryForToday;
    bool requireActiveCampaignToShowSlot = false;

protected:
    void OnWake() override { Instance = this; }
    void OnEnable() override;
    void OnStart() override { Refresh(); }
    void OnDisable() override;

private:
    struct Decision {
        bool isVisible = false, isPressable = false;
    };
    void Listen(bool isOn);
    void OnProgressionChanged(int, int) { Refresh(); }
    void OnPurchaseResult(bool isSuccess);
    void OnSceneLoaded(Scene*);
    Routine FollowCalendar();
    Routine RunPasses();
    std::vector<Decision> TakeSnapshot() const;
    Decision Decide(const OfferButtonSlot& slot, const OfferPopupConfig& config) const;
    void SendAwayLeavers(const std::vector<Decision>& snapshot);
    void Apply(const std::vector<Decision>& snapshot);

    std::vector<bool> _slotVisiblePrev;
    int _activeOfferRowExitTweens = 0;
    Routine _sequencedRefresh, _sceneReadyRefresh;
    bool _refreshRunning = false, _refreshRequested = false;
};
