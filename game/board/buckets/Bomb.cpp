#include "game/board/buckets/Bomb.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Bucket.h"

RECORD_TABLE(Bomb, FIELD(bombRenderer), FIELD(bombCountText));

void Bomb::SetBombCount() {
    if (!bombCountText) return;
    bombCountText->SetText(std::to_string(bombCount));
    const bool isUrgent = bombCount <= 3;
    bombCountText->color = isUrgent ? Color(1, 0, 0) : Color();
    if (isUrgent) bombCountText->outline = Color();
}

void Bomb::DefuseBomb() {
    isBomb = false;
    if (bombCountText) bombCountText->object->SetActive(false);
    const Ref<Object> look = bombRenderer;
    if (!look) return;
    const Ref<Bucket> owner = bucket;
    Tweens::NewSequence().Append(Tweens::Scale(look, 1.5f, 0.1f)).Append(Tweens::LocalMoveY(look, 1, 0.2f).SetRelative()).Join(Tweens::Scale(look, 0, 0.2f))
        .LinkTo(look).OnComplete([look, owner] {
            look->SetActive(false);
            if (owner) owner->SetAroundBuckets();
        });
}

void Bomb::DecreaseCount() {
    bombCount--;
    SetBombCount();
    if (bombCount > 0) return;
    isBomb = false;
    if (bombRenderer) bombRenderer->SetActive(false);
    bucket->SetAroundBuckets();
}
