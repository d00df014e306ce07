// A month in a player's life. The player uses the screens: takes what is given, looks around, buys now and then, plays
// a few levels and goes. Chance decides on all of it, so that each seed lives another month.
#include "app/menu/MainMenu.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/DateTime.h"
#include "engine/base/PerRun.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/platform/Display.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Button.h"
#include "engine/ui/UiTest.h"
#include "game/board/buckets/Bucket.h"
#include "game/end_of_level/EGPController.h"
#include "game/flow/GameManager.h"
#include "game/level/FailType.h"
#include "game/level/LevelManager.h"
#include "liveops/collection_bar/ui/CollectionBarCanvasController.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/daily_bonus/DailyBonusMainPanel.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/RudeServer.h"
#include "tests/play/BoosterWords.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"
#include <set>

namespace {
constexpr const char* featureNames[MenuFeatureCount] = {
    "daily bonus", "offers", "missions", "pass", "race", "journey", "collection bar", "weekly missions", "tournament"};

bool Mentions(std::string_view name, std::initializer_list<const char*> words) {
    return std::ranges::any_of(words, [&](const char* word) { return name.find(word) != name.npos; });
}

// The collection bar also has the menu while it counts, the daily bonus while its reward flies.
bool IsUp(MenuFeature feature) {
    if (feature == MenuFeature::DailyBonus) {
        const auto* bonus = static_cast<const DailyBonusMainPanel*>(MainMenuPopupCollision::Find(feature));
        return bonus && bonus->IsOpen();
    }
    if (feature != MenuFeature::CollectionBar) return MainMenuPopupCollision::IsShowing(feature);
    const auto* bar = CollectionBar::CollectionBarCanvasController::Find();
    return bar && bar->IsAnyPopupOpen();
}

// Sees to it that what opens by itself on the menu comes once for each visit, and alone.
class Greetings {
public:
    void NewVisit() { opened.clear(); }
    void PlayerPressed() { sincePress = 0; }
    bool IsAnythingUp() const { return !popups.empty(); }

    // After each frame; empty, or what is wrong.
    std::string Look() {
        sincePress++;
        std::vector<std::string> now;
        for (int i = 0; i < MenuFeatureCount; i++)
            if (IsUp(MenuFeature(i))) now.push_back(Describe(MenuFeature(i)));
        std::string again;
        for (const std::string& popup : now)
            if (std::ranges::find(popups, popup) == popups.end() && sincePress > 90 && !opened.insert(popup).second)
                again = popup;
        popups = now;
        if (now.size() < 2) together = 0;
        else if (together > 0 || sincePress > 12) together++;    // not what was pressed in the very moment
        if (together > 40) return Join(now, " and ") + " are up at once";       // one may still be fading
        return again.empty() ? "" : "this opens by itself again: " + again;
    }

private:
    // With its parts that are switched on, for it may have several popups.
    static std::string Describe(MenuFeature feature) {
        std::string text = featureNames[int(feature)];
        if (const auto* screen = dynamic_cast<Component*>(MainMenuPopupCollision::Find(feature)))
            for (const Object* part : screen->object->Children())
                if (part->IsActiveSelf()) text += " " + part->name;
        return text;
    }

    std::vector<std::string> popups;            // that are up
    std::set<std::string> opened;               // by themselves
    int sincePress = 1000, together = 0;        // frames
};

// What has come of the events, by their names in the reports, and of the levels; it outlasts restarts.
std::map<std::string, int> lived;
void Remember(const AnalyticsEvent& event) {
    if (!event.name.starts_with("live_ops_") && event.name != "Endless_Step_Claimed") return;
    const JsonValue* name = event.context.Find("name");
    lived[(name ? name->AsText() + " " : "") + event.name.substr(event.name.rfind('_') + 1)]++;
}
StartupHook listen(
    StartupPhase::BeforeSplash, 0, "the month is written down", [] { Dravik::AnalyticsEvents().Add(&Remember); });

struct Touch {
    std::string name;
    Vector2 point{0};
};

class Player {
public:
    explicit Player(TestGame& game) : game(game), chance(game.options.seed) {}

    bool hasSecondLook = false;
    std::string picture;                        // to be taken where something is wrong

    void LiveADay(int day) {
        today = day;
        WakeUp();
        Settle();
        const int levels = chance.Range(4, 11);
        if (today % 7 == 0) isGoodWeek = OneIn(2);
        const float winRate = isGoodWeek || OneIn(3) ? 1.0f : chance.Range(0.6f, 0.95f);
        if (!OneIn(4)) JoinEvents();
        for (int level = 0; level < levels; level++) {
            if (OneIn(3)) LookAround();
            PlayALevel(chance.Range(0.0f, 1.0f) < winRate);
            if (OneIn(12)) Interrupt();
            Settle();
        }
        LookAround();
        ExpectAllWell();
    }

private:
    bool OneIn(int count) { return chance.Range(0, count) == 0; }

    // ---- time, and what interrupts it

    void WakeUp() {
        const DateTime now = game.IsRunning() ? DateTime::UtcNow() : DateTime::Parse(game.options.now).ToUtc();
        DateTime next = DateTime::Parse(now.ToText("yyyy-MM-dd") + "T00:00:00Z")
                            .ToUtc()
                            .AddSeconds((today == 0 ? 0 : 86400) + chance.Range(6 * 3600, 20 * 3600));
        if (next < now) next = now;
        const std::string text = next.ToText("yyyy-MM-ddTHH:mm:ss") + "Z";
        Note("-- " + text);
        if (game.options.server && today > 3 && OneIn(5)) ChangePhone();
        if (game.IsRunning() && OneIn(3)) {     // the game stayed open in the pocket
            game.Do("pause");
            game.TheRun().Frame(float((next - now).TotalSeconds()));
            game.Do("now " + text);
            game.Do("resume");
            greetings.NewVisit();
        } else {
            game.End(OneIn(4));
            game.Do("now " + text);
            Open();
        }
        if (OneIn(6)) game.Do("offline");
        else {
            game.Do("online");
            game.Do("servertime");
        }
    }

    static std::string Later(int seconds) {
        return DateTime::UtcNow().AddSeconds(seconds).ToText("yyyy-MM-ddTHH:mm:ss") + "Z";
    }

    // Now and then the player takes the other phone. Both are signed in to one account.
    void ChangePhone() {
        LetPass(OneIn(4) ? 0 : 5);              // mostly the server has heard of everything
        phone = 1 - phone;
        Note(Format("-- phone {0}", phone));
        game.Do(Format("device {0} as user-1", phone));
    }

    void Open() {
        game.Start();
        greetings.NewVisit();
        if (!game.RunUntil([] { return Scenes::ActiveName() == "MainMenu" && MainMenu::instance; }, 10))
            Fail("the game doesn't get as far as the menu");
        if (hasSecondLook && !InitializeManager::instance->remotePolishUI.isGroupB) {
            InitializeManager::instance->remotePolishUI.isGroupB = true;
            game.Do("scene MainMenu");
        }
    }

    // The battery is empty, or somebody calls.
    void Interrupt() {
        LetPass(chance.Range(0.0f, 2.0f));
        Note("-- interrupted");
        if (OneIn(2)) {
            game.End(true);
            Open();
            game.Do("servertime");
        } else {
            game.Do("pause");
            if (OneIn(2)) {
                const int seconds = chance.Range(-3600, 7200);
                if (seconds > 0) game.TheRun().Frame(float(seconds));
                else game.Do("now " + Later(seconds));
            }
            game.Do("resume");
        }
    }

    // ---- on the menu

    bool IsFree() {
        return Scenes::ActiveName() == "MainMenu" && !greetings.IsAnythingUp() &&
               UiTest::PointOf("PlayButton", playPoint) && !MainMenu::IsPlayBlocked();
    }

    // Takes what is offered and closes the rest, until the menu has been quiet for a while. The first levels lead
    // from one to the next instead.
    void Settle() {
        for (int quiet = 0, steps = 0; quiet < 3; steps++) {
            if (steps == 200) Fail("no way leads on");
            LetPass(chance.Range(0.7f, 1.4f));
            quiet = IsFree() || IsInLevel() ? quiet + 1 : 0;
            if (quiet == 0) GoOn();
        }
        ExpectAllWell();
    }

    void GoOn() {
        std::vector<Touch> gains, exits, purchases, others;
        for (const Touch& touch : AllTouches()) {
            const std::string name = touch.name.substr(touch.name.rfind('/') + 1);
            if (Mentions(name,
                    {"Claim", "Box", "Card", "Gift", "Chest", "Take", "Collect", "Join", "Start", "Reward", "buy_btn"}))
                gains.push_back(touch);
            else if (Mentions(
                         name, {"Close", "close_btn", "Exit", "Home", "Leave", "Done", "Continue", "GiveUp", "Tap"}))
                exits.push_back(touch);
            else if (Mentions(name, {"Buy", "Pay", "Free", "ButtonRV"})) purchases.push_back(touch);
            else others.push_back(touch);
        }
        const std::string last = trail.empty() ? "" : trail.back();
        std::erase_if(gains, [&](const Touch& touch) { return touch.name == last && OneIn(2); });
        if (!gains.empty() && !OneIn(5)) return Press(Choose(gains));
        if (!purchases.empty() && OneIn(6)) return Press(Choose(purchases));
        if (!others.empty() && OneIn(8)) return Press(Choose(others));
        if (!exits.empty() && !OneIn(8)) return Press(Choose(exits));
        Press({"anywhere", Display::Size() * Vector2(0.5f, chance.Range(0.1f, 0.9f))});
    }

    void JoinEvents() {
        for (const char* event : {"RushButton", "RaceButton", "JourneyButton", "PassButton", "WeeklyButton"}) {
            Vector2 point{0};
            if (IsInLevel() || !IsFree() || !UiTest::PointOf(event, point)) continue;
            Press({event, point});
            Settle();
        }
    }

    // Opens a few things and looks at them.
    void LookAround() {
        if (IsInLevel()) return;
        for (int looks = chance.Range(1, 5); looks > 0; looks--) {
            std::vector<Touch> all = AllTouches();
            std::erase_if(all, [](const Touch& touch) { return touch.name.ends_with("PlayButton"); });
            if (all.empty()) return;
            Press(Choose(all));
            LetPass(chance.Range(0.3f, 2.0f));
            if (OneIn(2)) Settle();
            if (IsInLevel()) return;
        }
        Settle();
    }

    // ---- a level

    bool IsInLevel() {
        return Scenes::ActiveName() == "SampleScene" && game.Is("playing") && !EGPController::IsAnyPopupOpen();
    }

    void PlayALevel(bool isWon) {
        for (int tries = 0; !game.Is("playing"); tries++) {
            if (tries == 40) Fail("Play doesn't start a level");
            if (tries == 15) game.Do("now " + Later(4 * 3600));  // without lives: something else is done meanwhile
            if (IsFree()) Press({"PlayButton", playPoint});
            else GoOn();
            game.RunUntil("playing", 3);
        }
        FollowTutorial(game);
        for (int taps = chance.Range(0, 6); taps > 0 && game.Is("playing"); taps--) {
            std::vector<Touch> all;
            for (const Bucket* bucket : FindAll<Bucket>())
                if (Vector2 point{0}; bucket->isClickabe() && UiTest::PointOf(bucket->object, point))
                    all.push_back({bucket->object->Path(), point});
            if (!all.empty()) Press(Choose(all));
            LetPass(chance.Range(0.2f, 1.5f));
        }
        LetBoostersFinish(game);
        if (Vector2 point{0}; OneIn(8) && UiTest::PointOf("RestartButton", point)) {
            Press({"RestartButton", point});    // the level looks hopeless
            return LetPass(1.5f);
        }
        for (int losses = 0; game.Is("playing");) {
            if (isWon || losses == 3) {
                LevelManager::instance->Success();
                lived["levels won"]++;
            } else {
                losses++;
                constexpr FailType types[] = {FailType::NoSpace, FailType::NoClickable};
                LevelManager::instance->OnFail(types[chance.Range(0, 2)]);
            }
            Note(isWon ? "-- won" : "-- lost");
            LetPass(chance.Range(0.5f, 3.0f));
            for (int steps = 0; steps < 60 && Scenes::ActiveName() == "SampleScene" && !game.Is("playing"); steps++) {
                GoOn();
                LetPass(chance.Range(0.4f, 1.2f));
            }
            if (OneIn(2)) break;
        }
    }

    // ---- fingers and eyes

    std::vector<Touch> AllTouches() {
        std::vector<Touch> touches;
        for (const Button* button : FindAll<Button>())
            if (Vector2 point{0}; button->CanBePressed() && UiTest::PointOf(button->object, point))
                touches.push_back({button->object->Path(), point});
        return touches;
    }
    Touch Choose(const std::vector<Touch>& touches) { return touches[size_t(chance.Range(0, int(touches.size())))]; }

    void Note(std::string what) { trail.push_back(std::move(what)); }
    void Press(const Touch& touch) {
        Note(touch.name);
        greetings.PlayerPressed();
        UiTest::Tap(touch.point);
        if (OneIn(8)) UiTest::Tap(touch.point);
        LetPass(0);
        if (OneIn(150)) {
            LetPass(chance.Range(0.0f, 0.6f));
            Note("-- killed");
            game.End(true);
            Open();
        }
    }

    void LetPass(float seconds) {
        const std::string scene(Scenes::ActiveName());
        game.Frame();
        game.RunUntil(
            [&] {
                const bool isOnMenu = Scenes::ActiveName() == "MainMenu";
                if (!isOnMenu || wasElsewhere) greetings.NewVisit();
                wasElsewhere = !isOnMenu;
                if (const std::string problem = isOnMenu ? greetings.Look() : ""; !problem.empty()) Fail(problem);
                return false;
            },
            seconds);
        std::vector<std::string_view> caused;   // the network may go while the account signs in
        if (game.options.server)
            caused = {"\"Unavailable\"", "\"DeadlineExceeded\"", "retry attempts (", "sync failed with status"};
        std::ranges::copy(Nakama::ErrorsOfRudeness(game.options.server.get()), std::back_inserter(caused));
        if (const std::string errors = game.NewErrors(errorsBefore, caused); !errors.empty())
            Fail("an error was logged: " + errors);
    }

    void ExpectAllWell() {
        if (const std::string problems = Ledger::Problems(); problems != "balanced") Fail(problems);
    }

    [[noreturn]] void Fail(const std::string& problem) const {
        if (!picture.empty()) {
            game.Wait(1);
            game.Do("photo \"" + picture + "\"");
        }
        const std::vector<std::string> last(trail.end() - std::min(std::ssize(trail), ptrdiff_t(25)), trail.end());
        throw PlayFailure(Format("day {0}, level {1}, {2}: {3}\nafter {4} steps; the last ones:\n  {5}", today + 1,
            GameManager::PlayerLevel(), DateTime::UtcNow().ToText("dddd HH:mm:ss"), problem, int(trail.size()),
            Join(last, "\n  ")));
    }

    TestGame& game;
    RandomStream chance;                        // its own, so that looking around doesn't change the game's
    Greetings greetings;
    std::vector<std::string> trail;
    bool wasElsewhere = true;
    size_t errorsBefore = 0;
    Vector2 playPoint{0};
    int today = 0, phone = 0;
    bool isGoodWeek = false;
};
}

// Lives so many days, from where the game stands. Fails on a logged error, a reward that wasn't reported or came twice,
// two popups at once, one that can't be left, and where Play doesn't start a level.
PLAY_SETTING(live, "N days [in the second look] [picture FILE.png] # lives so many days of a player's life") {
    const int days = words.Count();
    words.Accept("days");
    Player player(game);
    if (words.Accept("in")) {
        for (const char* word : {"the", "second", "look"}) words.Accept(word);
        player.hasSecondLook = true;
    }
    if (words.Accept("picture")) player.picture = words.File();
    lived.clear();
    for (int day = 0; day < days; day++) player.LiveADay(day);
}

// lived "glimra_race itemtransaction" > 0; alone it tells all.
PLAY_CONDITION(lived, "[\"EVENT WHAT\"] # how often, since live") {
    if (!words.IsAtEnd()) return lived[words.Text()];
    std::string text;
    for (const auto& [name, count] : lived) text += Format("{0}: {1}\n", name, count);
    return text;
}
