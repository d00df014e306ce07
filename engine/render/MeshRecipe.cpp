/*
 * Turns a line of words into mesh parts and adds them to one MeshBuilder. ReadMeshRecipe goes from
 * part to part: ReadPart takes the shape with its measures, ReadPlace what follows about place and
 * paint. They share one RecipeWords and its position, so numbers must be taken in the order they
 * are written. A missing number doesn't stop the reading but sets misses, which is looked at after
 * each part.
 */
#include "engine/render/MeshRecipe.h"

#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"

#include <algorithm>
#include <charconv>
#include <glm/trigonometric.hpp>
#include <iterator>

using namespace shapes;

namespace {
// Steps through the words of a recipe.
class RecipeWords {
public:
    explicit RecipeWords(std::string_view text) {
        size_t at = 0;
        while ((at = text.find_first_not_of(" \t\n", at)) != text.npos) {
            // After the last word find_first_of gives npos, hence the min.
            const size_t end = std::min(text.find_first_of(" \t\n", at), text.size());
            words.emplace_back(text.substr(at, end - at));
            at = end;
        }
    }

    bool AtEnd() const { return next == words.size(); }
    const std::string& Peek() const {
        static const std::string none;
        return AtEnd() ? none : words[next];
    }
    bool Take(std::string_view word) {
        if (AtEnd() || words[next] != word) return false;
        ++next;
        return true;
    }
    std::string TakeAny() { return AtEnd() ? "" : words[next++]; }

    // Steps on only if the word is a number: in "cylinder .5 1 at 0 1 0" the edge becomes .1 by
    // default, and "at" is left for ReadPlace.
    float Number(float otherwise) {
        if (!AtEnd() && TryParseNumber(words[next], otherwise)) ++next;
        return otherwise;
    }
    float Number() {                            // one that must be there
        const size_t before = next;
        const float value = Number(0);
        misses |= next == before;
        return value;
    }
    int32_t HexColor() {                        // six digits
        const std::string word = TakeAny();
        const char* const end = word.data() + word.size();
        uint32_t color = 0;
        // The end pointer catches words such as "ff40zz", where the reading stops at the first
        // wrong digit.
        misses |= word.size() != 6 || std::from_chars(word.data(), end, color, 16).ptr != end;
        return int32_t(color);
    }
    Vector3 Numbers() {
        // Declared one by one, as the arguments of a call could be read in any order.
        const float x = Number(), y = Number(), z = Number();
        return {x, y, z};
    }

    bool misses = false;

private:
    std::vector<std::string> words;
    size_t next = 0;
};
}

static bool ReadPart(RecipeWords& words, MeshBuilder& part) {
    if (words.Take("rounded")) {
        if (!words.Take("box")) return false;
        const Vector3 size = words.Numbers();
        const float least = std::min({size.x, size.y, size.z});
        // Both defaults follow the smallest side: 1.8 .6 1.8 gives a radius of .18 and an edge of
        // .09.
        const float radius = words.Number(least * .3f);
        part = Box(size.x, size.y, size.z, radius, words.Number(std::min(radius, least * .15f)));
    } else if (words.Take("box")) {
        const Vector3 size = words.Numbers();
        const float edge = std::min({size.x, size.y, size.z}) * .04f;
        part = Box(size.x, size.y, size.z, edge * 2, edge);
    } else if (words.Take("cylinder")) {
        const float radius = words.Number(), height = words.Number();
        part = Cylinder(radius, height, words.Number(std::min(radius, height) * .2f));
    } else if (words.Take("ball")) {
        part = Ball(words.Number());
    } else if (words.Take("ring")) {
        const float radius = words.Number(), thickness = words.Number() / 2;
        // Stops a 32nd short of the full turn, since closed joins the end to the start.
        part = Tube(ArcXZ(0, 0, radius, 0, 2 * Pi * 31 / 32, 31, thickness), thickness, {.closed = true});
    } else if (words.Take("bar")) {
        // The middle line is shorter by the radius at both ends: length 2 and thickness .2 run
        // from -.9 to .9, at height .1. The max keeps the two points apart in a bar thicker than
        // long.
        const float half = words.Number() / 2, thickness = words.Number() / 2, end = std::max(half - thickness, .001f);
        part = Tube({{-end, thickness, 0}, {end, thickness, 0}}, thickness);
    } else if (words.Take("frame")) {
        const Vector3 size = words.Numbers();
        const float rim = words.Number(), fillet = std::min(rim * .45f, size.y * .4f);
        part = Loft(size.x / 2, size.z / 2, words.Number(rim * 2),
            {{0, 0, 0, .8f}, {0, size.y, fillet}, {rim, size.y, fillet}, {rim, 0, 0, .6f}});
    } else if (words.Take("plane")) {
        const float x = words.Number() / 2, z = words.Number() / 2;
        const Vector3 up(0, 1, 0);
        part.Quad(
            part.Add({-x, 0, z}, up), part.Add({x, 0, z}, up), part.Add({x, 0, -z}, up), part.Add({-x, 0, -z}, up));
    } else {
        AddNamedMesh(words.TakeAny(), part);
    }
    // A name that adds no vertices counts as unknown.
    return !part.vertices.empty();
}

// The game's z points away from the player, a builder's toward them.
static void ReadPlace(RecipeWords& words, MeshBuilder& part, Matrix& place) {
    // The words may come in any order; of several "at", "turned" or "scaled" the last one wins.
    Vector3 position(0), turn(0), scale(1);
    for (;;) {
        if (words.Take("at")) position = words.Numbers();
        else if (words.Take("turned")) turn = glm::radians(words.Numbers());
        else if (words.Take("scaled")) {
            // "scaled 2" means 2 2 2, and "scaled 2 3" means 2 3 3.
            const float x = words.Number(), y = words.Number(x);
            scale = {x, y, words.Number(y)};
        } else if (words.Take("tone")) {
            const float tone = words.Number();
            for (MeshBuilder::Vertex& vertex : part.vertices) vertex.paint.tone = tone;
        } else if (words.Take("color")) part.Wear(Material(words.HexColor()));
        else break;
    }
    // Mirroring z turns the sense of rotation about x and y, but not about z.
    place = At(position.x, position.y, -position.z, -turn.x, -turn.y, turn.z, scale);
}

bool ReadMeshRecipe(std::string_view text, MeshBuilder& mesh) {
    RecipeWords words(text);
    bool isGood = !words.AtEnd();
    while (isGood && !words.AtEnd()) {
        MeshBuilder part;
        Matrix place(1);
        isGood = ReadPart(words, part);
        if (isGood) ReadPlace(words, part, place);
        // Parts added before a fault stay in the mesh, even though the answer is false.
        mesh.Add(part, place);
        // A part is followed by the end or by "+" and something more, so "ball 1 +" fails.
        isGood = isGood && !words.misses && (words.AtEnd() || (words.Take("+") && !words.AtEnd()));
    }
    if (!isGood) LogError("No mesh \"{0}\", near \"{1}\"", text, words.Peek());
    return isGood;
}
