#include "liveops/race_journey/journey/ui/MiniGameCard.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "game/flow/SoundManager.h"

TYPE_TABLE(GlimraJourney::MiniGameCard, Component, FIELD(backFace), FIELD(frontFace), FIELD(glowOutline),
    FIELD(symbolImage), FIELD(symbolLight), FIELD(symbolSprites), FIELD(symbolColors), FIELD(revealParticle));

namespace GlimraJourney {

void MiniGameCard::OnWake() { Need<Button>(this).onClick.Add(this, &MiniGameCard::OnClicked); }
void MiniGameCard::OnDisable() { Tweens::Kill(this); }

void MiniGameCard::Setup(int index, int symbol, bool alreadyRevealed) {
    cardIndex = index;
    symbolIndex = symbol;
    isRevealed = alreadyRevealed;
    Tweens::Kill(this);
    object->SetLocalScale(1);
    object->SetLocalEuler(Vector3(0));
    glowOutline->SetActive(false);
    Need<CanvasGroup>(frontFace).alpha = 1;
    symbolImage->sprite = symbolSprites.at(size_t(symbol));
    symbolLight->color = symbolColors.at(size_t(symbol));
    ShowFace(isRevealed);
    SetInteractable(!isRevealed);
}

void MiniGameCard::SetInteractable(bool interactable) { Need<Button>(this).interactable = interactable; }

void MiniGameCard::ShowFace(bool isFront) {
    backFace->SetActive(!isFront);
    frontFace->SetActive(isFront);
}

void MiniGameCard::OnClicked() {
    if (!isRevealed) OnCardClicked(cardIndex);
}

void MiniGameCard::FlipToFront(Callback<void()> onComplete) {
    if (std::exchange(isRevealed, true)) return;
    SetInteractable(false);
    const auto turn = [this](float degrees) { object->SetLocalEuler({0, degrees, 0}); };
    Sequence& flip = Tweens::NewSequence();
    flip.Append(Tweens::Value(0, 90, 0.15f, turn).SetEase(Ease::InQuad)).AppendCallback([this] {
        ShowFace(true);
        Tweens::PunchScale(object, Vector3(0.15f), 0.25f, 5, 0.5f).SetUnscaled().SetTarget(this);
        revealParticle->Restart();
        SoundManager::Play("Collect");
    });
    flip.Append(Tweens::Value(-90, 0, 0.15f, turn)).SetUnscaled().SetTarget(this).OnComplete(std::move(onComplete));
}

void MiniGameCard::RevealInstant() { Setup(cardIndex, symbolIndex, true); }

void MiniGameCard::HighlightAsWinner() {
    glowOutline->SetActive(true);
    glowOutline->SetLocalScale(1);
    Tweens::Scale(glowOutline, 1.1f, 0.5f).SetLoops(-1, Loop::Yoyo).SetUnscaled().SetTarget(this);
    Tweens::PunchScale(object, Vector3(0.2f), 0.4f, 6, 0.6f).SetUnscaled().SetTarget(this);
}

void MiniGameCard::DimAsRemaining() { Need<CanvasGroup>(frontFace).alpha = 0.5f; }

}
