// A player who presses whatever can be pressed, to find the screens that break or can't be left.
#include "engine/base/Random.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Button.h"
#include "engine/ui/Switch.h"
#include "engine/ui/UiTest.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/GameManager.h"
#include "game/flow/lives/LifeSystem.h"
#include "tests/play/PlayWords.h"

namespace {
struct Touch {
    std::string name;
    Vector2 point{0};
};

class Wanderer {
public:
    Wanderer(TestGame& game, uint64_t seed, bool bearsErrors = false)
        : game(game), chance(seed), errorsBefore(bearsErrors ? std::string::npos : game.Errors().size()) {}

    void Step() {
        const Touch touch = Choose(AllTouches());
        Press(touch);
        if (OneIn(6)) Press(touch);             // twice in one frame
        LetPass(OneIn(3) ? chance.Range(0.02f, 0.25f) : chance.Range(0.4f, 2.0f));  // the former: amid an animation
    }

    void GoHomeAndPlay() {
        for (int tries = 0; !CanPressPlay(); tries++) {
            if (tries == 300) Fail("no way leads back to the menu's Play button");
            const std::vector<Touch> all = AllTouches(), exits = ExitsAmong(all);
            Press(Choose(exits.empty() || OneIn(4) ? all : exits));
            LetPass(0.8f);
        }
        Press({"PlayButton", playPoint});
        // Without lives, or with an event to announce, a popup is the answer.
        if (!game.RunUntil([&] { return !CanPressPlay() || game.Errors().size() > errorsBefore; }, 10))
            Fail("the Play button doesn't answer");
        LetPass(0);
    }

private:
    bool OneIn(int count) { return chance.Range(0, count) == 0; }
    Touch Choose(const std::vector<Touch>& touches) { return touches[size_t(chance.Range(0, int(touches.size())))]; }
    bool CanPressPlay() {
        return Scenes::ActiveName() == "MainMenu" && UiTest::PointOf("MainPanel/PlayButton", playPoint);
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
        return touches;
    }

    static std::vector<Touch> ExitsAmong(std::vector<Touch> touches) {
        std::erase_if(touches, [](const Touch& touch) {
            const std::string name = touch.name.substr(touch.name.rfind('/') + 1);
            for (const char* word :
                {"Close", "Exit", "Toggle", "Home", "Leave", "Done", "Continue", "GiveUp", "SettingsButton"})
                if (name.find(word) != name.npos) return false;
            return true;
        });
        return touches;
    }

    void Press(const Touch& touch) {
        trail.push_back(touch.name);
        UiTest::Tap(touch.point);
    }

    void LetPass(float seconds) {
        game.Frame();
        game.Wait(seconds);
        if (const std::string errors = game.Errors(); errors.size() > errorsBefore)
            Fail("an error was logged: " + errors.substr(errorsBefore));
        if (GameManager::instance && GameManager::instance->money < 0) Fail("the coins are below zero");
        if (LifeSystem::Instance && LifeSystem::Instance->GetCurrentLives() < 0) Fail("the lives are below zero");
    }

    [[noreturn]] void Fail(const std::string& problem) const {
        const std::vector<std::string> last(
            trail.end() - std::min(ptrdiff_t(trail.size()), ptrdiff_t(12)), trail.end());
        throw PlayFailure(
            Format("{0}, after {1} presses; the last ones:\n  {2}", problem, int(trail.size()), Join(last, "\n  ")));
    }

    TestGame& game;
    RandomStream chance;  // its own, so that looking around doesn't change the game's
    size_t errorsBefore;
    std::vector<std::string> trail;
    Vector2 playPoint{0};
};
}

// N presses chosen by the seed, then back to the menu and Play. Fails on a logged error, on a balance below zero
// and where no way leads on.
PLAY_WORD(wander, "N") {
    Wanderer wanderer(game, game.options.seed);
    for (int steps = words.Int(); steps > 0; steps--) wanderer.Step();
    wanderer.GoHomeAndPlay();
}

// Back to the menu and Play, whatever is logged on the way.
PLAY_WORD(home, "") { Wanderer(game, game.options.seed, true).GoHomeAndPlay(); }
