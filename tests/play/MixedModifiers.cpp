// What buckets carry, on boards by chance.
#include "tests/play/MixedBoard.h"

BOARD_INGREDIENT(hidden) { AnyBucket(level, chance).isHidden = true; }
BOARD_INGREDIENT(ice) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isIce = true;
    // From 1 to 149. Ice on a bucket that has it already just replaces the count.
    bucket.iceCount = chance.Range(1, 150);
}
BOARD_INGREDIENT(crate) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isCrate = true;
    bucket.crateCount = chance.Range(1, 8);
}
BOARD_INGREDIENT(bomb) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isBomb = true;
    bucket.bombCount = chance.Range(3, 15);
}
BOARD_INGREDIENT(lock) {                        // sometimes without a key, or the lock before its key
    const BallTypes color = AnyColor(level, chance);
    // Both are drawn before anything is set; if the same bucket comes twice, it is locked and gets
    // no key here.
    BucketData &lock = AnyBucket(level, chance), &key = AnyBucket(level, chance);
    lock.isLock = true;
    lock.lockColor = color;
    if (&key == &lock) return;
    key.isKey = true;
    key.keyColor = color;
}
BOARD_INGREDIENT(countedLock) {
    const BallTypes color = AnyColor(level, chance);
    BucketData& lock = AnyBucket(level, chance);
    lock.isMultipleLock = true;
    lock.multipleLockColor = color;
    lock.multipleLockCount = chance.Range(1, 4);
    // As many draws as the lock counts, 1 to 3. Two may land on the same bucket, or one on the
    // lock itself, so the key buckets can be fewer than the count.
    for (int keys = lock.multipleLockCount; keys > 0; keys--) {
        BucketData& key = AnyBucket(level, chance);
        key.isKey = true;
        key.keyColor = color;
    }
}
BOARD_INGREDIENT(toggle) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isToggle = true;
    bucket.switchState = chance.Value() < 0.5f;
}
BOARD_INGREDIENT(rope) {
    const BucketData &from = AnyBucket(level, chance), &to = AnyBucket(level, chance);
    // The ends are kept as cells, not as references, and both may be the same bucket.
    level.bucketConnections.push_back(
        {.fromRow = from.row, .fromColumn = from.column, .toRow = to.row, .toColumn = to.column});
}
BOARD_INGREDIENT(colorSwitch) {                 // the second one may be missing, or be the first one again
    const int id = chance.Range(1, 4);
    for (int i = 0; i < 2; i++) {
        BucketData& bucket = AnyBucket(level, chance);
        // AddPair turns away colour switches in the same way, so the two don't meet on a bucket,
        // whichever ingredient comes first.
        if (bucket.isHalf || bucket.isLittle || bucket.isSwitchColor) continue;
        bucket.isSwitchColor = true;
        bucket.switchColorID = id;
    }
}

// Both halves of one colour, or both little boxes.
static void AddPair(LevelData& level, RandomStream& chance, void (*change)(BucketData& bucket, bool isSecond)) {
    BucketData &one = AnyBucket(level, chance), &other = AnyBucket(level, chance);
    if (&one == &other) return;
    // Both are checked before either is changed, so that a refusal leaves no half without a
    // partner.
    for (const BucketData* each : {&one, &other})
        if (each->isHalf || each->isLittle || each->isMultibox || each->isSwitchColor) return;
    // Two halves of 10 rows then ask for 20 of one colour, a whole bucket's worth.
    other.color = one.color;
    change(one, false);
    change(other, true);
}
BOARD_INGREDIENT(half) {
    // The lambda must capture nothing to pass as a plain function pointer.
    AddPair(level, chance, [](BucketData& bucket, bool isSecond) {
        bucket.isHalf = true;
        bucket.halfValue = isSecond;
    });
}
BOARD_INGREDIENT(little) {
    AddPair(level, chance, [](BucketData& bucket, bool) { bucket.isLittle = true; });
}
BOARD_INGREDIENT(multi) {
    BucketData& bucket = AnyBucket(level, chance);
    if (bucket.isHalf || bucket.isLittle || bucket.isMultibox) return;
    bucket.isMultibox = true;
    // Asks for 20 rows on top of the bucket's own, and may be the same colour again.
    bucket.multiboxColor = AnyColor(level, chance);
}
BOARD_INGREDIENT(paint) {
    BucketData& bucket = AnyBucket(level, chance);
    bucket.isPaint = true;
    bucket.paintCount = chance.Range(1, 6);
}
BOARD_INGREDIENT(available) { AnyBucket(level, chance).isAvailableBox = true; }
BOARD_INGREDIENT(sendBox) {  // on what it can't be, over what it can't cover, its target anywhere or missing
    const int id = chance.Range(-1, 7);
    BucketData& sender = AnyBucket(level, chance);
    sender.isSendBox = true;
    sender.sendBoxId = id;
    sender.sendBoxDirection = PinDirection(chance.Range(0, 5));
    BucketData& target = AnyBucket(level, chance);
    // One time in ten the sender keeps its id without a target being marked here; otherwise the
    // target may be the sender itself.
    if (chance.Value() < 0.1f) return;
    target.isSendBoxTarget = true;
    target.sendBoxTargetId = id;
}
