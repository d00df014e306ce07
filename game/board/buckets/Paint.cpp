#include "game/board/buckets/Paint.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/ScriptableManager.h"

RECORD_TABLE(Paint, FIELD(paintObj), FIELD(brushPivot), FIELD(brushRenderer));

static constexpr float OpenHeight = 0.25f;      // of the brush, over its place on a closed lid

void Paint::Initialize() {
    for (Object* part : {paintObj.Get(), brushPivot.Get()})
        if (part) part->SetActive(isPaint);
}

void Paint::UpdateColor(const Material* material) {
    if (brushRenderer) brushRenderer->SetSharedMaterial(material, brushRenderer->MaterialCount() - 1);
    if (MeshRenderer* pool = paintObj ? paintObj->GetInChildren<MeshRenderer>(true) : nullptr)
        pool->SetSharedMaterial(material);
}

void Paint::UpdateHeight(bool clickable) {
    if (!brushPivot) return;
    if (brushTween) brushTween->Kill();
    brushTween = &ScriptableManager::EaseAsAvailable(
        Tweens::LocalMoveY(brushPivot, clickable ? OpenHeight : 0, ScriptableManager::AvailableDuration(0.3f)));
}

// The paint leaves the bucket, whose balls will need the room.
void Paint::MovingToArea(Area* area, Bucket* bucket) {
    const Material* color = brushRenderer ? brushRenderer->SharedMaterial(brushRenderer->MaterialCount() - 1) : nullptr;
    area->Paint(bucket->ballType, paintCount, color);
    for (const Ref<Object>& part : {paintObj, brushPivot})
        if (part)
            Tweens::Scale(part, 0.001f, 0.3f).SetEase(Ease::InBack).OnComplete([part] { part->SetActive(false); });
}
