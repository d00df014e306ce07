/*
 * Small questions and one report that the boosters share; nothing is stored here, and each call
 * looks at the level's singletons afresh. Without analytics the report is dropped, and without a
 * row of slots the bucket list is empty. BucketToFill needs a bucket that isn't null.
 */
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/flow/GameManager.h"

bool IsQaReplayOver() { return GameManager::IsQaReplay() && GameManager::instance->IsQaReplayFinished(); }

void ReportItem(ItemIAP item, int amount, int cost, Placement placement) {
    if (PuzzleAnalytics* analytics = PuzzleAnalytics::Instance)
        analytics->OnItemTransaction(item, amount, cost, placement, ItemIAP::Coins);
}

std::vector<Bucket*> SlotBuckets() {
    std::vector<Bucket*> buckets;
    if (!BucketAreas::instance) return buckets;
    // Null slots and empty ones are skipped, so a place in the result isn't the slot's index.
    for (const Object* slot : BucketAreas::instance->waitingAreas)
        if (const Area* area = slot ? slot->Get<Area>() : nullptr; area && area->currentBucket)
            buckets.push_back(area->currentBucket);
    return buckets;
}

Bucket* BucketToFill(Bucket* bucket) {
    Bucket* inner = bucket->multiBox.InnerBucket();
    return inner ? inner : bucket;
}
