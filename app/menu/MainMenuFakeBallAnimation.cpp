#include "app/menu/MainMenuFakeBallAnimation.h"
#include "app/menu/MainMenu.h"
#include "app/menu/ScrollSnapRect.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "game/flow/lives/LifeSystem.h"

TYPE_TABLE(MainMenuFakeBallAnimation, Component, FIELD(balls), FIELD(tub), FIELD(bucketObj), FIELD(bucketNewObj),
    FIELD(cover), FIELD(playButton), FIELD(onLastBallJumped), METHOD(StartAnimation));

void MainMenuFakeBallAnimation::OnStart() {
    const bool isNewArt = InitializeManager::instance && InitializeManager::instance->remoteGameArt.useNewArt;
    if (bucketObj) bucketObj->SetActive(!isNewArt);
    if (bucketNewObj) bucketNewObj->SetActive(isNewArt);
}

void MainMenuFakeBallAnimation::StartAnimation() {
    MainMenu* menu = MainMenu::instance;
    if (!menu || menu->IsPlayTransitionInProgress() || MainMenu::IsPlayBlocked()) return;
    if (!LifeSystem::Instance || !LifeSystem::Instance->HasLives()) return menu->OpenGetMoreLivesPanel();
    if (!tub || balls.empty()) return LogError("MainMenuFakeBallAnimation: Play animation could not start.");
    menu->BeginPlayTransition();
    Tweens::Complete(tub);                // it may still be on its way to the front
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->DisableUIForPhysics();
    if (playButton) UiMoves::PopOut(playButton);
    if (cover) {
        cover->SetActive(true);
        const Ref veil = cover->Get<CanvasGroup>();
        veil->alpha = 0;
        UiMoves::Fade(veil, 1, 0.25f).SetDelay(0.5f);
    }

    jumped.clear();
    const Vector3 mouth = tub->Position() + Vector3(0, 0.75f, 0);
    Sequence& hops = Tweens::NewSequence();
    for (size_t i = 0; i < balls.size(); i++) {
        Object* ball = balls[i];
        if (!ball) continue;
        jumped.push_back({ball, ball->Position(), ball->LocalScale()});
        const float at = 0.11f * float(i);
        hops.InsertCallback(at, [this] { OnBallStartJump(); });
        hops.Insert(at, Tweens::Jump(ball, mouth, 0.9f, 1, 0.38f).SetEase(Ease::Linear));
        hops.Insert(at, Tweens::Scale(ball, ball->LocalScale() * 0.7f, 0.38f));
        hops.InsertCallback(at + 0.38f, [this] { PlayBoxAnimator(); });
    }
    hops.AppendInterval(0.15f);
    hops.SetTarget(this).OnComplete([this] { OnLastBallJumped(); });
}

void MainMenuFakeBallAnimation::OnBallStartJump() {
    SoundManager::Play("Collect", 0.9f);
    Haptics::Play(Haptic::Light);
}

void MainMenuFakeBallAnimation::PlayBoxAnimator() {
    Tweens::Kill(tub, true);
    Tweens::PunchScale(tub, {0.06f, -0.08f, 0.06f}, 0.2f, 2);
}

void MainMenuFakeBallAnimation::OnLastBallJumped() { onLastBallJumped(); }

void MainMenuFakeBallAnimation::Undo() {
    if (cover) cover->SetActive(false);
    if (playButton) UiMoves::PopIn(playButton);
    if (ScrollSnapRect::instance) ScrollSnapRect::instance->DisableUIForPhysics(false);
    for (const Rest& rest : jumped) {
        if (!rest.ball) continue;
        rest.ball->SetPosition(rest.position);
        rest.ball->SetLocalScale(rest.scale);
    }
}
