#pragma once
#include "engine/base/Math.h"
#include "engine/scene/Object.h"
#include "game/fwd.h"
#include <vector>

// What carriers, direction loops and tunnels share: they bring buckets from cell to cell without the player.
// What holds a bucket back from them is also asked when it is tapped.

// Whether the test holds for an element of that kind on one of the objects that the level root lists.
template <class T, class Test> bool AnyOn(const std::vector<Ref<Object>>& objects, Test test) {
    for (const Object* object : objects)
        if (const T* element = object ? object->Get<T>() : nullptr; element && test(element)) return true;
    return false;
}

Vector2Int NearestCell(Vector3 worldPosition);  // (row, column); (0, 0) without a board
Vector3 StandingPlace(const Grid* cell);        // where a bucket on this cell stands: a little higher on a carrier
void StandOnBelt(Bucket* bucket);               // when the board is set up
void CarryTo(Bucket* bucket, Vector3 place, float seconds);  // over the board; a rope stays tied to both its ends
bool Contains(const std::vector<Ref<Bucket>>& buckets, const Bucket* bucket);
bool IsInTunnel(const Bucket* bucket);          // it only keeps a cell free for itself
bool IsOnLift(const Bucket* bucket);            // it waits below, or rises
bool IsBehindCurtain(const Bucket* bucket);     // until the last moment of its opening
bool IsInChain(const Bucket* bucket);           // of a group that is still closed
bool IsUnderBox(const Bucket* bucket);          // a box crate, a colour box or a number box
bool IsHeldInPlace(const Bucket* bucket);       // by any of these, or a pinned booster block: no belt moves it
bool IsClosedToMovers(const Grid* cell);  // a wall, an elevator, or anything that keeps its cell free
bool AreMoversAtWork();  // the board is about to change without the player
void LookAtBoardAgain();  // who may be tapped now, and what lights see; buckets with wings may be off at once
