#pragma once
#include "liveops/offers/OfferPopupKind.h"
#include <string>

class DateTime;
struct EndlessOfferEventState;
struct OfferPopupConfig;
struct OfferPopupImpressionState;
struct OfferPopupTriggerState;

// Turns a finished level into at most one offer that pops up on the main menu, and keeps the campaigns in step with
// the calendar. A level waits, also over a restart, until an offer was shown or none is due.
class OfferPopupScheduler {
public:
    static constexpr const char* TriggerStateKey = "OfferPopup_TriggerState_v2";
    static constexpr int DecisionHistoryLimit = 12;

    static void RegisterLevelResult(bool won);  // counts once for each load of the level's scene
    static bool HasPendingLevelReturn();
    static void TryPresentOfferOnMainMenu();
    static void RegisterImpression(OfferPopupKind kind, bool isAutomatic);

    // The calendar. The first and the last also open an endless event that is due.
    static void EnsureScheduledCampaigns(const OfferPopupConfig* config);
    static void EnsureTrackCampaign(
        OfferPopupKind kind, const DateTime& utcNow, int lookBackDays, const OfferPopupConfig& config);
    static bool TryGetCurrentEndlessState(
        const OfferPopupConfig* config, int playerLevel, EndlessOfferEventState& state);
    static bool IsKindEligibleForAutoPopup(const OfferPopupConfig* config, OfferPopupKind kind);
    static int ActiveCampaignMask(const OfferPopupConfig* config);

    static std::string TryGetBlockingUiReason(const OfferPopupConfig* config);  // empty: none
    static bool HasBlockingUi(const OfferPopupConfig* config) { return !TryGetBlockingUiReason(config).empty(); }

    // Hooks without an effect: an impression settles everything.
    static void RegisterSkipGateAfterCloseOrPurchase() {}
    static void OnAutoOfferPopupDismissedOrPurchased(OfferPopupKind) {}
    static void TryAutoPopupOnMainMenuButtonFirstShown(OfferPopupKind) {}

    static OfferPopupTriggerState& State();
    static void SaveState();
    static std::string TodayKeyServerUtc();

    // For testers.
    static std::string GetDecisionReport();
    static std::string GetTriggerDiagnostics();
    static int GetSnapshotTotalDailyCount(OfferPopupTriggerState state, const std::string& dayKey);
    static OfferPopupImpressionState GetSnapshotImpression(
        const OfferPopupTriggerState& state, int code, const std::string& offerId);

private:
    static void ConsumeBecauseDisabled();
    static void Decide(const OfferPopupConfig& config, int activeMask);
    static void Present(const OfferPopupConfig& config, int offerCode, int readyMask);
    static void RecordDecision(const char* type, const std::string& details);
    static std::string BuildDecisionSnapshot(
        const OfferPopupConfig& config, int activeMask, int readyMask, int selectedCode);
};
