/*
 * Answers button clicks with a haptic tap and, if nothing else was heard in that frame, a click
 * sound; popups get a sound on opening and closing.
 */
#include "game/flow/TouchFeedback.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/ui/Button.h"
#include "engine/ui/Popup.h"
#include "game/flow/SoundManager.h"
#include <utility>

TYPE_TABLE(HapticSoftButtons, Component);
TYPE_TABLE(PopupSound, Component);

void HapticSoftButtons::OnWake() { Button::onAnyClick->Add(this, &HapticSoftButtons::OnClick); }
void HapticSoftButtons::OnClick(Button*) {
    Haptics::Play(Haptic::Light);
    LogInfo("*** Haptic Soft Button Clicked ***");
    wasClicked = true;
}
// Decided late in the frame, so a sound from the button's own handler counts whether it ran before
// or after OnClick. The flag is cleared either way, and several clicks in one frame give one
// sound.
void HapticSoftButtons::OnLateFrame() {
    if (std::exchange(wasClicked, false) && !SoundManager::HasPlayedInThisFrame()) SoundManager::Play("Click");
}

void PopupSound::OnWake() {
    auto* popup = Get<Popup>();
    if (!popup) return;
    popup->onOpen.Add(this, &PopupSound::Play);
    popup->onClose.Add(this, &PopupSound::Play);
}
void PopupSound::Play() { SoundManager::Play("Popup"); }
