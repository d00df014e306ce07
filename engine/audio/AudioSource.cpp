#include "engine/audio/AudioSource.h"
#include "engine/audio/AudioClip.h"
#include "engine/audio/AudioOutput.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>

TYPE_TABLE(AudioSource, Component, FIELD(clip), FIELD(volume), FIELD(pitch), FIELD(volumeParameter), METHOD(Play),
    METHOD(Stop));

namespace {

constexpr size_t VoicesPerSource = 6;
constexpr double SameLength = 0.15;             // plays of one frame whose pitches are so close are heard as one

// One play that may still be heard.
struct Voice {
    uint32_t id;
    const AudioSource* source;
    std::string volumeParameter;
    float volume;
    double start, end;
    bool wasSilent;                             // when it began
};

// All sound of a run.
struct Sounds {
    std::vector<Voice> voices;                  // oldest first
    std::map<std::string, float, std::less<>> decibels;
    std::vector<PlayedSound> played;
    std::unique_ptr<AudioOutput> output;        // none before the first sound, and in a headless run
    uint32_t lastVoice = 0;

    float Gain(std::string_view parameter) const {
        auto found = decibels.find(parameter);
        if (found == decibels.end()) return 1;
        return found->second <= -80 ? 0 : std::pow(10.0f, found->second / 20);
    }
    template <class Which> void Stop(Which which) {
        std::erase_if(voices, [&](const Voice& voice) {
            if (!which(voice)) return false;
            if (output) output->Stop(voice.id);
            return true;
        });
    }
};
PerRun<Sounds> sounds;

void PauseOutput(bool paused) { sounds->output->Pause(paused); }
bool IsHeadless() { return !Run::Current() || Run::Current()->Options().isHeadless; }

}

void AudioSource::Play() {
    if (!clip || !IsActiveAndEnabled()) return;
    Sounds& all = sounds.Get();
    const double now = Time::UnscaledNow();
    std::erase_if(all.voices, [&](const Voice& voice) { return voice.end <= now; });
    const auto isMine = [&](const Voice& voice) { return voice.source == this; };
    const float speed = std::max(pitch, 0.1f);
    const float heard = volume * all.Gain(volumeParameter);
    const double end = now + clip->Length() / speed;
    const auto isAlike = [&](const Voice& voice) {
        return isMine(voice) && !voice.wasSilent && voice.start == now &&
               std::abs(voice.end - end) < SameLength * (end - now);
    };
    // It would only be louder: five balls land as one row.
    const bool isDouble = std::any_of(all.voices.begin(), all.voices.end(), isAlike);
    if (IsHeadless()) all.played.push_back({object->name, speed, isDouble ? 0 : heard, now});
    if (isDouble) return;
    if (size_t(std::count_if(all.voices.begin(), all.voices.end(), isMine)) >= VoicesPerSource) {
        const uint32_t oldest = std::find_if(all.voices.begin(), all.voices.end(), isMine)->id;
        all.Stop([&](const Voice& voice) { return voice.id == oldest; });
    }
    all.voices.push_back({++all.lastVoice, this, volumeParameter, volume, now, end, heard <= 0});
    if (IsHeadless()) return;
    if (!all.output && heard > 0) {
        all.output = std::make_unique<AudioOutput>();
        Run::pauseChanged->Add(&PauseOutput);
    }
    if (all.output) all.output->Play(all.lastVoice, clip, heard, speed);
}

void AudioSource::Stop() {
    sounds->Stop([&](const Voice& voice) { return voice.source == this; });
}

bool AudioSource::IsPlaying() const {
    const double now = Time::UnscaledNow();
    return std::any_of(sounds->voices.begin(), sounds->voices.end(),
        [&](const Voice& voice) { return voice.source == this && voice.end > now; });
}

void AudioSource::OnDisable() { Stop(); }

void AudioMixer::SetVolume(std::string_view parameter, float decibels) {
    Sounds& all = sounds.Get();
    all.decibels.insert_or_assign(std::string(parameter), decibels);
    if (!all.output) return;
    for (const Voice& voice : all.voices)
        if (voice.volumeParameter == parameter) all.output->SetVolume(voice.id, voice.volume * all.Gain(parameter));
}

const std::vector<PlayedSound>& PlayedSounds() { return sounds->played; }
