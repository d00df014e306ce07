#pragma once
#include <cstdint>
#include <string>
#include <vector>

// A sound effect below content/sounds, loaded as an asset and kept for the process. Its length is
// known at once; the samples are decoded when it is first heard.
class AudioClip {
public:
    struct Samples {
        int rate = 0, channels = 0;
        std::vector<int16_t> values;
    };

    explicit AudioClip(std::string file);       // the bytes of an Ogg Vorbis file; Length is 0 when it is none
    float Length() const { return length; }     // seconds at pitch 1
    Samples Decode() const;                     // from any thread

private:
    std::string file;
    float length = 0;
};
