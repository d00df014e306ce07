#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

class Particles;

namespace GlimraJourney {

// One of the twelve cards: a stone that turns over. From the template Journey/Card; it goes by unscaled time.
class MiniGameCard : public Component {
public:
    void Setup(int index, int symbol, bool alreadyRevealed);
    void SetInteractable(bool interactable);
    void FlipToFront(Callback<void()> onComplete);  // nothing when it lies face up
    void RevealInstant();
    void HighlightAsWinner();
    void DimAsRemaining();
    int SymbolIndex() const { return symbolIndex; }
    bool IsRevealed() const { return isRevealed; }

    Event<int> OnCardClicked;  // its index

    // Set in the template.
    Ref<Object> backFace, frontFace, glowOutline;
    Ref<Image> symbolImage, symbolLight;
    std::vector<const Sprite*> symbolSprites;  // by symbol
    std::vector<Color> symbolColors;
    Ref<Particles> revealParticle;

protected:
    void OnWake() override;
    void OnDisable() override;

private:
    void ShowFace(bool isFront);
    void OnClicked();

    int cardIndex = 0, symbolIndex = 0;
    bool isRevealed = false;
};

}
