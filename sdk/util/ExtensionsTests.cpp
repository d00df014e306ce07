/*
 * Tests the SDK's small helpers: cutting texts, the profiler's fixed texts and table, records to
 * maps and back, settings and the blackboard. The record types between the cases come with tables
 * that let JSON find their fields by name. The settings case changes an environment variable and
 * the log handler, then clears the one and restores the other at its end.
 */
#include "sdk/util/Extensions.h"

#include "engine/base/DateTime.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/scene/Run.h"
#include "sdk/Blackboard.h"
#include "sdk/SdkTest.h"
#include "sdk/SettingsAsset.h"
#include "sdk/util/ProfilerValues.h"
#include <cstdlib>
#include <doctest/doctest.h>

TEST_CASE("a text is cut to its budget between two letters") {
    struct {
        const char* text;
        int bytes;
        const char* cut;
    } const cases[] = {
        {"äöü", 5, "äö"}, {"äöü", 6, "äöü"}, {"äöü", 1, ""}, {"a\uFFFDbc", 5, "ab"}, {"", 3, ""}, {"abc", 0, ""}};
    // With "äöü" and 5 bytes, byte 5 is the second half of ü, so the cut moves back to 4 and
    // leaves "äö". The text with U+FFFD has 6 bytes: the cut at 5 drops c, then the mark goes too.
    for (const auto& [text, bytes, cut] : cases) CHECK(StringExtensions::TruncateToBytes(text, bytes) == cut);
    CHECK(BlittableString128(std::string(200, 'x')).Text() == std::string(128, 'x'));
    // These are 129 bytes: a cut at 128 would split the ä, so it falls to 127.
    CHECK(BlittableString128(std::string(127, 'x') + "ä").Text() == std::string(127, 'x'));
    CHECK(BlittableString128("a").GetHashCode() != BlittableString128("b").GetHashCode());
}

TEST_CASE("a frame's table of values counts its changes") {
    ProfilerFrameData<std::string, int> frame;
    CHECK(frame.Add("call", 1));
    CHECK_FALSE(frame.Add("call", 2));
    // A replacement counts as a change too, though Add returned false.
    CHECK(frame.Version() == 2);
    CHECK(frame.Rows() == std::vector<int>{2});
    CHECK(frame.Remove("call"));
    CHECK_FALSE(frame.Remove("call"));
    CHECK(frame.Rows().empty());
}

namespace {
struct Address {
    std::string street;
    int number = 0;
};
struct Person {
    std::string name;
    Address home;
};
struct DoorSettings : SettingsAsset<DoorSettings> {
    std::string colour = "blue", secretKey;
};
struct WindowSettingsAsset : SettingsAsset<WindowSettingsAsset> {};
}
RECORD_TABLE(Address, FIELD(street), FIELD(number));
RECORD_TABLE(Person, FIELD(name), FIELD(home));
RECORD_TABLE(DoorSettings, FIELD(colour), FIELD(secretKey));
RECORD_TABLE(WindowSettingsAsset);

TEST_CASE("records become maps by name and back") {
    std::string json;
    const JsonValue map = SerializationExtensions::ToDictionary(Person{"Ann", {"Elm", 3}}, json);
    CHECK(json == R"({"name":"Ann","home":{"street":"Elm","number":3}})");
    CHECK(map["home"]["number"].AsInt() == 3);
    const auto person = SerializationExtensions::FromDictionary<Person>(map, json);
    REQUIRE(person);
    CHECK(person->home.street == "Elm");
    // A bare text is no object, so it is refused, and the JSON left by the call before is emptied.
    CHECK_FALSE(SerializationExtensions::FromDictionary<Person>(JsonValue("Ann"), json));
    CHECK(json == "");
    CHECK(HashExtensions::ToSha1("abc") == "A9993E364706816ABA3E25717850C26C9CD0D89D");
    CHECK(DateTimeExtension::ToIsoFormat(DateTime(2026, 12, 26, 8, 5, 1)) == "2026-12-26T08:05:01.000Z");
}

TEST_CASE("settings are read once, secrets from a folder outside the game, and neither is logged") {
    const TestFolder secrets;
    Files::Write(secrets.path + "/DoorSettings.json", R"({ "secretKey": "open sesame" })");
    setenv("ZUBRIK_SETTINGS", secrets.path.c_str(), 1);
    std::string log;
    // The handler writes into the local log, so it must be taken out before that text is
    // destroyed.
    const LogHandler before = SetLogHandler([&](const LogEntry& entry) { log += entry.Text() + "\n"; });
    {
        Run run({.firstScene = "", .isHeadless = true});
        // Drops what the start of the run logged, so the exact comparison below sees the loading
        // alone.
        log.clear();
        const std::shared_ptr<DoorSettings> settings = DoorSettings::Load();
        REQUIRE(settings);
        CHECK(settings->colour == "blue");
        CHECK(settings->secretKey == "open sesame");
        // The same pointer and a single log line show that the second Load read nothing anew.
        CHECK(DoorSettings::Load() == settings);
        CHECK(log == "CoreLogger.Core: Loading settings from DoorSettings\n");

        log.clear();
        CHECK(WindowSettingsAsset::Load() == nullptr);
        CHECK(log.find("RuntimeNotInBuild: WindowSettings settings not found in this build") != std::string::npos);
    }
    SetLogHandler(before);
    unsetenv("ZUBRIK_SETTINGS");
}

TEST_CASE("the blackboard keeps a value for the run, or for good") {
    SdkTest game;
    CHECK(Blackboard::Get("AnalyticsServer", true));        // the caller's default
    Blackboard::Set("mood", "good");
    Blackboard::SetPersisted("visits", 3);
    // Asking for a stored value as another type throws instead of giving the default.
    CHECK_THROWS_AS(Blackboard::Get("mood", 0), InvalidCastException);
    // The restart forgets mood, which was set for the run, and keeps visits.
    game.Restart();
    CHECK(Blackboard::Get<std::string>("mood", "none") == "none");
    CHECK(Blackboard::Get("visits", 0) == 3);
}
