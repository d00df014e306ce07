#pragma once

// The elements of the board that a continue takes away when nothing can be tapped. Curtains, chain groups, pins,
// booster blocks and all that moves buckets are none of them.
struct Blockers {
    bool barrier = false, compass = false, switchBox = false, rainbow = false, cage = false;  // each has a picture
    bool lockedObstacle = false;
    bool other = false;  // traffic lights, arrow boxes, open obstacles, rings and their links

    static Blockers OnBoard();
    bool HasPicture() const { return barrier || compass || switchBox || rainbow || cage; }
    bool Any() const { return HasPicture() || lockedObstacle || other; }
    static bool WouldFreeAny();  // false when all that is left waits for something else, whether they go or not
    const char* Caption() const;  // key of the text that offers their removal

    static void RemoveAll();  // and lets the board find out what is free now
    static void RemoveAllCagesFromLevel();
};
