#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Plays short sounds by name. One for the run; a missing sound is logged and never stops the caller.
class SoundManager : public Component {
public:
    static PerRun<Ref<SoundManager>> instance;
    static constexpr const char* SOUND_DATA = "soundSFX";       // preferences
    static constexpr const char* MUSIC_DATA = "music";

    static void Play(std::string_view name);    // does nothing without the service
    static void Play(std::string_view name, float pitch);
    static bool HasPlayedInThisFrame();
    void Stop(std::string_view name);
    void Construct();                           // takes both switches from the preferences
    void AllSound(bool on);
    void AllMusic(bool on);
    void ResumeSoundAfterDelay(float seconds);
    Routine CompleteSound(float seconds);       // only waits

    // The game has no music.
    void PlayMusic(std::string_view = "") {}
    void StopMusic() {}
    void SetMusicTime() {}

    bool sound = true, music = true;
    std::vector<Ref<AudioSource>> soundsList;   // an object's name is its sound's name; set in the scene file

protected:
    friend struct TypeTableOf<SoundManager>;
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool paused) override;
    void OnFocus(bool focused) override;

private:
    AudioSource* GetAudioSource(std::string_view name) const;   // letter case doesn't matter

    int frameOfLastSound = -1;
};
