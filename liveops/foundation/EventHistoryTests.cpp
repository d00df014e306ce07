// A player's weeks by chance: wins, days away, restarts and kills, a phone whose clock is wrong, settings that change.
// In the end each event has paid what it owed. ZUBRIK_HISTORIES=FIRST-LAST tries other seeds.
#include "engine/base/Content.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/scene/Object.h"
#include "engine/ui/Button.h"
#include "engine/ui/UiTest.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/season_pass/PassFinishedRewardDelivery.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/PassPurchaseManager.h"
#include "liveops/season_pass/PassSeasonUnclaimedLedger.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "tests/HistorySeeds.h"
#include "tests/play/EventTest.h"
#include <map>

namespace {

using Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
using Zubrik::LiveOpsRewards::LiveOpsRewardReceiptStore;
using namespace GlimraPass;

GlimraRace::GlimraRaceManager& Race() { return **GlimraRace::GlimraRaceManager::instance; }
GlimraRush::GlimraRushManager& Rush() { return **GlimraRush::GlimraRushManager::instance; }
GlimraJourney::GlimraJourneyManager& Journey() { return **GlimraJourney::GlimraJourneyManager::instance; }
WeeklyObjectives::WeeklyObjectivesManager& Week() { return **WeeklyObjectives::WeeklyObjectivesManager::instance; }
CollectionBar::CollectionBarManager& Bar() { return **CollectionBar::CollectionBarManager::instance; }

// Units that each event has paid. What a journey's stage brings is known only once its cards are turned: it counts as 1.
std::map<std::string, int> paid;
// Daily missions are known by their placement, under whatever name the event comes. All others are
// counted from the item transaction alone, by the name in its context.
void Hear(const AnalyticsEvent& event) {
    if (const std::string from = event.data["placement"].AsText(); Contains(from, "quest"))
        paid["daily missions"] += event.data["nb_units"].AsInt();
    if (event.name != "live_ops_itemtransaction") return;
    const std::string name = event.context["name"].AsText();
    paid[name] += name == GlimraJourney::GlimraJourneyManager::LIVE_OPS_NAME ? 1 : event.context["nb_units"].AsInt();
}

int UnitsOf(const EventReward& reward) {
    int sum = 0;
    // A negative amount counts as none, so it can't offset another reward.
    for (EventRewardKind kind : EventRewardKinds) sum += std::max(reward.Of(kind), 0);
    return sum;
}

constexpr int Day = 24 * 60;
// The first list is for the days of the race, the second for the whole record of the pass.
// ChangeSettings draws one of each.
constexpr const char *rotations[] = {R"(["Monday", "Tuesday", "Wednesday"])", R"(["Friday"])", R"(["none"])"},
                     *passes[] = {R"({ "unlockLevel": 60 })", R"({ "unlockLevel": 60, "duration": 7 })",
                         R"({ "unlockLevel": 150 })", R"({ "firstRunStartTimestamp": 1770076000 })",
                         R"({ "groupB": false })"};

class EventHistory : public EventTest {
public:
    // Even seeds get the wrong clock: seed 2 has it, seeds 1 and 3 have not.
    explicit EventHistory(int seed)
        : EventTest("everything_on", 130), random(uint64_t(seed)), hasWrongClock(seed % 2 == 0) {
        // The sums are global because Hear is a plain function, so each history has to start them
        // from nothing.
        paid.clear();
        // The game is ended and started again around the flags, so that it comes up with the
        // introductions of 20 seasons already seen and they don't stand in the way of the presses.
        End();
        for (int season = 0; season < 20; season++)
            for (const char* seen : {"SeasonStartOnboardingDone", "ShopInfoClosedOnboardingDismissed", "InfoShown"})
                Do(Format("set GlimraPass_{0}_{1} 1", seen, season));
        Come();
    }
    void Step() {
        // The upper bound is excluded, so of 100 numbers 30 win, 3 lose, 15 let time pass, 6
        // restart, 8 enter or leave a level, 13 take part and 25 press a button. A press outside
        // the menu does nothing.
        const int choice = random.Range(0, 100);
        if (choice < 30) Win();
        else if (choice < 33) Lose();
        else if (choice < 48)
            PassDays(random.Range(0, 3) ? random.Range(1, 3 * Day) : 7 * Day,
                hasWrongClock && !random.Range(0, 4) ? random.Range(-2 * Day, 2 * Day) : clockError);
        else if (choice < 54) {
            End(random.Range(0, 2) == 0);
            // Settings change only between two runs, on half of the restarts.
            if (random.Range(0, 2)) ChangeSettings();
            Come();
        } else if (choice < 62) MainMenu::instance ? EnterLevel() : ReturnToMenu();
        else if (choice < 75) TakePart();
        else if (MainMenu::instance) PressWhatIsUp();
        Wait(random.Range(0.0f, 2.0f));
        // What is owed is read from live data, which a new run, day or week replaces. Noted any
        // later, a reward could be gone from there without ever having been counted.
        NoteWhatIsOwed();
    }
    // The player comes home, and claims what is offered until nothing is. Each start offers one season of the pass.
    void Settle() {
        Vector2 point{0};
        const auto isSeasonOwed = &PassSeasonUnclaimedLedger::HasUnclaimedForClaimPopup;
        // At least 9 visits. As long as a season of the pass is still unclaimed it goes on, up to
        // 50, so a claim that never succeeds ends in a failed check and not in an endless loop.
        for (int visit = 0; visit < 9 || (visit < 50 && isSeasonOwed()); visit++) {
            // The first four visits lie 4 days apart, 16 in all, to let running events end. The
            // error of 0 also sets the phone's clock right from the first visit on.
            PassDays(visit < 4 ? 4 * Day : 0, 0);
            End();
            // Back to the settings with everything on, since the last random ones may have
            // switched off an event that still owes something.
            Do("remote everything_on");
            Come();
            for (int presses = 0, quiet = 0; presses < 80 && quiet < 3; presses++) {
                Wait(1);
                NoteWhatIsOwed();
                // A play button that can be tapped means that nothing covers it. Three such looks
                // in a row, a second apart, count as calm, because a popup may still be on its
                // way. Any popup starts the count again.
                quiet = UiTest::PointOf("PlayButton", point) ? quiet + 1 : 0;
                if (!quiet) PressWhatIsUp();
            }
        }
        for (const auto& [event, rewards] : owed) {
            // Equal sums rule out both a lost and a doubled payment. With a wrong clock the daily
            // missions may have paid more but not less, and the weekly ones are not compared.
            int sum = 0;
            for (const auto& [key, units] : rewards) sum += units;
            // A day or week that ended too early, by a clock that was ahead, begins anew.
            if (event == "daily missions" && hasWrongClock) CHECK(paid[event] >= sum);
            else if (event != "weekly_missions" || !hasWrongClock) CHECK_MESSAGE(sum == paid[event], event);
        }
        // The current season is left out: its rewards may still be open, and CheckPass looks for
        // the receipts of finished seasons.
        for (const auto& [season, tier] : tiers)
            if (season != PassTimer::instance->CurrentSeasonIndex()) CheckPass(season, tier);
        CHECK(Errors() == "");
    }

private:
    void Come() {
        Start();
        // Added anew after each start and before Arrive, so that payments made on arrival are
        // heard too.
        Dravik::AnalyticsEvents().Add(&Hear);
        Arrive();
        TellTime();
    }
    void TellTime() const {
        // The true time is the phone's less its error: a clock 90 minutes ahead has 5400 seconds
        // taken off.
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(DateTime::UtcNow().UnixSeconds() - 60 * clockError, "test");
    }
    void PassDays(int minutes, int newClockError) {
        // Moves the phone's clock by the time passed plus the change in its error. If 60 minutes
        // pass and the error goes from 30 to -120, that is 60 - 30 - 120 = -90: the phone goes
        // back although an hour went by.
        Skip(minutes - clockError + newClockError, false);
        // Must be set before TellTime, which subtracts it.
        clockError = newClockError;
        // One time in four the game is not told the true time, and has to manage with what it
        // knows.
        if (random.Range(0, 4)) TellTime();
    }
    void ChangeSettings() {
        std::string text;
        // Read fresh from the file each time, so changes don't pile up from one restart to the
        // next.
        Content::Read("remote/everything_on.json", text);
        JsonValue records = JsonValue::ParseContent(text);
        const std::string days = rotations[random.Range(0, 3)];
        records.Set("RemoteLiveOpsRotation",
            JsonValue::Parse(R"({ "jsonLiveOpsRotation": { "isRotationEnabled": true, "glimraRaceDays": )" + days +
                             R"(, "glimraJourneyDays": ["Thursday", "Saturday", "Sunday"] } })"));
        records.Set("RemotePassv225", JsonValue::Parse(passes[random.Range(0, int(std::size(passes)))]));
        // The record is taken out, given another name and put back, so the missions themselves
        // stay as they are.
        JsonValue missions = records["RemoteQuest"]["QuestDataJson"];
        missions.Set("QuestName", random.Range(0, 2) ? "Daily Mission" : "Weekend");
        records.Set("RemoteQuest", JsonValue::Object({{"QuestDataJson", missions}}));
        for (const char* status :
            {"RemoteWeeklyObjectivesStatus", "RemoteCollectionBarStatus", "RemoteGlimraJourneyStatus"}) {
            JsonValue record = records[status];
            // On in two of three cases, as the draw is 0, 1 or 2. The same odds hold for the two
            // records below.
            record.Set("isActive", random.Range(0, 3) > 0);
            records.Set(status, record);
        }
        records.Set("RemoteGlimraRushAB", JsonValue::Object({{"isGroupB", random.Range(0, 3) > 0}}));
        records.Set("GlimraRaceConfig", JsonValue::Object({{"isActive", random.Range(0, 3) > 0}}));
        Files::Write(SaveFolder() + "/remote.json", records.ToText());
        Do("remote \"" + SaveFolder() + "/remote.json\"");
    }
    void TakePart() {
        if (Race().CanStart()) Race().StartRace();
        if (Journey().CanOptIn()) Journey().OptIn();
        Week().JoinEvent();
        if (Bar().IsEventActive()) {
            // Joins before it adds tokens, since NoteWhatIsOwed counts milestones only for a
            // player who has joined.
            if (!Bar().currentData.isJoined) Bar().ConfirmSeasonStart();
            Bar().DEBUG_AddTokens(random.Range(1, 8));
        }
        // Once the result waits to be claimed no more tokens are added, so what was noted for it
        // stays true.
        if (Rush().IsActiveEventRunning() && !Rush().currentData.isFinishedPendingClaim) {
            Rush().JoinEvent();
            Rush().DEBUG_AddTokens(random.Range(1, 60));
        }
        const PassTimer& timer = **PassTimer::instance;
        // Leaves the method, so the pass has to come last here.
        if (!timer.IsOpenTo(GameManager::PlayerLevel()) || !timer.HasFirstUnlockTimestampRecorded()) return;
        PassProgression::instance->AddTokens(random.Range(1, 20));
        if (!random.Range(0, 6) && !PassPurchaseManager::HasPremium()) Do("purchase glimrapass_zubrik");
    }
    void Win() {
        for (int wins = random.Range(1, 5); wins > 0; wins--) {
            EventTest::Win();
            // After each win and not just after the last, as one of them may finish a stage or a
            // race that the next moves on from.
            NoteWhatIsOwed();
        }
    }
    // The order of the names is the order of preference: a claim is pressed before a button that
    // closes. Each call taps at most one button, and only one that can be reached.
    static void PressWhatIsUp() {
        Vector2 point{0};
        for (const char* beginning : {"Claim", "Tap", "Box1", "Prize", "Close", "close_btn", "Continue", ""})
            for (const Button* button : FindAll<Button>())
                if (button->object->name.starts_with(beginning) && button->CanBePressed() &&
                    UiTest::PointOf(button->object, point))
                    return UiTest::Tap(point);
    }

    // Each reward has a key with its run, season or cycle in it, and noting it again overwrites
    // the entry. A milestone seen after fifty steps is still owed once, while the same milestone
    // in the next run counts anew.
    void NoteWhatIsOwed() {
        const auto& race = Race().currentData;
        if (race.isStarted && !race.isClaimed && race.completedLevels >= Race().TotalLevels())
            owed["ruvo_dazar"][std::to_string(race.randomSeed)] = Race().SharedRewardAmount();
        const auto& journey = Journey().currentData;
        // Each stage is owed as 1, to match the way Hear counts the journey.
        for (int stage = 0; stage < GlimraJourney::StageCount; stage++)
            if (journey.IsUnderWay() && journey.IsStageComplete(stage))
                owed["glimra_journey"][Format("{0}/{1}", journey.participateCount, stage)] = 1;
        // Goes by the tokens reached, not by what was claimed, so a milestone stays noted after
        // its claim.
        for (const auto& row : Bar().config.milestones)
            if (Bar().currentData.isJoined &&
                Bar().currentData.tokens >= Bar().GetCumulativeBoundary(row.milestoneIndex))
                owed["collection_bar"][Format("{0}/{1}", Bar().currentData.runId, row.milestoneIndex)] =
                    UnitsOf(RewardOf(row));
        const auto& rush = Rush().currentData;
        for (const auto& row : Rush().config.milestones)
            if (rush.tokens > 0 && rush.tokens >= Rush().GetCumulativeBoundary(row.milestoneIndex))
                owed["glimra_rush"][Format("{0}/{1}", Rush().ParticipateCount(), row.milestoneIndex)] =
                    UnitsOf(RewardOf(row));
        // A rank is owed only once the event is over and waits for its claim, because until then
        // it may still change.
        if (const auto rank = Rush().GetLeaderboardRewardForRank(Rush().GetPlayerRank());
            rank && rush.isFinishedPendingClaim)
            owed["glimra_rush"][Format("{0}/rank", Rush().ParticipateCount())] = UnitsOf(RewardOf(*rank));
        if (Week().currentData.isStarted) NoteWeek(Week().currentData);
        NoteMissions();
        const int season = PassProgression::instance->LoadedSeasonIndex();
        // Keeps the last tier seen. Settle later checks every tier up to it.
        if (season >= 0 && PassTimer::HasTakenPartIn(season)) tiers[season] = PassProgression::instance->CurrentTier();
    }
    void NoteMissions() {
        const QuestManager& quests = **QuestManager::instance;
        if (!quests.playerQuestData) return;
        const QuestData& day = *quests.playerQuestData;
        const auto note = [&](size_t place, const auto& goal) {
            // The reference makes an entry of 0 if there is none. Units are added only while it is
            // 0, so the first completed look fills it and later ones don't add to it.
            int& units = owed["daily missions"][Format("{0}/{1}/{2}", quests.QuestIDName, day.QuestIdDay, place)];
            if (goal.IsCompleted() && units == 0)
                for (const QuestReward& reward : goal.rewards) units += reward.rewardAmount;
        };
        for (size_t i = 0; i < day.Quests.size(); i++) note(i, day.Quests[i]);
        // The streak takes the place after the last mission: with three missions at 0 to 2 it gets
        // 3, and the keys don't clash.
        note(day.Quests.size(), day.Streak);
    }
    void NoteWeek(const WeeklyObjectives::WeeklyObjectivesData& week) {
        const auto note = [&](const std::string& reward, const auto& row) {
            owed["weekly_missions"][Format("{0}/{1}", week.cycleStartDateStr, reward)] =
                UnitsOf(WeeklyObjectives::RewardOf(row));
        };
        // Claimed or ready to be claimed, since a mission may go from one to the other between two
        // looks. A mission that the present settings don't know is passed over.
        for (const auto& record : week.missionProgress)
            if (const auto* mission = Week().config->FindMission(record.dayIndex, record.missionIndex);
                mission && (record.isClaimed || record.IsClaimable(*mission)))
                note(Format("{0}/{1}", record.dayIndex, record.missionIndex), *mission);
        // The word in the key keeps a chest apart from a mission, whose key is made of day and
        // number.
        for (const auto& chest : Week().config->milestones)
            if (week.totalTokens >= chest.tokensRequired) note(Format("chest {0}", chest.milestoneIndex), chest);
    }
    // The pass is checked by its receipts, not by units: each reward of a finished season must
    // have one that says delivered.
    static void CheckPass(int season, int reached) {
        for (const bool isPremium : {false, true})
            for (int tier = 1; tier <= reached; tier++) {
                const PassTierData& row = *PassProgression::instance->Table()->GetTier(tier);
                // A tier without rewards on this track has nothing to deliver, so no receipt is
                // expected.
                if ((isPremium ? row.premiumRewards : row.freeRewards).empty()) continue;
                // The purchase is asked for that very season, as premium in one says nothing about
                // another.
                if (isPremium && !PassPurchaseManager::GetPurchasedForSeason(season)) continue;
                const auto receipt = LiveOpsRewardReceiptStore::Load(
                    PassRewardReceiptScope::Finished(season, isPremium ? "premium" : "free", tier).value());
                // The inner brackets make a single expression of it, which the test macro needs
                // for a condition with &&.
                CHECK((receipt && receipt->delivery == LiveOpsRewardDeliveryState::Delivered));
            }
    }

    // Every choice of a history is drawn from this one stream, so a seed that failed gives the
    // same choices again.
    RandomStream random;
    bool hasWrongClock;
    int clockError = 0;  // minutes that the phone's clock is ahead
    std::map<std::string, std::map<std::string, int>> owed;  // by event and reward, in units
    std::map<int, int> tiers;  // of the pass, by season
};

}

TEST_CASE("in any history of days each event pays what was won, once, however late it is fetched") {
    for (const int seed : HistorySeeds(1, 3)) {
        // Puts the seed into the message of a failed check, so that this one history can be run
        // alone.
        CAPTURE(seed);
        EventHistory history(seed);
        // Eighty random steps, then Settle, where the comparison takes place. On the way nothing
        // is compared, since a reward may rightly still be waiting for its claim.
        for (int step = 0; step < 80; step++) history.Step();
        history.Settle();
    }
}
