// A player who presses whatever can be pressed, to find the screens that break or can't be left.
#include "app/services/ads/AdsManager.h"
#include "app/startup/InitializeManager.h"
#include "backend/standin/StandInBackend.h"
#include "engine/base/Content.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/platform/Display.h"
#include "engine/platform/Files.h"
#include "engine/render/Camera.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/Switch.h"
#include "engine/ui/UiTest.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "sdk/standin/StandIns.h"
#include "tests/backend/RudeServer.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/BoardWords.h"
#include "tests/play/FullDisk.h"
#include "tests/play/Ledger.h"
#include "tests/play/MixedBoard.h"
#include "tests/play/PlayWords.h"
#include "tests/play/RestingLooks.h"
#include "tests/play/ScreenLook.h"

namespace {
struct Touch {
    std::string name;
    Vector2 point{0};
};

// What the next start finds, in one of eight kinds: everything or what is built in, both looks and both arts. Which
// boosters there are, and who goes on after a loss through which screen, is left to chance.
void WriteRemote(TestGame& game, RandomStream& chance, int kind) {
    constexpr const char* bars[] = {R"(["addslot", "picker", "fillabox"])", R"(["shuffle", "stash", "mania"])",
        R"(["addslot", "picker", "vacuumbox", "shuffle"])"};
    std::string text;
    Content::Read(kind & 1 ? "remote/everything_on.json" : "remote/built_in.json", text);
    JsonValue records = JsonValue::ParseContent(text);
    records.Set("RemotePolishUI", JsonValue::Object({{"isGroupB", (kind & 2) != 0}}));
    records.Set("RemoteGameArt", JsonValue::Object({{"useNewArt", (kind & 4) != 0}}));
    if (const int bar = chance.Range(0, 4); bar < 3)
        records.Set("RemoteBoosterConfig", JsonValue::Object({{"activeBoosters", JsonValue::Parse(bars[bar])},
                                               {"unlockLevels", JsonValue::Parse("[6, 8, 11, 14]")}}));
    if (chance.Range(0, 2)) records.Set("RemoteNewAddSlot", JsonValue::Object({{"isGroupB", true}}));
    if (!chance.Range(0, 3)) records.Set("NewEGPFlow228", JsonValue::Object({{"groupB", false}}));
    if (!chance.Range(0, 3))
        records.Set("BaseEconomy218", JsonValue::Object({{"enableMultiplierplayOn", true}, {"levelLoseCoin", 20}}));
    const std::string file = game.SaveFolder() + "/remote.json";
    Files::Write(file, records.ToText());
    game.Do("remote \"" + file + "\"");
}

class Wanderer {
public:
    Wanderer(TestGame& game, uint64_t seed, bool bearsErrors = false)
        : game(game), chance(seed), errorsBefore(bearsErrors ? std::string::npos : game.Errors().size()) {}

    void Step() {
        const Touch touch = ChooseNews(AllTouches());
        if (OneIn(12)) Drag(touch, Choose(AllTouches()));
        else Press(touch);
        if (OneIn(6)) Press(touch);             // twice in one frame
        if (OneIn(15))
            for (int presses = chance.Range(3, 15); presses > 0; presses--) {               // a child has the phone
                game.Frame();
                Press(Choose(AllTouches()));
            }
        LetPass(OneIn(3) ? chance.Range(0.02f, 0.25f) : chance.Range(0.4f, 2.0f));  // the former: amid an animation
        if (count % 8 == 0) LookAtBoard();
    }

    // One button at a time, each with time to answer. Now and then a level is won, or midnight comes. What the player
    // then sees is what the same screen shows when it's opened anew.
    void StepCalmly() {
        StandIns::Privacy().asksPlayer = true;
        if (Scenes::ActiveName() == "SampleScene" && OneIn(5)) return GoHome();
        if (OneIn(15)) {
            OneIn(2) ? WinSome() : AwaitMidnight();
            GoHome();
            LetPass(2);
            return ExpectSameAnew();
        }
        std::vector<Touch> buttons = AllTouches();
        std::erase_if(buttons, [](const Touch& touch) {
            return touch.name == "anywhere" || Contains(touch.name, "Bucket") || touch.name.ends_with("Bubble") ||
                   touch.name.ends_with("/Peek");  // which is held
        });
        if (buttons.empty()) return LetPass(1);
        const Touch touch = ChooseNews(buttons);
        const bool wasHome = CanPressPlay();
        PressForAnswer(touch);
        if (CanPressPlay()) ExpectSameAnew();
        else if (wasHome) {
            opener = touch;
            dayOfOpener = DateTime::UtcNow().Date();
        } else if (trail.size() > 1 && trail[trail.size() - 2].first == opener.name) ExpectSameCardAnew(touch);
    }

    // A few buttons, each amid what the one before has set off. The menu then shows what it shows when it's opened
    // anew.
    void StepHastily() {
        for (int presses = chance.Range(2, 6); presses > 0; presses--) {
            Press(ChooseNews(AllTouches()));
            LetPass(chance.Range(0.0f, 0.4f));
        }
        LetPass(1);
        GoHome();
        LetPass(2);
        ExpectSameAnew();
    }

    // Something that no finger does: the phone, the clock, the network, the store.
    void Suffer() {
        using Happening = void (Wanderer::*)();
        static constexpr Happening happenings[] = {&Wanderer::EndAndReturn, &Wanderer::EndAndReturn,
            &Wanderer::EndAndReturn, &Wanderer::PutAway, &Wanderer::PutAway, &Wanderer::ChangeClock,
            &Wanderer::ChangeNetwork, &Wanderer::DisturbSales, &Wanderer::DisturbSales, &Wanderer::DisturbServer,
            &Wanderer::EndLevel, &Wanderer::EndLevel, &Wanderer::EndLevel, &Wanderer::EndLevel, &Wanderer::TellTime,
            &Wanderer::GoBack, &Wanderer::Travel, &Wanderer::Stutter, &Wanderer::PressWithTwoFingers,
            &Wanderer::TakeOtherDevice, &Wanderer::WinSome, &Wanderer::FillDisk, &Wanderer::FillDisk,
            &Wanderer::MixBoards, &Wanderer::MixBoards};
        (this->*happenings[chance.Range(0, int(std::size(happenings)))])();
        LetPass(OneIn(2) ? 0 : chance.Range(0.05f, 3.0f));
    }

    // What went wrong outside is over, and the player finds into a level by what the screens offer.
    void GoHomeAndPlay() {
        Note("all is well again");
        StandIns::SetOnline(true);
        if (game.options.server) {
            game.options.server->Start();
            game.options.server->Heal();
        }
        FindLevel();
    }

private:
    void FindLevel() {
        for (int levels = 0; levels < 20; levels++) {
            GoHome();
            Press({"PlayButton", playPoint});
            // Without lives, or with an event to announce, a popup is the answer.
            if (!game.RunUntil([&] { return !CanPressPlay() || !NewErrors().empty(); }, 10))
                Fail("the Play button doesn't answer");
            const bool isPlaying = game.RunUntil("playing", 5);  // a damaged belt has the board covered for 3 s
            LetPass(0);
            if (isPlaying) return;
            if (LifeSystem::Instance && LifeSystem::Instance->GetCurrentLives() == 0) MoveClock(3600);
        }
        Fail("no way leads into a level");
    }

    // Whatever has happened in the level: a loss and a continue, boosters, a tap amid an explosion.
    void LookAtBoard() {
        if (!game.Is("playing") || RaycastController::IsWorldGameplayInputBlocked() || !ComesToRest(game)) return;
        try {
            if (game.Is("playing")) RestingLooks().Expect(game);
        } catch (const BoardBreach& breach) {
            Fail(breach.what());
        }
    }

    // ---- what a calm player sees

    // Within half a second something on the screen is different.
    void PressForAnswer(const Touch& touch) {
        ScreenLook before = ScreenLook::After(game, 0.5f);
        for (int looks = 0; looks < 6 && before.IsChanging(); looks++)  // a card or a cover is on its way
            before = ScreenLook::After(game, 0.5f);
        Vector2 point{0};
        if (!UiTest::PointOf(touch.name, point) || !Input::IsInterfaceEnabled()) return;  // a show takes no taps
        if (const auto* button = UiTest::Find(touch.name)->Get<Button>(); button && !button->CanBePressed()) return;
        const bool isRepeated = !trail.empty() && trail.back().first == touch.name;
        const std::string scene(Scenes::ActiveName());
        Press({touch.name, point});
        const auto isAnswered = [&] { return Scenes::ActiveName() != scene || ScreenLook().HasChangedSince(before); };
        if (!game.RunUntil(isAnswered, 0.5f) && !isRepeated && before.Promises(touch.name))
            Fail(touch.name + " doesn't answer");
        LetPass(2);
    }

    void ExpectSameAnew() {
        const DateTime day = DateTime::UtcNow().Date();
        const ScreenLook now = ScreenLook::After(game, 3);
        if (!CanPressPlay()) return;
        const bool isRestarted = OneIn(2);
        int64_t serverTime = 0;
        const bool hasServerTime = OfferPopupTime::TryGetTrustedUnixNowSeconds(serverTime);
        if (isRestarted) game.Restart();
        else Scenes::Load("MainMenu");
        game.Frame();
        if (isRestarted && hasServerTime) OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(serverTime, "play");
        if (!game.RunUntil([&] { return CanPressPlay(); }, 5)) return GoHome();
        LetPass(1);
        const ScreenLook anew = ScreenLook::After(game, 3);
        if (!CanPressPlay()) return GoHome();
        const std::string difference = now.DifferenceFrom(anew);
        if (!difference.empty() && DateTime::UtcNow().Date() == day)
            Fail(Format("the menu shows something else when it is {0}:{1}",
                isRestarted ? "restarted" : "left and opened", difference));
    }

    // The card that the last press but one has opened, after a press in it.
    void ExpectSameCardAnew(const Touch& pressed) {
        const ScreenLook now = ScreenLook::After(game, 2);
        for (int tries = 0; tries < 6 && !CanPressPlay(); tries++) {
            const std::vector<Touch> exits = Among(AllTouches(), {"Close", "close_btn", "Done", "Toggle"});
            if (exits.empty()) return;
            Press(exits.back());
            LetPass(1.2f);
        }
        Vector2 point{0};
        if (!CanPressPlay() || !UiTest::PointOf(opener.name, point)) return;
        Press({opener.name, point});
        LetPass(2);
        const ScreenLook anew = ScreenLook::After(game, 2);
        const std::string card = now.CardSharedWith(anew);
        const std::string difference = card.empty() ? "" : now.DifferenceFrom(anew, card);
        if (difference.empty() || DateTime::UtcNow().Date() != dayOfOpener) return;
        if (UiTest::PointOf(pressed.name, point)) {  // a page that was chosen, or a hint
            Press({pressed.name, point});
            LetPass(2);
            if (now.DifferenceFrom(ScreenLook::After(game, 2), card).empty()) return;
        }
        Fail(Format("{0} shows something else when it is closed and opened:{1}", card, difference));
    }

    // What ends with the week is handed over at the player's next visit.
    void AwaitMidnight() {
        game.End();
        DateTime day = DateTime::Parse(game.options.now).ToUtc().AddDays(chance.Range(0, 8));
        if (day.DayOfWeek() == DayOfWeek::Sunday) day = day.AddDays(1);
        game.options.now = day.ToText("yyyy-MM-dd") + "T23:59:45Z";
        Note("until midnight, from " + game.options.now);
        game.Start();
        GoHome();
        game.RunUntil([] { return DateTime::UtcNow().Hour() == 0; }, 60);
    }

    // ---- what happens

    void EndAndReturn() {
        if (OneIn(2)) {  // just when something is being paid, if there is such a thing
            std::vector<Touch> all = AllTouches(), prizes = Among(all, {"Claim", "Buy", "Gift", "Take", "Free",
                                                                           "Continue", "Pay", "Chest", "Start"});
            Press(Choose(prizes.empty() ? all : prizes));
            for (int frames = chance.Range(0, 90); frames > 0; frames--) game.Frame();
        }
        const bool isKilled = !OneIn(4);
        game.End(isKilled);
        const double seconds = OneIn(2) ? 0 : SomeTime();
        Note(Format("{0}, opened again after {1} s", isKilled ? "killed" : "closed", int(seconds)));
        game.options.now = DateTime::Parse(game.options.now).ToUtc().AddSeconds(seconds).ToText();
        if (OneIn(6)) {
            Note("with other remote settings");
            WriteRemote(game, chance, chance.Range(0, 8));
        }
        game.Start();
        ApplySkew();
        if (OneIn(5)) ChangeNetwork();
    }
    void PutAway() {
        const double seconds = OneIn(2) ? 1 : SomeTime();
        Note(Format("away for {0} s", int(seconds)));
        game.TheRun().Pause(true);
        game.TheRun().Frame(float(seconds));
        if (OneIn(4)) {
            Note("killed meanwhile");
            game.Kill();
        } else game.TheRun().Pause(false);
    }
    void ChangeClock() {
        const double seconds = OneIn(3) ? -skew : OneIn(2) ? SomeTime() : -SomeTime();
        Note(Format("the player moves the clock by {0} s", int(seconds)));
        MoveClock(seconds);
        skew += seconds;
        ApplySkew();
    }
    void ChangeNetwork() {
        Note(StandIns::IsOnline() ? "offline" : "online");
        StandIns::SetOnline(!StandIns::IsOnline());
    }
    void DisturbSales() {
        static constexpr const char* lines[] = {"ad Closed", "ad RewardedLate", "ad Fails", "ad Silent",
            "payment cancel", "payment decline", "payment defer", "payment silent", "validator check",
            "validator refuse", "validator pending", "validator check"};
        const char* line = lines[chance.Range(0, int(std::size(lines)))];
        Note(line);
        game.Do(line);
    }
    void DisturbServer() {
        if (!game.options.server) return;
        static constexpr const char* lines[] = {"server stop", "server start", "server heal", "server revoke"};
        const int choice = chance.Range(0, 2 * int(std::size(lines)));
        const std::string line = choice < int(std::size(lines)) ? lines[choice] : Format("server rude {0} 2", count);
        Note(line);
        game.Do(line);
    }
    void EndLevel() {  // by chance hardly any board is won, and most take long to lose
        if (!game.Is("playing") || game.Is("visible \"Card\"")) return;
        const bool isWon = !OneIn(3);
        Note(isWon ? "the level is won" : "the level is lost");
        isWon ? LevelManager::instance->Success() : LevelManager::instance->OnFail(FailType());
    }
    void FillDisk() {
        Note("the disk is full");
        mayDiskFail = true;
        {
            const FullDisk disk;
            for (int steps = chance.Range(1, 12); steps > 0; steps--) Step();
            GoHome();  // no screen may hold the player until there is room
        }
        Note("there is room again");
        game.TheRun().Pause(true);  // the next save has all of it
        game.TheRun().Pause(false);
        LetPass(2);
        mayDiskFail = false;
    }
    void WinSome() {  // so that the events get somewhere
        Note("a good evening");
        for (int wins = chance.Range(2, 6); wins > 0; wins--) {
            FindLevel();
            LevelManager::instance->Success();
            LetPass(chance.Range(1.0f, 4.0f));
        }
    }
    void MixBoards() {  // with all that a board can have
        if (!InitializeManager::instance) return;
        Note("from now on a board made by chance");
        InitializeManager::instance->debugLevelData = KeepLevel(MixBoard(chance));
        FindLevel();
    }
    void TellTime() {  // what servers say doesn't depend on the device
        if (!StandIns::IsOnline()) return;
        Note("a server tells the time");
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(
            DateTime::UtcNow().UnixSeconds() - int64_t(skew), "wanderer");
    }
    void GoBack() {
        Note("the phone's own way back");
        InputSource::Key(KeyCode::Back, true);
        InputSource::Key(KeyCode::Back, false);
    }

    void Travel() {  // to another zone, and to a phone of another shape
        const int hours = chance.Range(-11, 13);
        Note(Format("the clock's zone is UTC {0} h", hours));
        SetDeviceZone([hours](int64_t) { return hours * 3600; });
        constexpr int widths[] = {540, 443, 720};
        Display::SetSize(widths[chance.Range(0, 3)], 960);
    }
    void Stutter() {
        Note("a frame takes long");
        game.TheRun().Frame(chance.Range(0.1f, 5.0f));
    }
    void PressWithTwoFingers() {
        const Touch one = Choose(AllTouches()), other = Choose(AllTouches());
        Note(one.name + " and at once " + other.name);
        InputSource::PointerDown(0, one.point);
        InputSource::PointerDown(1, other.point);
        if (OneIn(2)) game.Frame();
        InputSource::PointerUp(0, one.point);
        InputSource::PointerUp(1, other.point);
    }
    void TakeOtherDevice() {
        const std::string user = game.options.server ? game.Print("user") : "none";
        if (!user.starts_with("user-")) return;  // a rude server gives odd names
        const std::string line = Format("device {0} as {1}", chance.Range(0, 2), user);
        Note(line);
        game.Do(line);
        game.Start();
        ApplySkew();
    }

    double SomeTime() {  // minutes, hours, days
        constexpr int units[] = {60, 3600, 86400};
        return units[chance.Range(0, 3)] * chance.Range(1, 12);
    }
    static void MoveClock(double seconds) { Time::SetDeviceUtc(DateTime::UtcNow().AddSeconds(seconds)); }
    void ApplySkew() {
        if (game.options.server) game.options.server->clockOffset = TimeSpan::FromSeconds(-skew);
    }

    // ---- what is done

    void GoHome() {
        for (int tries = 0; !CanPressPlay(); tries++) {
            if (tries == 300) Fail("no way leads back to the menu's Play button");
            // One that never tells of its end covers everything, until the game no longer believes it.
            if (!game.RunUntil(
                    [] { return !AdsManager::Instance || !AdsManager::Instance->IsInterstitialActuallyShowing(); },
                    700))
                Fail("an ad never ends");
            const std::vector<Touch> all = AllTouches(),
                                     exits = Among(all, {"Close", "Exit", "Toggle", "Home", "Leave", "Done", "Continue",
                                                            "GiveUp", "SettingsButton"});
            Press(Choose(exits.empty() || OneIn(4) ? all : exits));
            LetPass(0.8f);
        }
    }

    bool OneIn(int count) { return chance.Range(0, count) == 0; }
    Touch Choose(const std::vector<Touch>& touches) { return touches[size_t(chance.Range(0, int(touches.size())))]; }
    bool CanPressPlay() {
        return Scenes::ActiveName() == "MainMenu" && UiTest::PointOf("MainPanel/PlayButton", playPoint);
    }
    Touch ChooseNews(const std::vector<Touch>& touches) {  // rather what was pressed less
        const Touch one = Choose(touches), other = Choose(touches);
        return pressed[one.name] <= pressed[other.name] ? one : other;
    }

    std::vector<Touch> AllTouches() {
        const Vector2 anywhere{chance.Range(0.0f, 1.0f), chance.Range(0.0f, 1.0f)};
        std::vector<Touch> touches{{"anywhere", anywhere * Display::Size()}};  // for "tap to go on"
        const auto add = [&](Object* object) {
            if (Vector2 point{0}; UiTest::PointOf(object, point)) touches.push_back({object->Path(), point});
        };
        for (const Button* button : FindAll<Button>())
            if (button->CanBePressed()) add(button->object);
        for (const Switch* toggle : FindAll<Switch>()) add(toggle->object);
        for (const Bucket* bucket : FindAll<Bucket>())
            if (bucket->isClickabe()) add(bucket->object);
        if (isThrifty) std::erase_if(touches, [](const Touch& touch) { return touch.name.ends_with("/Buy"); });
        return touches;
    }

    static std::vector<Touch> Among(std::vector<Touch> touches, std::initializer_list<const char*> words) {
        std::erase_if(touches, [&](const Touch& touch) {
            const std::string name = touch.name.substr(touch.name.rfind('/') + 1);
            return std::ranges::none_of(words, [&](const char* word) { return Contains(name, word); });
        });
        return touches;
    }

    void Press(const Touch& touch) {
        Note(touch.name);
        pressed[touch.name]++;
        UiTest::Tap(touch.point);
        if (touch.name == "anywhere" && IsUnderCard(touch.point)) ExpectNoMove(touch.point);
    }

    static bool IsUnderCard(Vector2 point) {
        const std::vector<Object*> elements = Input::ElementsAt(point);
        return LevelBase::instance && std::ranges::any_of(elements,
                                          [](const Object* element) { return Contains(element->Path(), "Popups/"); });
    }
    // No tap goes through a card, or the dim round it, onto the board. Other boxes may be on their way meanwhile.
    void ExpectNoMove(Vector2 point) {
        RayHit hit;
        if (!Camera::Main() || !Physics::Raycast(Camera::Main()->ScreenToRay(point), 1e6f, &hit)) return;
        const Ref<Bucket> box = hit.collider->object->Get<Bucket>();
        if (!box || box->area || box->availableBox.isAvailableBox) return;
        game.Frame();
        if (box && box->area) Fail("a tap went through a card onto the board");
    }

    void Drag(const Touch& from, const Touch& to) {
        Note(Format("{0} dragged to {1}", from.name, to.name));
        InputSource::PointerDown(0, from.point);
        const int steps = chance.Range(1, 20);
        for (int step = 1; step <= steps; step++) {
            game.Frame();
            InputSource::PointerMove(0, from.point + (to.point - from.point) * (float(step) / float(steps)));
        }
        if (OneIn(4)) InputSource::PointerCancel(0, to.point);
        else InputSource::PointerUp(0, to.point);
    }

    // The account tells as an error what a server refuses, and that one is told to; so does a save on a full disk.
    std::string NewErrors() {
        std::vector<std::string_view> caused;
        if (game.options.server) caused = {"StatusCode=", "retry attempts (", "sync failed with status"};
        caused.push_back("Directions must complete a circle!");  // on a board made by chance
        std::ranges::copy(Nakama::ErrorsOfRudeness(game.options.server.get()), std::back_inserter(caused));
        if (mayDiskFail) caused.insert(caused.end(), {"disk I/O error", "File too large"});
        return game.NewErrors(errorsBefore, caused);
    }

    void LetPass(float seconds) {
        game.Frame();
        game.Wait(seconds);
        if (const std::string errors = NewErrors(); !errors.empty()) Fail("an error was logged: " + errors);
        if (GameManager::instance && GameManager::instance->money < 0) Fail("the coins are below zero");
        if (LifeSystem::Instance && LifeSystem::Instance->GetCurrentLives() < 0) Fail("the lives are below zero");
        if (const std::string problems = Ledger::Problems(); problems != "balanced") Fail(problems);
    }

    void Note(const std::string& what) {
        if (trail.empty() || trail.back().first != what) trail.push_back({what, 0});
        trail.back().second++;
        count++;
    }
    [[noreturn]] void Fail(const std::string& problem) const {
        std::string last;
        for (size_t i = trail.size() - std::min(trail.size(), size_t(30)); i < trail.size(); i++)
            last += Format("\n  {0}{1}", trail[i].first, trail[i].second > 1 ? Format(" x{0}", trail[i].second) : "");
        throw PlayFailure(Format("{0}, after {1} presses; the last ones:{2}", problem, count, last));
    }

    TestGame& game;
    RandomStream chance;  // its own, so that looking around doesn't change the game's
    size_t errorsBefore;
    bool mayDiskFail = false;
    const bool isThrifty = OneIn(2);  // buys nothing for money, and so runs out of lives and boosters
    double skew = 0;  // seconds that the device's clock is ahead of the servers'
    std::vector<std::pair<std::string, int>> trail;  // how often one after the other
    int count = 0;
    std::map<std::string, int> pressed;
    Vector2 playPoint{0};
    Touch opener;  // of the card that is open,
    DateTime dayOfOpener;  // pressed that day
};
}

// N presses chosen by the seed, then back to the menu, Play and a level. Fails on a logged error, on a balance that
// the reports don't explain or below zero, and where no way leads on. "wildly": the game is killed amid it all, the
// clock jumps, the network goes, ads and payments fail. "calmly": one button at a time; fails also where one doesn't
// answer, and where a screen that is opened anew shows something else. "hastily": so many times a few at once, after
// which the menu must be as when it is opened anew.
PLAY_WORD(wander,
    "N [wildly|calmly|hastily] # so many presses by chance; wildly: amid kills; calmly: each must be answered") {
    Wanderer wanderer(game, game.options.seed);
    const int steps = words.Count();
    const bool isWild = words.Accept("wildly"), isCalm = words.Accept("calmly"), isHasty = words.Accept("hastily");
    for (int step = 1; step <= steps; step++) {
        if (isCalm) wanderer.StepCalmly();
        else if (isHasty) wanderer.StepHastily();
        else wanderer.Step();
        if (isWild && step % 8 == 0) wanderer.Suffer();
        if (!isCalm && !isHasty && step % 200 == 0) wanderer.GoHomeAndPlay();
    }
    wanderer.GoHomeAndPlay();
    if (isWild) InitializeManager::instance->debugLevelData = nullptr;  // no more boards made by chance
}

// Back to the menu and Play, whatever is logged on the way.
PLAY_WORD(home, "# closes whatever is open, goes back to the menu and presses Play") {
    Wanderer(game, game.options.seed, true).GoHomeAndPlay();
}

// A new player of each kind, one after the other: five levels, all features or the built-in ones, both looks and arts,
// with or without an account. The seed chooses the rest, and what "wander" does.
PLAY_SETTING(wanderer, "SEED # a new player for wander; each number makes another one") {
    const uint64_t seed = words.Seed();
    RandomStream chance(seed);
    constexpr int levels[] = {1, 30, 65, 105, 130};
    game.SwitchTo(0);
    game.Do("fresh");
    WriteRemote(game, chance, int(seed / 5 % 8));
    game.options.server = nullptr;
    if (seed / 5 & 8) game.Do("server");
    game.options.seed = seed;
    const DateTime now = DateTime(2026, 1, 5, 8, 0, 0, DateKind::Utc).AddSeconds(chance.Range(0, 60 * 86400));
    game.Do("now " + now.ToText());
    if (const int level = levels[seed % 5]; level > 1) {
        game.Do(Format("set level {0}", level));
        game.Do(Format("set nonlooplevel {0}", level));
        game.Do(Format("set money {0}", chance.Range(0, 6000)));
    }
    game.Start();
}
