#pragma once
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/fwd.h"

// A button of the booster bar, with the booster's count, its price or its lock. See the template UI/BoosterButton.
class BoosterButton : public Component {
public:
    static constexpr float DISABLE_ALPHA = 0.3f;

    void Initialize(BoosterPanel* panel);       // once, as the bar starts
    bool IsInteractable() const;
    void SetInteractable(bool isInteractable);  // a button that can't be pressed is pale
    void SetChosen(bool chosen);                // gold while its booster waits for a target
    bool IsOnBoardInstead() const;              // slots are added by the button in their row
    void UpdateBoosterCount();
    void UpdateCostTextColor();
    void SetCoinAdd(bool isActive);
    void Shake();                               // its lock

    // Set in the scene file.
    BoosterTypes boosterType{};
    Ref<Button> btn, addBtn;
    Ref<Button> arrowBtn;                       // for a look with a second place to press
    Ref<Label> countText, costText, levelText;
    Ref<Object> coinParent, coinAdd, countParent;               // the badges: price, plus, count
    Ref<Object> lockedObj, unlockedObj, lockIcon, lockBG;
    Ref<CanvasGroup> fadeGroup;
    Ref<Image> icon;

private:
    void OnClicked();
    void OnBoosterUsed(BoosterTypes) { UpdateBoosterCount(); }  // types may share a count
    void SetFade(bool isActive);

    bool isChosen = false;
    Ref<BoosterPanel> bar;
    Ref<Tween> shakeSeq, shakeBG;
};
