/*
 * Wears the ice of all iced buckets down by one with each call of DecreaseIceBuckets, and at zero
 * takes the ice off, shows the cover of a bucket that is still secret and has its held balls
 * counted.
 */
#include "game/board/buckets/Ice.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"
#include "game/flow/SoundManager.h"
#include "game/level/FXPoolManager.h"
#include "game/level/LevelBase.h"

RECORD_TABLE(Ice, FIELD(iceRenderer), FIELD(iceCountText));

void Ice::SetIceCount() {
    if (iceCountText) iceCountText->SetText(std::to_string(iceCount));
}

void Ice::DecreaseCount() {
    iceCount--;
    SetIceCount();
    // With iceCount 1 the next ball gives 0 and breaks the ice; with 2 it leaves 1, and only the
    // label changes.
    if (iceCount > 0) return;
    isIce = false;
    FXPoolManager::PlayFX("particles/IceParticle", bucket->Position() + Vector3(0, 0.5f, 0));
    SoundManager::Play("IceBreak");
    if (iceRenderer) iceRenderer->SetActive(false);
    bucket->SetAroundBuckets();
    if (bucket->hidden.isHidden && bucket->hidden.hiddenRenderer) bucket->hidden.hiddenRenderer->SetActive(true);
    bucket->CountHeldBalls();
}

void LevelBase::DecreaseIceBuckets() {
    for (size_t i = 0; i < buckets.size(); i++)         // the list may grow meanwhile
        if (Bucket* bucket = buckets[i]; bucket && bucket->ice.isIce) bucket->ice.DecreaseCount();
}
