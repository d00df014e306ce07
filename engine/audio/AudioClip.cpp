#include "engine/audio/AudioClip.h"
#include "engine/base/Content.h"
#include "engine/scene/Assets.h"

#include <cstdlib>
#include <memory>

#include <stb/stb_vorbis.h>                     // last: it defines macros of one letter

// The rate stands in the first packet, the number of samples in the last page's header; setting up a decoder to ask
// for them would take a third of the game's start.
AudioClip::AudioClip(std::string newFile) : file(std::move(newFile)) {
    constexpr size_t pageHeader = 27, packet = pageHeader + 1;
    const size_t lastPage = file.rfind("OggS");
    if (!file.starts_with("OggS") || file.size() < packet + 16 || file.compare(packet, 7, "\x01vorbis") != 0 ||
        lastPage + pageHeader > file.size())
        return;
    const auto number = [&](size_t at, int bytes) {
        uint64_t value = 0;
        while (bytes-- > 0) value = value << 8 | uint8_t(file[at + size_t(bytes)]);
        return value;
    };
    const uint64_t samples = number(lastPage + 6, 8), rate = number(packet + 12, 4);
    if (rate && samples < uint64_t(1) << 32) length = float(double(samples) / double(rate));
}

AudioClip::Samples AudioClip::Decode() const {
    Samples samples;
    short* values = nullptr;
    const int count = stb_vorbis_decode_memory(reinterpret_cast<const unsigned char*>(file.data()), int(file.size()),
        &samples.channels, &samples.rate, &values);
    if (count > 0) samples.values.assign(values, values + count * samples.channels);
    std::free(values);
    return samples;
}

static const void* LoadClip(std::string_view path) {
    std::string file;
    if (!Content::Read("sounds/" + std::string(path) + ".ogg", file)) return nullptr;
    auto clip = std::make_unique<AudioClip>(std::move(file));
    return clip->Length() > 0 ? clip.release() : nullptr;
}
static AssetLoader clips(typeid(AudioClip), &LoadClip);
