#pragma once
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

class AudioClip;

// The sound device, driven by a thread of its own: opening it can take longer than many frames.
// Made when a run is first heard, ends with the run. Without a device it stays silent, and looks for one
// again when the game comes back.
class AudioOutput {
public:
    AudioOutput();
    ~AudioOutput();
    void Play(uint32_t voice, const AudioClip* clip, float volume, float pitch);  // the clip must outlive the output
    void SetVolume(uint32_t voice, float volume);
    void Stop(uint32_t voice);
    void Pause(bool paused);

private:
    struct Order {
        enum { Play, SetVolume, Stop, Pause, Resume, Quit } kind;
        uint32_t voice = 0;
        const AudioClip* clip = nullptr;
        float volume = 1, pitch = 1;
    };
    void Send(const Order& order);
    std::vector<Order> WaitForOrders();
    void Run();

    std::mutex mutex;
    std::condition_variable arrived;
    std::vector<Order> orders;  // guarded by mutex
    std::thread thread;  // last: it uses all of the above
};
