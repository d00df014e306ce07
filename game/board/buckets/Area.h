#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// A waiting slot beside the belt, where a bucket collects balls of its colour. The row of slots is
// BucketAreas::waitingAreas; slots live as long as the row, extra ones until they are taken away again.
class Area : public Component {
public:
    Ref<Bucket> currentBucket;                  // from its launch on; none when the slot is free
    Event<Area*> onBucketChanged;

    bool CanPlaceBucket(const Bucket* bucket, int& priority) const;     // 2 merges, 1 painted in its colour, 0 free
    void Expect(Bucket* coming);  // which is launched; a half or little box joins the one that waits here
    bool TrySetBucket(Bucket* bucket);  // only into a free slot: merges go another way
    void ClearBucket();
    void ReplaceBucket(Bucket* bucket);
    bool IsVacantForNewBucketMove();  // also while its bucket still flies; may drop paint that nobody can use
    void Paint(BallTypes ballType, int count, const Material* colorMat);
    void ClearPaintLock();
    bool IsCollecting() const;  // the belt has balls for its bucket
    void CheckBucketShake();
    static void CheckAllShakes();

    static int CountVacantAreasForFailCheck();
    static int CountEmptyAreas() { return CountVacantAreasForFailCheck(); }
    // The slot's object, or none.
    static Object* FindBucketArea(const Bucket* searchBucket, const std::vector<Object*>& excepts = {});

    BallTypes paintedType = BallTypes::None;
    int PaintCount() const { return _paintCount; }  // 0: not painted

    // Set by the template.
    Ref<MeshRenderer> areaMesh;
    Ref<WorldText> paintCountText;  // hidden while a bucket stands on it
    Ref<MeshRenderer> puddle;  // runs over the rim
    Ref<Particles> paintParticle, paintRemoveParticle;

protected:
    friend struct TypeTableOf<Area>;
    void OnDestroy() override;

private:
    void SetPaintCount(int count);
    void OnDestroyBucket();  // any bucket of the level was removed
    void TellIfFree();
    void RestoreMaterials();
    void SpreadPuddle(bool isPainted);
    void ChangeBucket(Bucket* bucket);

    int _paintCount = 0;
    std::vector<const Material*> defaultMaterials;  // before the first paint
};
