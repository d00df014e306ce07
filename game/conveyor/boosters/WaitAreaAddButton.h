#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// The last place in the row of slots, in one variant of the game: a tap adds a slot, for a booster or else for coins.
// Twice in a level at most. BucketAreas makes it.
class WaitAreaAddButton : public Component {
public:
    void UpdateUI();                            // also whether it is there at all
    int GetCurrentPrice() const;
    static bool IsWaitAreaButtonInputBlocked(); // a loss that still waits for its confirmation doesn't block it

    Ref<Object> coinRoot, pointRoot;            // the price; the boosters that the player has
    Ref<WorldText> coinText, pointText;

protected:
    void OnWake() override;
    void OnEnable() override { RegisterBoosterListeners(); }
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override { UnregisterBoosterListeners(); }

private:
    void RegisterBoosterListeners();
    void UnregisterBoosterListeners();
    void OnBoosterCountChanged(BoosterTypes) { UpdateUI(); }    // types may share a count
    bool IsUnder(Vector2 press) const;
    void OnTap();
    bool BuySlot();

    Vector3 originalScale{1};
};
