#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// The lives as hearts, full or empty, on the template UI/Hearts. They hop in a wave when they appear or change, and
// are heard when some are added.
class HeartRow : public Component {
public:
    void UpdateHearts(int currentLives);

    const Sprite* redHeartSprite = nullptr;     // set by the template
    const Sprite* grayHeartSprite = nullptr;
    const Sprite* goldHeartSprite = nullptr;    // of lives beyond the usual ones: they are a prize
    const Sprite* goldHeartEmptySprite = nullptr;
    float heartsWaveStartDelay = 0.2f, heartsWaveStagger = 0.075f, heartsWaveDuration = 0.32f;  // seconds
    float heartsWaveHeight = 40;
    int heartsWaveJumps = 1;                    // of each heart, in the same time

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine Wave();

    Routine wave;
    int shownLives = 0;
};
