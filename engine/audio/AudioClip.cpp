#include "engine/audio/AudioClip.h"
#include "engine/base/Content.h"
#include "engine/scene/Assets.h"

#include <cstdlib>
#include <memory>

#include <stb/stb_vorbis.h>                     // last: it defines macros of one letter

AudioClip::AudioClip(std::string newFile) : file(std::move(newFile)) {
    int error = 0;
    stb_vorbis* stream = stb_vorbis_open_memory(reinterpret_cast<const unsigned char*>(file.data()), int(file.size()), &error, nullptr);
    if (!stream) return;
    length = stb_vorbis_stream_length_in_seconds(stream);
    stb_vorbis_close(stream);
}

AudioClip::Samples AudioClip::Decode() const {
    Samples samples;
    short* values = nullptr;
    const int count = stb_vorbis_decode_memory(reinterpret_cast<const unsigned char*>(file.data()), int(file.size()), &samples.channels, &samples.rate, &values);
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
