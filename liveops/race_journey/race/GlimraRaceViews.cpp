#include "liveops/race_journey/race/GlimraRaceViews.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(GlimraRace::GlimraRacePath, Component, FIELD(moveTransform), FIELD(particle));
TYPE_TABLE(GlimraRace::GlimraRacePlayers, Component, FIELD(botParent), FIELD(player));
TYPE_TABLE(GlimraRace::FindingPlayers, Component, FIELD(prizeText), FIELD(countText), FIELD(searching),
    FIELD(tapToContinue), FIELD(players), FIELD(animateObjs));

namespace GlimraRace {

Sequence& PopInTogether(const std::vector<Ref<Object>>& things) {
    Sequence& popping = Tweens::NewSequence();
    for (Object* thing : things) {
        thing->SetLocalScale(0);
        popping.Insert(0.2f, Tweens::Scale(thing, 1, 0.5f).SetEase(Ease::OutBack));
    }
    return popping;
}

std::string Countdown(int seconds, std::string_view endKey) {
    return "<sprite=clock><space=10>" + FormatterUtility::ToTimer(seconds, Texts::Find("GlimraRace", endKey, endKey));
}

// ---- a lid

void GlimraRacePath::ResetPos() {
    Tweens::Kill(this);
    MoveT()->SetLocalPosition(Vector3(0));
    MoveT()->SetLocalEuler(Vector3(0));
    Need<CanvasGroup>(moveTransform).alpha = 1;
}

void GlimraRacePath::Rise(Sequence& sequence) {
    MoveT()->SetLocalPosition({0, -moveTransform->Size().y, 0});
    Need<CanvasGroup>(moveTransform).alpha = 0;
    sequence.Insert(0.1f, Tweens::LocalMoveY(MoveT(), 0, 0.4f).SetEase(Ease::OutBack));
    sequence.Insert(0.1f, UiMoves::Fade(moveTransform->Get<CanvasGroup>(), 1, 0.2f));
    PlayParticleWDelay(0.1f);
}

void GlimraRacePath::Fall(float delay) {
    Sequence& fall = Tweens::NewSequence();
    fall.Insert(delay, Tweens::LocalMoveY(MoveT(), -moveTransform->Size().y, 0.4f).SetEase(Ease::InBack));
    fall.Insert(delay, Tweens::LocalRotate(MoveT(), {0, 0, 9}, 0.4f));
    fall.Insert(delay + 0.2f, UiMoves::Fade(moveTransform->Get<CanvasGroup>(), 0, 0.35f)).SetTarget(this);
    PlayParticleWDelay(delay + 0.3f);
}

void GlimraRacePath::PlayParticleWDelay(float delay) {
    Tweens::DelayedCall(delay,
        [this] {
            particle->object->SetPosition(MoveT()->Position());
            particle->Restart();
        })
        .SetUnscaled()
        .SetTarget(this);
}

// ---- the field

float GlimraRacePlayers::ConversionRate() const {
    return float(std::max(GlimraRaceManager::instance->TotalParticipants(), 1)) / float(botParent->ChildCount());
}

int GlimraRacePlayers::IconsFor(int count) const {
    return std::clamp(int(std::lrint(float(count) / ConversionRate())), 0, botParent->ChildCount());
}

void GlimraRacePlayers::SetCount(int count) {
    if (seq) seq->Kill();
    lastSettedCount = IconsFor(count);
    const int icons = botParent->ChildCount();
    for (int i = 0; i < icons; i++) botParent->Child(i)->SetLocalScale(i >= icons - lastSettedCount ? 1.0f : 0.0f);
}

std::vector<Object*> GlimraRacePlayers::Animate(int toCount, float duration, float delay) {
    if (seq) seq->Kill(true);
    const int icons = botParent->ChildCount(), count = IconsFor(toCount);
    const float seconds = duration > 0 ? duration / (float(count) * 0.3f + 1) : 0.3f;
    Sequence& change = Tweens::NewSequence();
    std::vector<Object*> changed;
    for (int i = 0; i < icons; i++) {
        Object* icon = botParent->Child(i);
        const bool isShown = lastSettedCount < count ? i < count : i >= icons - count;
        if (isShown == (icon->LocalScale().x > 0.5f)) continue;
        change.Insert(std::max(delay, 0.0f) + 0.3f * seconds,
            Tweens::Scale(icon, isShown ? 1.0f : 0.0f, seconds).SetEase(isShown ? Ease::OutBack : Ease::InBack));
        changed.push_back(icon);
    }
    seq = &change.SetTarget(this);
    return changed;
}

void GlimraRacePlayers::SetPlayer(bool isActive) { player->SetLocalScale(isActive ? 1.0f : 0.0f); }
float GlimraRacePlayers::AnimDuration() const { return seq ? seq->Duration() : 0; }

// ---- finding players

void FindingPlayers::StartFind(Callback<void()> newOnTap) {
    const GlimraRaceManager* race = GlimraRaceManager::instance;
    onTap = std::move(newOnTap);
    object->SetActive(true);
    Tweens::Kill(this);
    tapToContinue->SetActive(false);
    searching->SetActive(true);
    prizeText->SetText("<sprite=coin><space=16>" + ThousandsApart(race->RewardAmount()));
    PopInTogether(animateObjs).SetTarget(this);

    const int total = race->TotalParticipants();
    const auto count = [this, total](float found) {
        countText->SetText(ThousandsApart(std::lrint(found)) + "/" + ThousandsApart(total));
    };
    const float seconds = Random::Range(2.0f, 4.0f);
    count(1);
    players->SetCount(0);
    players->Animate(total, seconds, 0);
    constexpr int notes = 10;
    for (int note = 1; note <= notes; note++)
        Tweens::DelayedCall(seconds * float(note) / notes, [note] {
            SoundManager::Play("Collect", 0.8f + 0.08f * float(note));
        }).SetTarget(this);
    Tweens::Value(1, float(total), seconds, count).SetEase(Ease::Linear).SetTarget(this).OnComplete([this] {
        searching->SetActive(false);
        tapToContinue->SetActive(true);
        tapToContinue->SetLocalScale(0);
        Tweens::Scale(tapToContinue, 1, 0.5f).SetEase(Ease::OutBack);
    });
}

void FindingPlayers::Tap() {
    if (!tapToContinue->IsActiveSelf()) return;
    if (!onTap) return LogError("On Tap action is not setted!");
    std::exchange(onTap, nullptr)();
    object->SetActive(false);
}

void FindingPlayers::OnDisable() { Tweens::Kill(this); }

}
