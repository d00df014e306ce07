#include "engine/audio/AudioOutput.h"
#include "engine/audio/AudioClip.h"
#include "engine/base/Log.h"

#include <AL/al.h>
#include <AL/alc.h>
#include <AL/alext.h>
#include <algorithm>
#include <chrono>
#include <map>
#include <optional>

namespace {

// The opened device; lives on the output's thread, where all calls to the library are made.
class Device {
public:
    Device() {
        device = alcOpenDevice(nullptr);
        context = device ? alcCreateContext(device, nullptr) : nullptr;
        if (!context || !alcMakeContextCurrent(context)) return;
        pause = reinterpret_cast<LPALCDEVICEPAUSESOFT>(alcGetProcAddress(device, "alcDevicePauseSOFT"));
        resume = reinterpret_cast<LPALCDEVICERESUMESOFT>(alcGetProcAddress(device, "alcDeviceResumeSOFT"));
        for (Speaker& speaker : speakers) {
            alGenSources(1, &speaker.source);
            alSourcei(speaker.source, AL_SOURCE_RELATIVE, AL_TRUE);
            alSourcef(speaker.source, AL_MAX_GAIN, 4);
        }
    }

    ~Device() {
        if (context) {
            for (Speaker& speaker : speakers) alDeleteSources(1, &speaker.source);
            for (auto& [clip, buffer] : buffers) alDeleteBuffers(1, &buffer);
            alcMakeContextCurrent(nullptr);
            alcDestroyContext(context);
        }
        if (device) alcCloseDevice(device);
    }

    bool IsOpen() const { return context; }
    bool IsLost() const {                       // the headphones that it played on were pulled out
        ALCint isConnected = 1;
        if (context) alcGetIntegerv(device, ALC_CONNECTED, 1, &isConnected);
        return !isConnected;
    }

    void Play(uint32_t voice, const AudioClip* clip, float volume, float pitch) {
        if (!context) return;
        Speaker& speaker =
            *std::min_element(std::begin(speakers), std::end(speakers), [](const Speaker& a, const Speaker& b) {
                return std::pair(a.IsBusy(), a.voice) < std::pair(b.IsBusy(), b.voice);  // a free one, else the oldest
            });
        alSourceStop(speaker.source);
        speaker.voice = voice;
        alSourcei(speaker.source, AL_BUFFER, ALint(BufferOf(clip)));
        alSourcef(speaker.source, AL_GAIN, volume);
        alSourcef(speaker.source, AL_PITCH, pitch);
        alSourcePlay(speaker.source);
    }
    void SetVolume(uint32_t voice, float volume) {
        if (Speaker* speaker = Find(voice)) alSourcef(speaker->source, AL_GAIN, volume);
    }
    void Stop(uint32_t voice) {
        if (Speaker* speaker = Find(voice)) alSourceStop(speaker->source);
    }
    void Pause(bool paused) {
        if (context && pause && resume) (paused ? pause : resume)(device);
    }

private:
    struct Speaker {
        ALuint source = 0;
        uint32_t voice = 0;
        bool IsBusy() const {
            ALint state = 0;
            alGetSourcei(source, AL_SOURCE_STATE, &state);
            return state == AL_PLAYING;
        }
    };

    Speaker* Find(uint32_t voice) {
        auto found = std::find_if(
            std::begin(speakers), std::end(speakers), [&](const Speaker& speaker) { return speaker.voice == voice; });
        return context && found != std::end(speakers) ? &*found : nullptr;
    }

    ALuint BufferOf(const AudioClip* clip) {
        ALuint& buffer = buffers[clip];
        if (!buffer) {
            const AudioClip::Samples samples = clip->Decode();
            alGenBuffers(1, &buffer);
            alBufferData(buffer, samples.channels == 2 ? AL_FORMAT_STEREO16 : AL_FORMAT_MONO16, samples.values.data(),
                ALsizei(samples.values.size() * sizeof(int16_t)), samples.rate);
        }
        return buffer;
    }

    ALCdevice* device = nullptr;
    ALCcontext* context = nullptr;
    LPALCDEVICEPAUSESOFT pause = nullptr;
    LPALCDEVICERESUMESOFT resume = nullptr;
    Speaker speakers[24];
    std::map<const AudioClip*, ALuint> buffers;
};

}

AudioOutput::AudioOutput() : thread(&AudioOutput::Run, this) {}
AudioOutput::~AudioOutput() {
    Send({Order::Quit});
    thread.join();
}

void AudioOutput::Play(uint32_t voice, const AudioClip* clip, float volume, float pitch) {
    Send({Order::Play, voice, clip, volume, pitch});
}
void AudioOutput::SetVolume(uint32_t voice, float volume) { Send({Order::SetVolume, voice, nullptr, volume}); }
void AudioOutput::Stop(uint32_t voice) { Send({Order::Stop, voice}); }
void AudioOutput::Pause(bool paused) { Send({paused ? Order::Pause : Order::Resume}); }

void AudioOutput::Send(const Order& order) {
    {
        std::lock_guard lock(mutex);
        orders.push_back(order);
    }
    arrived.notify_one();
}

std::vector<AudioOutput::Order> AudioOutput::WaitForOrders() {
    std::unique_lock lock(mutex);
    arrived.wait(lock, [&] { return !orders.empty(); });
    return std::exchange(orders, {});
}

void AudioOutput::Run() {
    using Clock = std::chrono::steady_clock;
    constexpr Clock::time_point atReturn = Clock::time_point::max();    // for each vain try fills the terminal
    std::optional<Device> device(std::in_place);
    if (!device->IsOpen()) LogWarning("No sound device, the game stays silent until the player comes back to one");
    Clock::time_point nextTry = atReturn;
    while (true) {
        for (const Order& order : WaitForOrders()) {
            switch (order.kind) {
                case Order::Play:
                    if (const bool isLost = device->IsLost(); isLost || Clock::now() >= nextTry) {
                        device.emplace();       // goes on where the system plays now, which may need a moment
                        nextTry = isLost && !device->IsOpen() ? Clock::now() + std::chrono::seconds(5) : atReturn;
                    }
                    device->Play(order.voice, order.clip, order.volume, order.pitch);
                    break;
                case Order::SetVolume: device->SetVolume(order.voice, order.volume); break;
                case Order::Stop: device->Stop(order.voice); break;
                case Order::Pause: device->Pause(true); break;
                case Order::Resume:
                    device->Pause(false);
                    if (!device->IsOpen()) nextTry = Clock::now();
                    break;
                case Order::Quit: return;
            }
        }
    }
}
