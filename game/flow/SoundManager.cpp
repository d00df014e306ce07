#include "game/flow/SoundManager.h"

PerRun<Ref<SoundManager>> SoundManager::instance;

void SoundManager::Play(std::string_view) {}  // unbuilt
void SoundManager::Play(std::string_view, float) {}  // unbuilt
void SoundManager::Stop(std::string_view) {}  // unbuilt
void SoundManager::Construct() {}  // unbuilt
void SoundManager::AllSound(bool) {}  // unbuilt
void SoundManager::AllMusic(bool) {}  // unbuilt
void SoundManager::ResumeSoundAfterDelay(float) {}  // unbuilt
void SoundManager::OnWake() {}  // unbuilt
void SoundManager::OnStart() {}  // unbuilt
void SoundManager::OnPause(bool) {}  // unbuilt
void SoundManager::OnFocus(bool) {}  // unbuilt
