/*
 * Shows a countdown that Show creates and OnFrame moves on; reaching the end only changes the
 * looks, and closing is left to Close.
 */
#include "sdk/standin/StandInAdScreen.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Time.h"
#include "engine/ui/Label.h"
#include "engine/ui/ProgressBar.h"
#include <cmath>

TYPE_TABLE(StandInAdScreen, Component, FIELD(seconds), FIELD(progress), FIELD(countdown), FIELD(mascot), FIELD(prize),
    METHOD(Close));

StandInAdScreen* StandInAdScreen::Show(bool isRewarded) {
    Object* object = Need(LoadAsset<Template>("StandIns/Ad")).Create();
    object->KeepAcrossScenes();
    StandInAdScreen* screen = object->Get<StandInAdScreen>();
    screen->prize->SetActive(isRewarded);
    return screen;
}

void StandInAdScreen::OnFrame() {
    // Unscaled, so the ad runs on while the game's time stands still.
    elapsed += Time::UnscaledDelta();
    progress->Set(std::min(elapsed / seconds, 1.0f));
    // Rounded up: of 5 seconds, 0.2 elapsed shows 5 and 4.9 shows 1. Zero isn't shown, as the
    // check mark takes over.
    countdown->SetText(WasWatched() ? "<sprite=check 56>" : std::to_string(int(std::ceil(seconds - elapsed))));
    mascot->SetLocalEuler({0, 0, 8 * std::sin(3 * elapsed)});
    prize->SetLocalScale(WasWatched() ? 1.15f + 0.1f * std::sin(8 * elapsed) : 1);
}
