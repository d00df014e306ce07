#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioOutput.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Content.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"

#include <chrono>
#include <cmath>
#include <cstring>
#include <doctest/doctest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

static AudioSource* MakeSource(const char* name, const char* clip) {
    auto* source = Object::Create(name)->AddComponent<AudioSource>();
    source->clip = LoadAsset<AudioClip>(clip);
    return source;
}

TEST_CASE("a sound knows its length before anybody decodes it") {
    for (const std::string& file : Content::List("sounds", ".ogg")) {
        INFO(file);
        const auto* clip = LoadAsset<AudioClip>(file.substr(7, file.size() - 11));
        REQUIRE(clip);
        const AudioClip::Samples samples = clip->Decode();
        CHECK(clip->Length() == doctest::Approx(double(samples.values.size()) / samples.channels / samples.rate));
    }
    std::string bytes;
    Content::Read("sounds/click.ogg", bytes);
    for (size_t end : {0, 4, 40, 60}) CHECK(AudioClip(bytes.substr(0, end)).Length() == 0);
    CHECK(AudioClip("OggS" + std::string(500, 'x')).Length() == 0);
}

TEST_CASE("a headless run keeps the time of its sounds and says what was played") {
    Run run({.firstScene = "", .isHeadless = true});
    AudioSource* collect = MakeSource("Collect", "collect");
    const float length = collect->clip->Length();
    REQUIRE(length > .05f);
    REQUIRE(length < .2f);

    collect->pitch = .5f;                       // twice as long
    collect->Play();
    collect->pitch = 1;                         // changes nothing that already plays
    run.Frame(length * 1.9f);
    CHECK(collect->IsPlaying());
    Time::SetScale(0);                          // a stopped game still sounds
    run.Frame(length * .2f);
    CHECK_FALSE(collect->IsPlaying());

    collect->volumeParameter = "MySFX";
    AudioMixer::SetVolume("MySFX", -120);
    collect->Play();
    AudioMixer::SetVolume("MySFX", -6);
    collect->Play();
    CHECK(collect->IsPlaying());
    collect->Stop();
    CHECK_FALSE(collect->IsPlaying());
    collect->object->SetActive(false);
    collect->Play();
    CHECK_FALSE(collect->IsPlaying());

    const std::vector<PlayedSound>& played = PlayedSounds();
    REQUIRE(played.size() == 3);
    CHECK(played[0].name == "Collect");
    CHECK(played[0].pitch == .5f);
    CHECK(played[0].volume == 1);
    CHECK(played[1].volume == 0);
    CHECK(played[2].volume == doctest::Approx(.5).epsilon(.01));
    CHECK(played[2].time == doctest::Approx(length * 2.1).epsilon(.01));
}

TEST_CASE("five balls that leave together are heard as one, and don't silence the five before") {
    Run run({.firstScene = "", .isHeadless = true});
    AudioSource* collect = MakeSource("Collect", "collect");
    for (float row : {.8f, .9f, 1.8f}) {
        for (int ball = 0; ball < 5; ball++) {
            collect->pitch = row + .02f * float(ball);
            collect->Play();
        }
        run.Frame(.02f);
    }
    std::vector<float> heard;
    for (const PlayedSound& sound : PlayedSounds())
        if (sound.volume > 0) heard.push_back(sound.pitch);
    CHECK(heard == std::vector<float>{.8f, .9f, 1.8f});
}

// How much of one frequency a recording holds.
static double Strength(const std::vector<int16_t>& samples, double frequency) {
    double x = 0, y = 0;
    for (size_t k = 0; k < samples.size(); k++) {
        const double turn = 2 * 3.14159265358979 * frequency * double(k) / 44100;
        x += samples[k] * std::cos(turn);
        y += samples[k] * std::sin(turn);
    }
    return std::hypot(x, y);
}

// Where a device records what it should play. The library reads its settings once.
static const std::string& RecordedFile() {
    static const TestFolder folder;
    static const std::string heard = folder.path + "/heard.wav";
    const std::string settings = folder.path + "/settings";
    Files::Write(
        settings, "[general]\nchannels=mono\nfrequency=44100\nsample-type=int16\n[wave]\nfile=" + heard + "\n");
    setenv("ALSOFT_CONF", settings.c_str(), 1);
    setenv("ALSOFT_DRIVERS", "wave", 1);
    unlink(heard.c_str());
    return heard;
}

TEST_CASE("one clip at two pitches at once: both leave the device, until they are stopped") {
    const std::string& heard = RecordedFile();
    const AudioClip* clip = LoadAsset<AudioClip>("collect");    // an E5
    REQUIRE(clip);
    {
        AudioOutput output;
        output.Play(1, clip, 1, 1);
        output.Play(2, clip, 1, 1.5f);
        output.Play(3, clip, 1, .6f);
        output.Stop(3);
        for (int wait = 0; wait < 1000 && Files::Read(heard).size() < 90000; wait++)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    const std::string bytes = Files::Read(heard);
    REQUIRE(bytes.size() > 10000);
    std::vector<int16_t> samples((bytes.size() - 100) / 2);
    std::memcpy(samples.data(), bytes.data() + 100, samples.size() * 2);        // past the header
    const double e5 = 659.3;
    const double silence = Strength(samples, e5 * 1.25);
    CHECK(Strength(samples, e5) > 4 * silence);
    CHECK(Strength(samples, e5 * 1.5) > 4 * silence);
    CHECK(Strength(samples, e5 * .6) < 2 * silence);
}

TEST_CASE("a device that fails gives way to the next one") {
    const std::string& heard = RecordedFile();
    REQUIRE(symlink("/dev/full", heard.c_str()) == 0);      // its first samples fail
    const AudioClip* clip = LoadAsset<AudioClip>("collect");
    REQUIRE(clip);
    AudioOutput output;
    output.Play(1, clip, 1, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    unlink(heard.c_str());
    for (int wait = 0; wait < 500 && Files::Read(heard).size() < 10000; wait++) {
        if (wait % 20 == 0) output.Play(uint32_t(wait) + 2, clip, 1, 1);
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    CHECK(Files::Read(heard).size() >= 10000);
}

TEST_CASE("a game that found no device at its start is heard once it comes back and there is one") {
    const std::string& heard = RecordedFile();
    REQUIRE(mkdir(heard.c_str(), 0700) == 0);   // nothing can be written there
    const AudioClip* clip = LoadAsset<AudioClip>("collect");
    REQUIRE(clip);
    AudioOutput output;
    output.Play(1, clip, 1, 1);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    REQUIRE(rmdir(heard.c_str()) == 0);
    output.Pause(true);
    output.Pause(false);
    output.Play(2, clip, 1, 1);
    for (int wait = 0; wait < 500 && Files::Read(heard).size() < 10000; wait++)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    CHECK(Files::Read(heard).size() >= 10000);
}
