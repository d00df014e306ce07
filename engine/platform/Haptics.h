#pragma once
#include <cstdint>
#include <vector>

enum class Haptic : uint8_t { Light, Medium, Heavy, Success, Error };

// Short vibrations under the player's finger. A computer has none, so that only the record remains.
class Haptics {
public:
    static void Play(Haptic haptic);
    static void SetEnabled(bool enabled);       // the player's switch
    static const std::vector<Haptic>& Played();             // in this run, the latest last
};
