/*
 * Shows one icon while at least one campaign is active that this player is able to open, and hides
 * it otherwise. The widget remembers nothing between calls: enabling it and each of the four
 * events it listens to lead to Refresh, which asks the stores and the config afresh. Listening
 * lasts from OnEnable to OnDisable.
 */
#include "liveops/offers/ui/OfferPopupHudWidget.h"
#include "engine/base/TypeTable.h"
#include "game/flow/GameManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferSurroundings.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include <algorithm>

TYPE_TABLE(OfferPopupHudWidget, Component, FIELD(iconRoot), FIELD(buttons), FIELD(requirePurchaseToShow));

void OfferPopupHudWidget::OnEnable() {
    Listen(true);
    Refresh();
}

void OfferPopupHudWidget::Listen(bool isOn) {
    for (Event<>* event : {&*OfferPopupStateStore::OnStateChanged, &*EndlessOfferStateStore::Changed,
             &*OfferPopupTime::OnDebugTimeChanged, &*OfferPopupTime::OnServerTimeResynced})
        Offers::Listen(isOn, *event, this, &OfferPopupHudWidget::Refresh);
}

// Who can't open an offer would look for it in vain: yet, or any more, for campaigns outlive the switch of the offers.
static bool CanBeOpened(OfferCampaignTrack track) {
    // Without a config nothing is ruled out, and the campaign state alone decides.
    const OfferPopupConfig* config = Offers::Config();
    const int code = int(track) + FirstOfferCode;
    return !config || (config->offersEnabled && config->IsOfferEnabled(code) &&
                          GameManager::PlayerLevel() >= config->GetUnlockLevel(code));
}

void OfferPopupHudWidget::Refresh() {
    bool isShown = false;
    // Unknown is tried too, as the last index; the first track that passes ends the loop.
    for (int index = 0; index <= int(OfferCampaignTrack::Unknown) && !isShown; index++) {
        const auto track = OfferCampaignTrack(index);
        isShown = OfferPopupStateStore::IsCampaignActive(track) && CanBeOpened(track) &&
                  (!requirePurchaseToShow || OfferPopupStateStore::HasAnyPurchaseInTrack(track));
    }
    const auto first =
        std::ranges::find_if(buttons, [](const Object* button) { return button && button->IsActiveSelf(); });
    // With no active button the icon keeps its present parent.
    if (iconRoot && first != buttons.end()) iconRoot->SetParent(*first, false);
    Offers::SetActive(iconRoot, isShown);
}
