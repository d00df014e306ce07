/*
 * Keeps the enabled colliders in a list of places and files each place under the ground squares
 * that its bounds cover. Add only reserves a place; Refresh then measures what is new, moved or
 * reshaped and files it again, so it must run before a search. Wide colliders go into one separate
 * list.
 */
#include "engine/physics/ColliderGrid.h"

#include "engine/base/PerRun.h"

ColliderGrid& TheColliders() {
    static PerRun<ColliderGrid> colliders;
    return colliders;
}

// Places are reused but orders count on, so both together tell a collider from a later one in its
// place. Growing the entries can move them: keep no reference to one across this call.
void ColliderGrid::Add(Collider* collider) {
    if (freePlaces.empty()) {
        freePlaces.push_back(int(entries.size()));
        entries.emplace_back();
    }
    collider->place = freePlaces.back();
    freePlaces.pop_back();
    Entry& entry = entries[size_t(collider->place)];
    entry = {};
    entry.collider = collider;
    entry.order = ++lastOrder;
    hasNew = true;
}

void ColliderGrid::Remove(Collider* collider) {
    const int place = std::exchange(collider->place, -1);
    if (place < 0) return;
    Entry& entry = entries[size_t(place)];
    // The squares must be cleared while the entry still knows them.
    ChangeSquares(entry.squares, [&](std::vector<int>& square) { std::erase(square, place); });
    entry = {};
    freePlaces.push_back(place);
}

ColliderGrid::Entry::Squares ColliderGrid::SquaresOf(const Bounds& bounds) {
    constexpr float far = 60000;                // where squares are counted from, so that they are all positive
    // x = 3 gives (3 + 60000) / 2 = 30001.5, cut to 30001, which SquareAt wraps to 30001 & 31 =
    // 17.
    const auto square = [](float position) { return int((Clamp(position, -far, far) + far) * (1 / SquareSize)); };
    return {square(bounds.min.x), square(bounds.max.x), square(bounds.min.z), square(bounds.max.z)};
}

template <class Change> void ColliderGrid::ChangeSquares(const Entry::Squares& squares, Change change) {
    // At most 8 squares a side are walked, fewer than the 32 after which they repeat, so no list
    // is met twice.
    if (IsWide(squares)) return change(wide);
    for (int z = squares.near; z <= squares.far; z++)
        for (int x = squares.left; x <= squares.right; x++) change(SquareAt(x, z));
}

void ColliderGrid::Measure(Entry& entry) {
    const Collider& collider = *entry.collider;
    entry.pose = collider.object->PoseVersion();
    entry.center = collider.center;
    entry.size = collider.size;
    entry.shape = collider.shape;
    entry.solid = Solid::Of(collider);
    entry.bounds = entry.solid.Around();
    const Entry::Squares squares = SquaresOf(entry.bounds);
    if (squares == entry.squares) return;
    const int place = collider.place;
    // A new entry has no squares yet (right is below left), so nothing is removed.
    ChangeSquares(entry.squares, [&](std::vector<int>& square) { std::erase(square, place); });
    ChangeSquares(squares, [&](std::vector<int>& square) { square.push_back(place); });
    entry.squares = squares;
}

void ColliderGrid::Refresh(bool alsoShapes) {
    // A new collider may come without any change of pose; this gets it past the early return.
    alsoShapes |= std::exchange(hasNew, false);
    if (!alsoShapes && seenPoses == Object::PoseChanges()) return;
    seenPoses = Object::PoseChanges();
    for (Entry& entry : entries) {
        if (!entry.collider) continue;
        const Collider& collider = *entry.collider;
        const bool hasNewShape = alsoShapes && (entry.size != collider.size || entry.center != collider.center ||
                                                   entry.shape != collider.shape);
        if (hasNewShape || entry.pose != collider.object->PoseVersion()) Measure(entry);
        entry.isTrigger = collider.isTrigger;
    }
}

void ColliderGrid::FindBodies() {
    for (Entry& entry : entries) {
        if (!entry.collider) continue;
        const Object* parent = entry.collider->object->Parent();
        if (areBodiesKnown && entry.isBodyKnown && entry.parent == parent) continue;
        entry.body = nullptr;
        // A body that is switched off is passed over for one further up.
        for (const Object* at = entry.collider->object; at && !entry.body; at = at->Parent())
            if (Body* body = at->Get<Body>(); body && body->IsActiveAndEnabled()) entry.body = body;
        entry.isBodyKnown = true;
        entry.parent = parent;
    }
    areBodiesKnown = true;
}
