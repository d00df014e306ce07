#pragma once
#include "engine/base/Math.h"
#include "game/fwd.h"
#include <map>
#include <string>
#include <vector>

class TestGame;

// What a level shows whenever it has come to rest: its boxes stand upright in their places, and a finger reaches those
// that may go. And things of which the rules say the same look the same, whatever happened to them before: boxes,
// slots, the balls on the belts, the buttons of the boosters.
class RestingLooks {
public:
    void Expect(TestGame& game);                // on a board at rest; a last move may end first

private:
    struct Part {                               // something that is drawn
        std::string name;
        Vector3 place{0}, axes[3]{};            // as the player sees them, not as its parents do
        Vector3 colour{0};
        float lid = 0;
        bool moves = false;                     // at rest, too, as what turns without an end
        bool IsLike(const Part& other, float tolerance) const;
    };
    struct Thing {
        std::string name, state;
        std::vector<Part> parts;
    };
    static void AddParts(const Object* object, Vector3 place, std::vector<Part>& parts);
    static Thing LookAt(const Object* object, Vector3 place, std::string state);
    static std::vector<Thing> LookAtAll();
    static void MarkMoves(const std::vector<Thing>& before, std::vector<Thing>& now);
    static std::string Difference(const Thing& thing, const Thing& other);
    std::string FindBreach(TestGame& game);

    std::map<std::string, Thing> firsts;        // the first one in each state
};
