#pragma once
#include "engine/physics/Solid.h"
#include <algorithm>

// All colliders that are switched on, sorted into squares of the ground, so that a question only
// looks at those nearby. One exists for each run of the game.
class ColliderGrid {
public:
    struct Entry {
        Collider* collider = nullptr;           // none: the place is free
        Solid solid;
        Bounds bounds;
        uint32_t order = 0;                     // counts on with every collider that is switched on
        bool isTrigger = false;
        Body* body = nullptr;                   // what moves it; known after FindBodies

    private:
        friend class ColliderGrid;
        uint32_t pose = 0, lastVisit = 0;
        Vector3 center{0}, size{0};             // as they were when the solid was made
        Collider::Shape shape = Collider::Shape::Box;
        const Object* parent = nullptr;         // as it was when the body was looked for
        bool isBodyKnown = false;
        struct Squares {
            int left = 0, right = -1, near = 0, far = -1;
            bool operator==(const Squares&) const = default;
        } squares;
    };

    void Add(Collider* collider);
    void Remove(Collider* collider);
    void Refresh(bool alsoShapes);              // after this, all entries are where their objects are
    void FindBodies();
    void ForgetBodies() { areBodiesKnown = false; }
    std::vector<Entry>& Entries() { return entries; }
    int PlaceOf(const Entry& entry) const { return int(&entry - entries.data()); }

    // Every collider whose bounds touch these.
    template <class Visit> void VisitNear(const Bounds& bounds, Visit visit) {
        const auto meet = [&](Entry& entry) {
            if (entry.lastVisit == visits) return;
            entry.lastVisit = visits;
            const Bounds& other = entry.bounds;
            if (other.min.x <= bounds.max.x && other.max.x >= bounds.min.x && other.min.z <= bounds.max.z &&
                other.max.z >= bounds.min.z && other.min.y <= bounds.max.y && other.max.y >= bounds.min.y)
                visit(entry);
        };
        visits++;
        const Entry::Squares squares = SquaresOf(bounds);
        if (IsWide(squares)) {
            for (Entry& entry : entries)
                if (entry.collider) meet(entry);
            return;
        }
        for (int place : wide) meet(entries[size_t(place)]);
        for (int z = squares.near; z <= squares.far; z++)
            for (int x = squares.left; x <= squares.right; x++)
                for (int place : SquareAt(x, z)) meet(entries[size_t(place)]);
    }

private:
    static constexpr float SquareSize = 2;      // units: a little more than a cell of the board
    static constexpr int Side = 32;             // the squares repeat beyond
    static Entry::Squares SquaresOf(const Bounds& bounds);
    static bool IsWide(const Entry::Squares& squares) {
        return squares.right - squares.left > 7 || squares.far - squares.near > 7;
    }
    std::vector<int>& SquareAt(int x, int z) { return grid[size_t((z & (Side - 1)) * Side + (x & (Side - 1)))]; }
    void Measure(Entry& entry);
    template <class Change> void ChangeSquares(const Entry::Squares& squares, Change change);

    std::vector<Entry> entries;
    std::vector<int> freePlaces, wide;
    std::vector<int> grid[Side * Side];
    uint32_t lastOrder = 0, visits = 0, seenPoses = 0;
    bool hasNew = false, areBodiesKnown = false;
};
ColliderGrid& TheColliders();
