/*
 * Tests the plays with a small scene of one ball that rolls by chance, and with the real game's
 * scenes. The scene's conditions and words are registered here like those of any feature, so that
 * both TestGame's own calls and whole scripts given to RunPlay can use them. Scripts are written
 * to a TestFolder first, since RunPlay reads files.
 */
#include "tests/play/Play.h"

#include "engine/base/DateTime.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Component.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Time.h"
#include "tests/play/PlayWords.h"
#include <doctest/doctest.h>
#include <set>

namespace {
// A ball that rolls away by chance and saves how far it came.
class RollingBall : public Component {
    void OnFrame() override {
        // The ball rolls 0.5 to 1 metre a second, so it needs 2 to 4 seconds for 2 metres. The
        // limits of 10 seconds below leave room for that with any seed.
        object->SetLocalPosition(object->LocalPosition() + Vector3(Random::Range(0.5f, 1.0f) * Time::Delta(), 0, 0));
        // The cast cuts the fraction off, so 2.7 is saved as 2. The condition "metres" cuts in the
        // same way, which lets the tests compare both with one number.
        Preferences::SetInt("metres", int(object->LocalPosition().x));
    }
};
class BadLoser : public Component {
    void OnDestroy() override { LogError("it broke at last"); }
};
}
static void DefineField() {
    Scenes::Define("Field", [] { Object::Create("ball")->AddComponent<RollingBall>(); });
}
static const TestGameOptions field{.scene = "Field", .prepare = &DefineField};

PLAY_CONDITION(metres, "") { return int(FindObject("ball")->LocalPosition().x); }
PLAY_WORD(break, "") { LogError("it broke"); }
// The error comes only when the object is destroyed, which in a play without a restart is after
// its last line.
PLAY_WORD(breakLast, "") { Object::Create()->AddComponent<BadLoser>(); }
PLAY_CONDITION(isBall, "NAME") { return FindObject(words.Text()) != nullptr; }

TEST_CASE("the same play gives the same game, another seed another one") {
    const auto hash = [](uint64_t seed) {
        TestGameOptions options = field;
        options.seed = seed;
        TestGame game(options);
        game.Wait(5);
        return game.Hash();
    };
    CHECK(hash(1) == hash(1));
    CHECK(hash(1) != hash(2));
}

TEST_CASE("any whole number is a seed, also 0 and one that is long") {
    std::set<uint64_t> games;
    // Six seeds give four games, because "0" and the long number come twice and must meet their
    // twins. The long number doesn't fit 64 bits and wraps around, -1 becomes the largest 64-bit
    // number, and 0 is replaced by a fixed seed.
    for (const char* seed : {"0", "1", "-1", "98765432109876543210987", "0", "98765432109876543210987"}) {
        TestGame game(field);
        game.Do(Format("seed {0}", seed));
        game.Wait(5);
        games.insert(game.Hash());
    }
    CHECK(games.size() == 4);
}

TEST_CASE("a full bucket leaves its slot, at the same moment in every play") {
    const auto play = [] {
        TestGame game({.level = "Level_1", .seed = 7});
        game.Do("tap 0 0");
        CHECK(game.RunUntil("slot 0 red", 1));
        CHECK(game.RunUntil("slot 0 empty", 20));
        return game.Hash();
    };
    CHECK(play() == play());
}

TEST_CASE("conditions compare the value of their subject") {
    TestGame game(field);
    CHECK(game.RunUntil("metres 2", 10));
    // Without quotes, capitals don't matter, so "scene field" holds. With quotes the text must be
    // the same, so "field" in quotes is not Field.
    for (const char* truth : {"metres > 1", "metres <= 2", "not metres 3", "isBall ball", "not isBall \"the cat\"",
             "scene Field", "scene field", "not scene \"field\"", "pref none none", "errors 0"})
        CHECK_MESSAGE(game.Is(truth), truth);
    CHECK(game.Print("metres") == "2");
    // The ball never rolls back, so 1 can't come true again after 2.
    CHECK_FALSE(game.RunUntil("metres 1", 0.1f));
    for (const char* mistake : {"metres", "metres 1 2 3 >", "kilometres 1", "scene > 2", "pref", "pref \"x"}) {
        INFO(mistake);
        // This one is no mistake to the parser: the sign isn't the first word after the subject,
        // so "1 2 3 >" is taken as one text that the value doesn't equal. The others throw, for
        // want of a value, a known condition, numbers to compare, a further word or a closing
        // quote.
        if (std::string_view(mistake) == "metres 1 2 3 >") CHECK_FALSE(game.Is(mistake));
        else CHECK_THROWS_AS(game.Is(mistake), PlayFailure);
    }
}

TEST_CASE("a failed check shows what was found, and a word that fails names its line") {
    TestGame game(field);
    CHECK(doctest::toString(game.Is("scene Shop")) == "Field");
    // Negating an answer turns its truth around but keeps what was found, so the message still
    // shows the scene.
    CHECK(doctest::toString(!game.Is("scene Field")) == "Field");
    CHECK(doctest::toString(game.RunUntil("scene Shop", 0.1f)) == "Field");
    CHECK(doctest::toString(game.RunUntil([] { return false; }, 0.1f)) == "not within 0.1 s");
    CHECK_THROWS_WITH(game.Do("wait long"), "wait long: \"long\" should be a number (wait SECONDS)");
    CHECK(doctest::toString(game.Is("visible Nowhere")) == "no: there is no such object");
}

TEST_CASE("a player who leaves finds what was saved; a killed game saves nothing on its way out") {
    TestGame game(field);
    CHECK(game.RunUntil("metres 2", 10));
    const DateTime before = DateTime::UtcNow();
    game.options.prepare = &DefineField;
    // Restart saves the 2 metres and builds the scene anew, so the preference says 2 while the new
    // ball lies at 0. The game's clock must not move meanwhile.
    game.Restart();
    CHECK(game.Is("pref metres 2"));
    CHECK(game.Is("metres 0"));
    CHECK(DateTime::UtcNow() == before);
    CHECK(game.RunUntil("metres 4", 10));
    game.options.prepare = &DefineField;
    // The ball has set the preference to 4 by now, but a kill keeps it from being stored, so the 2
    // saved by the restart comes back.
    game.Kill();
    CHECK(game.Is("pref metres 2"));
}

TEST_CASE("a new player finds nothing of the old one, and all that isn't the game's stays in the folder") {
    const TestFolder folder;
    Files::Write(folder.path + "/saves/letter.txt", "Dear Ann");
    Files::Write(folder.path + "/saves/backup/letter.txt", "Dear Ann");
    Files::Write(folder.path + "/a.play", "saves saves\nserver\nset money 77\nlive 1 days\nkill\nwait 2\nfresh");
    // The callback fails the test with the reported line itself, which says more than the false
    // that RunPlay returns.
    CHECK(RunPlay(folder.path + "/a.play", [](const std::string& line) { FAIL_CHECK(line); }));
    std::string left;
    for (const char* part : {"/saves", "/saves/backup"})
        for (const FileInfo& file : Files::List(folder.path + part)) left += file.name + " ";
    // "backup letter.txt" is the listing of saves and the last "letter.txt" that of saves/backup.
    // A save that survived "fresh" would show up between them.
    CHECK(left == "backup letter.txt letter.txt ");
}

TEST_CASE("a play reports what didn't come true and goes on; what can't be done ends it") {
    const TestFolder folder;
    std::string lines;
    const auto play = [&](const std::string& text) {
        lines.clear();
        Files::Write(folder.path + "/a.play", text);
        // The folder and its slash are cut from each report, so that the expected texts can start
        // with "a.play" wherever the folder lies. Every play also checks that the result is true
        // exactly when nothing was reported.
        const bool allCameTrue = RunPlay(folder.path + "/a.play",
            [&](const std::string& line) { lines += line.substr(folder.path.size() + 1) + "\n"; });
        CHECK(allCameTrue == lines.empty());
        return lines;
    };
    // After "wait 2" the clock shows two seconds past eight and "seconds" needs one more to reach
    // 3, for which 1.1 leaves a little room. The volume is set as 1.0 and found as 1, since
    // numbers are compared by value.
    CHECK(play(R"(
        now 2026-12-26T08:00:00Z    # of the device
        seed 3
        set level 7
        set name "Ann \"7\""
        set volume 1.0
        scene Test
        wait 2
        expect time 2026-12-26T08:00:02Z
        until seconds >= 3 within 1.1
        expect pref level 7
        kill
        expect pref name "Ann \"7\""
        expect pref volume 1
        photo small.png 54x96
        fresh
        expect pref level none)") == "");
    CHECK(Files::Exists(folder.path + "/small.png"));
    CHECK(play(R"(
        until scene MainMenu within 10
        photo small.png 54x96
        press "Settings"            # fingers find everything where it was before the photograph
        wait 1
        press "Rows/Language"
        until visible "Deutsch" within 2)") == "");
    CHECK(
        play(
            "\xEF\xBB\xBFuntil scene MainMenu within 10\nset money 77\nlanguage de\nexpect text PlayButton = Spielen\nkill\n"
            "expect coins 77") == "");
    CHECK(play("scene Test\nexpect scene Shop\n  until scene Shop within 1  # no\nexpect scene Hall") ==
          "a.play:2: expect scene Shop: it is Test\n"
          "a.play:3: until scene Shop within 1  # no: it didn't come true; in the end it is Test\n");
    CHECK(play("scene Test\nbreak\nexpect errors 1") == "");
    // Asking before the error is logged doesn't cover it: the question must come after.
    CHECK(play("scene Test\nexpect errors 0\nbreak") ==
          "a.play:3: break: an error was logged, and the play doesn't ask about it: it broke\n");
    CHECK(play("scene Test\nbreakLast\nexpect errors 0") ==
          "a.play: an error was logged as the game ended: it broke at last\n");
    CHECK(play("wait long") == "a.play:1: wait long: \"long\" should be a number (wait SECONDS)\n");
    // Only the beginning is compared: the place and the line as written, whatever kind of
    // exception stopped it.
    for (const std::string line :
        {"wait nan", "wait -1", "mix cheese", "language xx", "purchase nothing", "outcome draw", "rushserver on"})
        CHECK(play(line).starts_with("a.play:1: " + line + ": "));
}
