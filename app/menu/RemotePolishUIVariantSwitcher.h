#pragma once
#include "engine/scene/Component.h"

// The screens have two looks, and both stand in the scene. This shows the player's and hides the other.
class PolishUIVariant : public Component {
public:
    void Apply();

    bool fallbackIsGroupB = false;              // without the hub
    bool applyOnEnable = true;

protected:
    void OnEnable() override;
    void OnStart() override { Apply(); }
    virtual void Show(bool isGroupB) = 0;
};

// … for one pair of objects.
class RemotePolishUIVariantSwitcher : public PolishUIVariant {
public:
    Ref<Object> groupBObject, controlObject;

protected:
    void Show(bool isGroupB) override;
};

// … for any number of them.
class RemotePolishUIVariantSwitcherList : public PolishUIVariant {
public:
    std::vector<Ref<Object>> activeWhenGroupB, activeWhenControl;

protected:
    void Show(bool isGroupB) override;
};
