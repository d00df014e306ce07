/*
 * Builds the reports of live events and gives them to Dravik as custom events with a JSON context.
 * A method starts the context with its own keys, lets Merged add what the record arguments yield,
 * and passes it to Send, which adds the step and reports at once. The end of an event goes another
 * way: its finished context waits in SendWhenSaved for a save. The two earlier forms take plain
 * numbers instead of records and build their whole context by hand.
 */
#include "app/services/analytics/LiveOpsRecords.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Callback.h"
#include "engine/platform/Preferences.h"
#include "sdk/Dravik.h"

namespace {
// Both forms of LiveOps_EventJoined report under this name, and both of LiveOps_MilestoneCompleted
// under the next, so a receiver meets two shapes of context for one event.
constexpr const char* joined = "live_ops_eventjoined";
constexpr const char* milestoneCompleted = "live_ops_milestonecompleted";

// The event's own keys, then those of the records.
JsonValue Merged(std::initializer_list<JsonMember> ownKeys, const auto&... records) {
    // The fold goes through the records from left to right and adds them to the same object, so
    // the order of the arguments is the order of adding. Without records the context holds the own
    // keys alone.
    JsonValue context = JsonValue::Object(ownKeys);
    (DictionaryExtensions::AddRange(context, records.ToEventContext()), ...);
    return context;
}

JsonValue WithStep(JsonValue context, const std::string& eventStep) {
    // An event without a step gets no event_step key at all, rather than an empty text.
    if (!eventStep.empty()) context.Set("event_step", eventStep);
    return context;
}

// Takes the context by value, so that a caller can move it in and it needn't be copied on its way
// through WithStep.
void Send(const char* eventName, JsonValue context, const std::string& eventStep = "") {
    Dravik::TrackCustomEventWithContext(eventName, WithStep(std::move(context), eventStep));
}
}

void PuzzleAnalytics::SendWhenSaved(const std::string& eventName, const JsonValue& context) {
    // The callback can run long after this method has returned, so it captures copies; references
    // to the name and the context would dangle by then.
    Preferences::File().WhenSaved([=] { Dravik::TrackCustomEventWithContext(eventName, context); });
}

void PuzzleAnalytics::LiveOps_EventJoined(const std::string& name, const LOGeneral& general,
    const LOProgression& progression, const LOMultipliers& multiplier, const LOCurrency& currency,
    const std::string& eventStep) {
    Send(joined, Merged({{"name", name}}, general, progression, multiplier, currency), eventStep);
}

void PuzzleAnalytics::LiveOps_MilestoneCompleted(const std::string& name, const LOGeneral& general,
    const LOProgression& progression, const LOMultipliers& multiplier, const LOCurrency& currency,
    const std::string& eventStep) {
    JsonValue context = Merged({{"name", name}}, general, progression, multiplier, currency);
    // pass_status is read from the progression record but set here, as a key of this report;
    // without a track type ValueOrNull fills its place.
    context.Set("pass_status", ValueOrNull(progression.rewardTrackType));
    Send(milestoneCompleted, std::move(context), eventStep);
}

void PuzzleAnalytics::LiveOps_ItemTransaction(const std::string& name, const LOGeneral& general,
    int currentMilestoneLevel, const std::string& itemName, const std::string& transactionTypeInOrOut, int nbUnits,
    std::optional<int> stageNumber) {
    // Until InitializeManager exists and has its remoteBoosterConfig, the transaction is dropped;
    // nothing is queued for later.
    if (!InitializeManager::instance || !InitializeManager::instance->remoteBoosterConfig) return;
    // Only the general record is merged, so the milestone level comes from the parameter.
    // reward_track_type is the text "null", while an absent stage number goes through ValueOrNull.
    Send("live_ops_itemtransaction",
        Merged({{"name", name}, {"milestone_level", currentMilestoneLevel}, {"milestone_type", "Progression"},
                   {"reward_track_type", "null"}, {"days_since_install", GetDaysSinceInstall()},
                   {"item_name", itemName}, {"transaction_type", transactionTypeInOrOut}, {"nb_units", nbUnits},
                   {"stage_number", ValueOrNull(stageNumber)}, {"booster_name", BoosterNames()}},
            general));
}

void PuzzleAnalytics::LiveOps_Impressions(const std::string& name, const LOGeneral& general,
    const LOProgression& progression, const LOMultipliers& multiplier, const LOCurrency& currency,
    ImpressionTrigger trigger) {
    const char* cause = trigger == ImpressionTrigger::Automatic ? "Automatic" : "Manual";
    Send("live_ops_impressions",
        Merged({{"name", name}, {"impression_trigger", cause}}, general, progression, multiplier, currency));
}

void PuzzleAnalytics::LiveOps_EventCompleted(const std::string& name, const LOGeneral& general,
    const LOProgression& progression, const LOMultipliers& multiplier, const LOCurrency& currency, int maxMilestone,
    int maxWinStreakEver, std::optional<TrackStatus> finalTrackStatus, std::optional<int> maxStageCompleted,
    std::optional<int> tournamentPlacement, const std::string& eventStep) {
    // The empty case must be tested first: an optional without a value equals neither status and
    // would end up as "Free".
    const char* track = !finalTrackStatus ? "null" : finalTrackStatus == TrackStatus::Premium ? "Premium" : "Free";
    // This report doesn't pass through Send, so WithStep is called here. The context is finished
    // now, and later changes of the player's progress don't reach the waiting report.
    SendWhenSaved("live_ops_eventcompleted",
        WithStep(Merged({{"name", name}, {"max_milestone_level", maxMilestone}, {"max_win_streak", maxWinStreakEver},
                            {"final_track_status", track}, {"max_stage_completed", ValueOrNull(maxStageCompleted)},
                            {"tournament_placement", ValueOrNull(tournamentPlacement)}},
                     general, progression, multiplier, currency),
            eventStep));
}

void PuzzleAnalytics::LiveOps_IAPRewarded(const std::string& name, const LOGeneral& general,
    const LOProgression& progression, const LOMultipliers& multiplier, const LOCurrency& currency) {
    // There is no step to pass on, so Send's empty default leaves event_step out.
    Send("live_ops_iaprewarded", Merged({{"name", name}}, general, progression, multiplier, currency));
}

// ---- the earlier forms

void PuzzleAnalytics::LiveOps_EventJoined(
    const std::string& name, int latestCompletedGameLevel, int gameCoinBalanceAtJoin) {
    using std::to_string;
    // Level 12 goes out as "12". The days since the installation are counted at the moment of the
    // call and come from no argument.
    Send(joined, JsonValue::Object({{"name", name}, {"game_level", to_string(latestCompletedGameLevel)},
                     {"days_since_install", to_string(GetDaysSinceInstall())},
                     {"game_coin_balance", to_string(gameCoinBalanceAtJoin)}}));
}

void PuzzleAnalytics::LiveOps_MilestoneCompleted(const std::string& name, int latestCompletedGameLevel,
    int milestoneLevelJustCompleted, int attemptsToComplete, int gameCoinBalanceAtCompletion,
    int liveOpsCurrencyBalance, int liveOpsCurrencyCollectedSincePrev, int liveOpsCurrencyUsedSincePrev) {
    using std::to_string;
    // The balance and the collected and used amounts go out as the caller gives them; nothing here
    // compares them, so the caller must take them at the same moment.
    Send(milestoneCompleted, JsonValue::Object({{"name", name}, {"game_level", to_string(latestCompletedGameLevel)},
                                 {"milestone_level", to_string(milestoneLevelJustCompleted)},
                                 {"attempts_to_complete", to_string(attemptsToComplete)},
                                 {"days_since_install", to_string(GetDaysSinceInstall())},
                                 {"game_coin_balance", to_string(gameCoinBalanceAtCompletion)},
                                 {"liveops_currency_balance", to_string(liveOpsCurrencyBalance)},
                                 {"liveops_currency_collected", to_string(liveOpsCurrencyCollectedSincePrev)},
                                 {"liveops_currency_used", to_string(liveOpsCurrencyUsedSincePrev)}}));
}
