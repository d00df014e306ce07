#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// A belt tile under a cell that pushes its bucket one cell on whenever that one is free; laid end to end they
// carry buckets along. Also pushes when tapped. Placed by the level builder, stays for the level.
class Carrier : public Component {
public:
    static constexpr Vector3 BUCKET_OFFSET{0, 0.1f, 0};         // buckets stand higher on a carrier
    static PerRun<Event<Carrier*>> OnBucketMoved;               // its cell has become free

    void Initialize(CarrierDirection newDirection, int newRow, int newColumn);  // negative: found from where it stands
    void ActivateCarrier();  // one push, if it can
    void PlayMaterialAnimation();  // the belt runs one push
    Vector2Int GetCurrentGridPosition() const;  // (row, column) of the nearest cell
    Vector2Int CalculateTargetGridPosition() const;
    static Carrier* FindCarrierAtPosition(Vector3 worldPosition);
    bool IsAtWork() const;  // it pushes, or is about to
    static void WakeAll();  // after each launch and tap; without one, belts that run in circles come to rest
    bool IsInReserveGrid(const Grid* cell) const {  // its bucket is on the way there
        return cell && cell == pushTarget;
    }

    CarrierDirection direction = CarrierDirection::None;
    int row = 0, column = 0;
    Ref<Grid> grid;  // only when it held a bucket at the start
    Ref<Carrier> nextCarrier;  // where it pushes to, if that is a carrier too
    bool isMoving = false;

protected:
    void OnDestroy() override;

private:
    friend struct TypeTableOf<Carrier>;
    bool HasBucketToPush() const;
    bool IsTired() const;
    void RotateCarrierVisual();
    void ScaleCarrierVisual();
    void OnOtherCarrierBucketMoved(Carrier* moved);
    Routine Push();
    Routine PushLater();
    void MoveBucketToTarget(Bucket* bucket, Grid* target);

    Ref<MeshRenderer> carrierBody;  // set by the template: the belt …
    int materialIndex = 0;
    Vector2 finalOffset{0};  // … and how far it runs in one push
    Ref<Object> arrows;  // that lie on it
    Ref<Object> carrierVisual;  // its first child, turned to the direction
    int pushes = 0, wokenBy = 0;  // how often since then
    Ref<Grid> pushTarget;  // while a push is under way
    bool waitsForTarget = false;  // something else is on its way there
};
