#pragma once
#include "game/board/obstacles/CounterBox.h"

class JellyWobble;

// A jelly of one colour over four cells that hides what is below. Buckets of its colour that leave the board send
// it an orb each, and the last one opens it. Placed by the level builder.
class ColorBox : public CounterBox {
public:
    void Initialize(LevelBase* levelBase, Grid* originGrid, BallTypes newColor, int count);
    BallTypes Color() const { return color; }

    struct ColorMaterial {
        BallTypes color = BallTypes::None;
        const Material* material = nullptr;
    };

protected:
    friend struct TypeTableOf<ColorBox>;
    void OnStart() override;
    void OnDestroy() override;
    void TintOrb(Object* orb) override;
    void OnOrbReached(Vector3 direction) override;

private:
    void OnBucketSentToSlot(Bucket* bucket);
    void HideCellObjects(const LevelBase* levelBase);
    void BuildVisual();
    const Material* ResolveJellyMaterial(BallTypes ofColor) const;
    void Hide(Object* hidden);
    void RevealHidden();
    void PlayTinted(Object* effect);
    void Open();

    BallTypes color = BallTypes::None;
    const Material* material = nullptr;         // the jelly's
    std::vector<std::pair<Ref<Object>, Vector3>> hiddenScales;  // what can't be seen meanwhile, and its size before
    bool isOpened = false;

    Ref<JellyWobble> jelly;                     // these are set by the template
    Ref<MeshRenderer> modelRenderer;
    std::vector<ColorMaterial> colorMaterials;  // of colours that don't do as jelly as they are on buckets
};
