/*
 * Plays the sound effects of the run by name through a list of audio sources, and turns effects
 * and music on or off through two mixer volumes. The first instance that wakes survives scene
 * changes. At the start, and whenever the game resumes or regains focus, both switches are read
 * from the preferences and applied to the mixer.
 */
#include "game/flow/SoundManager.h"
#include "engine/async/Routine.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"

TYPE_TABLE(SoundManager, Component, FIELD(soundsList));

PerRun<Ref<SoundManager>> SoundManager::instance;

static constexpr const char* EffectsVolume = "MySFX";
static constexpr const char* MusicVolume = "MyExposedParam";
static constexpr float Audible = 1, Silent = -120;              // decibels

void SoundManager::OnWake() {
    if (instance) return object->Destroy();
    instance = this;
    object->KeepAcrossScenes();
}
void SoundManager::OnStart() { Construct(); }
void SoundManager::OnPause(bool paused) {
    if (!paused) Construct();                   // the switches may have been changed elsewhere
}
void SoundManager::OnFocus(bool focused) {
    if (focused) Construct();
}

AudioSource* SoundManager::GetAudioSource(std::string_view name) const {
    for (auto source = soundsList.rbegin(); source != soundsList.rend(); ++source)  // of two with one name, the later
        if (*source && EqualsIgnoringCase((*source)->object->name, name)) return *source;
    return nullptr;
}

void SoundManager::Play(std::string_view name) { Play(name, 1); }

void SoundManager::Play(std::string_view name, float pitch) {
    if (!instance) return;
    AudioSource* source = instance->GetAudioSource(name);
    // A missing sound returns before the frame is noted, so it doesn't count as played and a
    // button's click can still be heard.
    if (!source || !source->clip) return LogInfo("Sound or Clip not found: {0}", name);
    source->pitch = pitch;  // the play keeps it
    source->Play();
    // Back to normal, so that a pitch of 1.3, say, doesn't stay on the source for whoever plays it
    // directly.
    source->pitch = 1;
    instance->frameOfLastSound = Time::FrameCount();
}

// The frame is noted even while effects are silenced, because muting only lowers the mixer volume.
// Before the first sound it is -1.
bool SoundManager::HasPlayedInThisFrame() { return instance && instance->frameOfLastSound == Time::FrameCount(); }

void SoundManager::Stop(std::string_view name) {
    if (AudioSource* source = GetAudioSource(name); source && source->clip) source->Stop();
    else LogInfo("Sound or Clip not found: {0}", name);
}

void SoundManager::Construct() {
    // A preference that was never stored counts as on; a stored value other than 1 is off.
    sound = Preferences::GetInt(SOUND_DATA, 1) == 1;
    music = Preferences::GetInt(MUSIC_DATA, 1) == 1;
    AllSound(sound);
    AllMusic(music);
}

// Changes the mixer only: the field and the preference keep their values, so the next Construct()
// applies the stored choice again.
void SoundManager::AllSound(bool on) { AudioMixer::SetVolume(EffectsVolume, on ? Audible : Silent); }
void SoundManager::AllMusic(bool on) { AudioMixer::SetVolume(MusicVolume, on ? Audible : Silent); }
void SoundManager::ResumeSoundAfterDelay(float seconds) {
    CallLater(seconds, [this] {
        PlayMusic();
        Construct();
    });
}

Routine SoundManager::CompleteSound(float seconds) { co_await Seconds(seconds); }
