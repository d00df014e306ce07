#pragma once
#include "game/board/obstacles/CounterBox.h"

// A counting machine over four cells. Every cleared bucket, whatever its colour, sends it an orb, and the last one
// opens it. Placed by the level builder.
class NumberBox : public CounterBox {
public:
    void Initialize(LevelBase* levelBase, Grid* originGrid, int number);

protected:
    friend struct TypeTableOf<NumberBox>;
    void OnStart() override;
    void OnDestroy() override;
    void OnOrbReached(Vector3 direction) override;

private:
    void OnBucketDestroyStarted(Bucket* bucket);
    void Open();

    Ref<Object> rotatePart, openPart;           // dial and lid, set by the template
};
