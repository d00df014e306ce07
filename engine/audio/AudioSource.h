#pragma once
#include "engine/scene/Component.h"

class AudioClip;

// Plays one sound effect; scene and template files name its clip. Each play keeps the pitch and the
// volume it began with and runs beside the earlier ones, so a fast row of pitched plays is heard whole.
class AudioSource : public Component {
public:
    const AudioClip* clip = nullptr;
    float volume = 1;
    float pitch = 1;                            // 2 is an octave higher and half as long
    std::string volumeParameter;                // of the mixer, which scales this source; none: always as it is

    void Play();                                // silent while the source or its object is switched off
    void Stop();
    bool IsPlaying() const;                     // by the game's clock, also when nobody hears it

private:
    void OnDisable() override;
};

// Volumes of groups of sources, by name, in decibels: 0 is as recorded, -80 and less is silence.
// They also reach what is playing, and last as long as the run.
class AudioMixer {
public:
    static void SetVolume(std::string_view parameter, float decibels);
};

// What a headless run would have let the player hear, in order; for tests.
struct PlayedSound {
    std::string name;                           // of the source's object
    float pitch = 1;
    float volume = 1;                           // with the mixer's part; 0 was silent
    double time = 0;                            // unscaled seconds since the run began
};
const std::vector<PlayedSound>& PlayedSounds();
