#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A ball on a belt or in a bucket. It lies on a holder of a belt point, or on a ball point of a bucket.
class Ball : public Component {
public:
    BallTypes ballType = BallTypes::None;
    bool isHidden = false;                      // of hidden runs on the side arms only
    bool IsSingle = false;                      // one unit; a belt's ball stands for five
    bool isFake = false;                        // flies into a bucket; the level doesn't count it
    Ref<Conveyor> myConveyor;                   // the belt that lists it

    void AddConveyor(Conveyor* conveyor);       // leaves the belt before
    void RemoveConveyor(Conveyor* conveyor);
    void Wear(const Material* material);        // none leaves it as it is

    static Ball* On(const Object* holder);      // its first child, if that is a ball
    static const Material* MaterialOf(BallTypes colour);        // in the theme of the level

protected:
    void OnEnable() override;
    void OnDisable() override;
};
