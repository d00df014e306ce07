/*
 * Gives testers control over the tournament's clock, player, leaderboard and bots, and builds a
 * text snapshot for judging bot scores. Rows and buttons work directly on the manager's live data
 * through Rush() and Data(), which dereference the singleton. Build therefore checks for the
 * manager first and, without one, shows a status row in place of the sections. The snapshot makes
 * the same check for itself. It sets the scores expected from the bot bands at the elapsed part of
 * the event beside the leaderboard as it stands.
 */
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "qa/pages/GamePage.h"
#include <algorithm>
#include <cmath>

namespace GlimraRush {
namespace {

// Dereferences without a test, so the manager must exist before this or Data() is called.
GlimraRushManager& Rush() { return *GlimraRushManager::instance.Get(); }
GlimraRushData& Data() { return Rush().currentData; }
std::string UtcText(const DateTime& time) { return time.ToText("yyyy-MM-dd HH:mm:ss"); }
std::string EndText() { return UtcText(DateTime::FromUnixSeconds(Data().endTime)); }

// Scales a band's target by its lowest and highest factor and by the elapsed part of the event.
// With a target of 200, factors 0.8 and 1.2 and half the event gone, the range is 80-120. lrint
// rounds to the nearest whole number, where a plain cast would cut the fraction off.
void AppendLegacyBotBand(std::string& report, const BotBand& band, float fraction) {
    const auto score = [&](float factor) { return int(std::lrint(float(band.targetScore) * factor * fraction)); };
    report += Format("{0} x{1}: {2}-{3}\n", band.difficulty, band.count, score(band.minFactor), score(band.maxFactor));
}

// Builds the text from the top down and returns early with a WAIT line when the manager is missing
// or no event is joined, so even a short report carries its capture time.
std::string BuildBotCalibrationSnapshot() {
    std::string report = "GLIMRA RUSH - OMBREL LOCAL BOT CALIBRATION / YEREL BOT KALİBRASYONU\n";
    report += "Captured UTC: " + UtcText(DateTime::UtcNow()) + "\n";
    if (!GlimraRushManager::instance)
        return report + "WAIT: Glimra Rush local state is not ready / Yerel Rush verisi hazır değil";
    const GlimraRushConfig& config = Rush().config;
    report += Format("Event enabled: {0} | joined: {1} | end UTC: {2}\n", config.isActive, Data().isStarted, EndText());
    // A duration of zero or less also stops here, because the elapsed fraction below divides by
    // it.
    if (!Data().isStarted || config.eventDuration <= 0)
        return report + "WAIT: Join an active Ombrel Rush to measure / Ölçüm için aktif Rush'a katılın";

    // The config counts minutes and the timestamps count seconds, so 2880 minutes become 172800
    // seconds.
    const int duration = config.eventDuration * 60;
    const int remaining = std::max(0, int(Data().endTime - GlimraRushManager::CurrentTimeStampUTCNow()));
    // With 172800 seconds in all and 43200 left, 129600 have passed, which gives 0.75 and prints
    // as 75.0%. If more time is left than the duration, the result would be negative and is held
    // at 0. After the end, remaining is 0 and the fraction 1.
    const float fraction = std::clamp(float(duration - remaining) / float(duration), 0.0f, 1.0f);
    report += Format("Duration/remaining seconds: {0}/{1} | elapsed: {2:F1}%\n", duration, remaining, fraction * 100);
    report += "Configured local score bands at this elapsed fraction:\n";
    for (const BotBand& band : BotBands) AppendLegacyBotBand(report, band, fraction);
    report += "Observed local leaderboard:\n";
    int position = 0, bots = 0;
    // Positions follow the stored order of the leaderboard, which isn't sorted here. Rows say
    // PLAYER or BOT and leave the names out.
    for (const GlimraRushPlayer& row : Data().leaderboard) {
        report += Format("{0}. {1} | score={2}\n", ++position, row.isRealPlayer ? "PLAYER" : "BOT", row.score);
        // The bool adds 1 for a bot and 0 for the real player.
        bots += !row.isRealPlayer;
    }
    report += Format("Observed bots: {0} | Available bot names: {1}\n", bots, int(config.botNames.size()));
    return report + "Review several points in a cycle to confirm scores evolve over time.";
}

// The testers' page of the tournament: its clock, its tokens, its bots.
class GlimraRushDebugger : public GamePage {
public:
    GlimraRushDebugger() : GamePage("Glimra Rush", 103, "glimra_rush") {}

private:
    void Build() override {
        FollowClock();
        // Decided once, when the page is built. The return is needed because the section builders
        // read Rush() at once or in their rows.
        if (!GlimraRushManager::instance)
            return Value("Status", [] { return "GlimraRushManager instance is missing"; });
        Section("Ombrel / Local QA", &GlimraRushDebugger::BuildSource);
        Section("Timer & Season Control", &GlimraRushDebugger::BuildSeason);
        Section("Player & Progression", &GlimraRushDebugger::BuildPlayer);
        Section("Leaderboard & Bots", &GlimraRushDebugger::BuildBots);
        screen->OpenFoldout("Danger Zone", true);
        Action("<color=red>RESET ALL GLIMRA RUSH DATA</color>", [] { Rush().DEBUG_ResetAllData(); });
        screen->CloseFoldout();
    }

    void BuildSource() {
        screen->Label("Gameplay source / Oyun kaynağı", std::string("Ombrel remote config + local preferences"));
        Value("Event enabled / Etkinlik açık", [] { return Rush().config.isActive ? "Yes / Evet" : "No / Hayır"; });
        Value("Unlock level / Açılma seviyesi", [] { return Rush().config.unlockLevel; });
        screen->Label("Local save / Yerel kayıt", std::string(GlimraRushManager::SaveKey));
    }

    void BuildSeason() {
        Value("Event Active Running", [] { return Rush().IsActiveEventRunning(); });
        Value("In Cooldown", [] { return Rush().IsInCooldown(); });
        Value("Pending Claim", [] { return Data().isFinishedPendingClaim; });
        Value("Event Started (Joined)", [] { return Data().isStarted; });
        // Shows "-" when the manager reports no remaining time; otherwise the formatter gets
        // "Ended" as its text for a timer that has run out.
        Value("Remaining Time", [] {
            int seconds = 0;
            return Rush().RemainTimeInSeconds(seconds) ? FormatterUtility::ToTimer(seconds, "Ended") : "-";
        });
        Value("EndTime (UTC)", &EndText);
        DescribeClock();
        // The skip buttons and the minutes input move the clock of OfferPopupTime, while the two
        // season buttons further down act on the manager itself.
        Action("+1 Day", [] { OfferPopupTime::DebugSkipDays(1); });
        Action("+1 Hour", [] { OfferPopupTime::DebugSkipHours(1); });
        Action("+15 min", [] { OfferPopupTime::DebugSkipMinutes(15); });
        Action("+1 min", [] { OfferPopupTime::DebugSkipMinutes(1); });
        MinutesInput(&OfferPopupTime::DebugSkipMinutes);
        Action("Reset Time Offset", [] { OfferPopupTime::DebugResetTimeOffset(); });
        Action("<color=red>Force End Season</color>", [] { Rush().DEBUG_ForceEndSeason(); });
        Action("<color=green>Start New Season</color>", [] { Rush().StartNewSeason(); });
    }

    void BuildPlayer() {
        Value("Tokens", [] { return Data().tokens; });
        // Finds the last milestone whose cumulative boundary the tokens have reached; an exact hit
        // counts. With milestones 1 to 3 at 10, 30 and 60 and 35 tokens, it passes 10 and 30,
        // stops at 60 and shows "2 / 3". The early break relies on the milestones being listed by
        // rising boundary. Below the first boundary the level is 0.
        Value("Personal Progress Level", [] {
            int reached = 0;
            for (const MilestoneData& row : Rush().config.milestones) {
                if (Rush().GetCumulativeBoundary(row.milestoneIndex) > Data().tokens) break;
                reached = row.milestoneIndex;
            }
            return Format("{0} / {1}", reached, int(Rush().config.milestones.size()));
        });
        Value("Multiplier Index", [] { return Data().currentMultiplierIndex; });
        Value("Multiplier Active", [] {
            const int index = Data().currentMultiplierIndex;
            // The stored index is tested against both ends before the lookup, and one outside the
            // configured range shows as x1.
            return Format(
                "x{0}", index >= 0 && index <= Rush().GetMaxMultiplierIndex() ? Rush().GetMultiplierValue(index) : 1);
        });
        Value("Player Rank", [] { return Rush().GetPlayerRank(); });
        NumberInput("Add Tokens", "50", [](int amount) { Rush().DEBUG_AddTokens(amount); });
        // The typed index goes straight into the live data, so the clamp must come before the
        // save, or an index outside the config would be written. The config sets the real limit,
        // whatever range the label names.
        NumberInput("Set Multiplier Index (0-4)", "0", [](int index) {
            Data().currentMultiplierIndex = index;
            Rush().ClampMultiplierIndexToConfig();
            Rush().SaveData();
        });
    }

    void BuildBots() {
        screen->Label(
            "Bot calibration / Bot kalibrasyonu", std::string("Ombrel local bot simulation / Yerel bot simülasyonu"));
        screen->Button("Copy Bot Calibration Snapshot / Bot Ölçümünü Kopyala",
            [] { Device::SetClipboard(BuildBotCalibrationSnapshot()); });
        // The save is a separate step here, so the new scores would otherwise stay in memory only.
        Action("Update Bot Scores", [] {
            Rush().UpdateBotScores(false);
            Rush().SaveData();
        });
        Action("Reset Leaderboard Bots", [] { Rush().DEBUG_ResetLeaderboard(); });
        // Ten rows are made whatever the size of the leaderboard, because it can grow or shrink
        // after the page is built. Each row checks the size when it is read, so with 6 entries
        // ranks 7 to 10 show "-". Rank 1 is index 0.
        for (int rank = 1; rank <= 10; rank++)
            Value(Format("Rank {0}", rank), [rank]() -> std::string {
                if (rank > int(Data().leaderboard.size())) return "-";
                const GlimraRushPlayer& row = Data().leaderboard[size_t(rank - 1)];
                return Format(
                    "{0}{1} : {2}", row.isRealPlayer ? "<color=cyan>[You]</color> " : "", row.name, row.score);
            });
    }

    // Opens and closes the foldout around the builder, so a builder adds its rows and leaves the
    // foldouts alone.
    void Section(const std::string& title, void (GlimraRushDebugger::*build)()) {
        screen->OpenFoldout(title, true);
        (this->*build)();
        screen->CloseFoldout();
    }
};

DebuggerPage<GlimraRushDebugger> page;

}
}
