// What the boosters, their bar and their popups all ask or tell.
#pragma once
#include "game/fwd.h"
#include <vector>

enum class ItemIAP : int32_t;
enum class Placement : int32_t;

bool IsQaReplayOver();
void ReportItem(ItemIAP item, int amount, int cost, Placement placement);  // paid in coins, at the present level
std::vector<Bucket*> SlotBuckets();  // in slot order; also those that still fly there
Bucket* BucketToFill(Bucket* bucket);  // the inner one of a multi box, else itself
