/*
 * Checks that things in the same state look the same once they rest. LookAtAll describes the
 * boxes, slots, balls and booster buttons, each as a state in words and a list of visible parts.
 * FindBreach does this before and after a frame to tell what moves, then compares each thing with
 * the first one seen in its state, which is kept in firsts from call to call. FindMisplaced adds
 * whether boxes stand on their cells and can be reached by a finger. Expect repeats it all for a
 * while, since a change may need time to settle.
 */
#include "tests/play/RestingLooks.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/input/Input.h"
#include "engine/physics/Physics.h"
#include "engine/render/Camera.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/ui/Button.h"
#include "engine/ui/Graphic.h"
#include "engine/ui/SpriteRenderer.h"
#include "engine/ui/WorldText.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/board/obstacles/BucketMovers.h"
#include "game/board/obstacles/ChainRing.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/conveyor/input/RaycastController.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/level/Grid.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardCheck.h"
#include <algorithm>
#include <glm/geometric.hpp>

template <class T, class Test> static bool AnyOf(const std::vector<Ref<T>>& all, Test test) {
    return std::ranges::any_of(all, [&](const T* each) { return each && test(each); });
}

// ---- what is there

bool RestingLooks::Part::IsLike(const Part& other, float tolerance) const {
    const auto differ = [&](Vector3 one, Vector3 another) { return glm::length(one - another) > tolerance; };
    return name == other.name && !differ(place, other.place) && !differ(axes[0], other.axes[0]) &&
           !differ(axes[1], other.axes[1]) && !differ(axes[2], other.axes[2]) && !differ(colour, other.colour) &&
           std::abs(lid - other.lid) <= tolerance;
}

void RestingLooks::AddParts(const Object* object, Vector3 place, std::vector<Part>& parts) {
    const auto* mesh = object->Get<MeshRenderer>();
    // A mesh counts only while it is enabled. The children are visited in either case, as a parent
    // that draws nothing may hold parts that do.
    if ((mesh && mesh->IsEnabled()) || object->Get<SpriteRenderer>() || object->Get<WorldText>() ||
        object->Get<Graphic>()) {
        const Matrix& world = object->ToWorld();
        // The fourth column of the matrix is the position. Taking the place off lets things on
        // different cells be compared.
        Part part{.name = object->name, .place = Vector3(world[3]) - place};
        // "Lid_3_4" becomes "Lid". Without an underscore, find gives the largest number and the
        // name keeps its length.
        part.name.resize(std::min(part.name.size(), part.name.find('_')));          // before the cell or the colour
        float size = 1;
        // The length of each axis is the scale along it. Their product is about 0 as soon as one
        // of them is, and such a part can't be seen, so it isn't listed.
        for (int axis = 0; axis < 3; axis++) size *= glm::length(part.axes[axis] = Vector3(world[axis]));
        if (const Material* material = mesh ? mesh->SharedMaterial() : nullptr)
            part.colour = {material->color.r, material->color.g, material->color.b};
        // A weight of 100 becomes 1, which puts the lid on a scale where IsLike can use the same
        // tolerance as for places.
        part.lid = mesh && mesh->BlendShapeCount() ? mesh->Weight(0) / 100 : 0;
        if (size > 0.00001f) parts.push_back(part);
    }
    // What is skipped here is skipped with all below it. A box inside another object is a thing of
    // its own in LookAtAll and must not count as a part of its parent.
    for (const Object* child : object->Children())
        if (child->IsActiveSelf() && child->name != "BallPoints" && !child->Get<Particles>() && !child->Get<Bucket>() &&
            !child->Get<StashBooster>())
            AddParts(child, place, parts);
}

RestingLooks::Thing RestingLooks::LookAt(const Object* object, Vector3 place, std::string state) {
    Thing thing{object->name, std::move(state), {}};
    AddParts(object, place, thing.parts);
    // The name of the first part must not tell balls apart, or two of the same state would never
    // match.
    if (!thing.parts.empty() && object->Get<Ball>()) thing.parts[0].name = "Ball";
    return thing;
}

// All that the rules say about a box, as far as it can be seen.
static std::string StateOf(const Bucket& box) {
    // This text is the key by which boxes are compared, so whatever changes the look of a box has
    // to be in it. A feature left out would make two boxes that rightly differ share a state, and
    // be reported as a breach.
    std::string state = "box " + ToLower(EnumName(box.ballType));
    const auto add = [&](bool isSo, std::string_view what) {
        if (isSo) state += " " + std::string(what);
    };
    add(box.isClickabe(), "free");
    add(box.isOnArea, "in a slot");
    add(box.isAnimationUp, "marked");
    add(box.isBlocedFromAFeature(), "held");
    add(AnyOf(LevelBase::instance->chainBoxLinks, [&](const ChainLink* link) { return link->LinkedBucket() == &box; }),
        "linked");
    // Added once for each ring, so a box with two rings has another state than one with a single
    // ring.
    for (const ChainRing* ring : LevelBase::instance->chainBoxRings) add(ring && ring->RingBucket() == &box, "ringed");
    add(box.hidden.isHidden, "hidden");
    add(box.ice.isIce, "ice");
    add(box.bomb.isBomb, "bomb");
    add(box.lockObj.isLock,
        (box.lockObj.isMultipleLock ? "locks " : "lock ") + ToLower(EnumName(box.lockObj.lockColor)));
    add(box.key.isKey, "key " + ToLower(EnumName(box.key.keyColor)));
    add(box.toggle.isToggle, box.toggle.isToggleActive ? "zipped" : "unzipped");
    add(!box.bucketAvailabilityRenderers[0]->IsEnabled(), "without a lid");            // once it has had a zip
    if (const Bucket* partner = box.rope.connectedBucket) {
        // The rope is drawn by one of the two boxes, so they have different parts and need
        // different states.
        add(true, partner->rope.ropeRenderer->IsActiveSelf() ? "on the other's rope" : "with a rope");
        add(partner->isClickabe(), "to a free one");
        // The rope points to the partner, so its direction belongs to the state. It is rounded to
        // tenths, so that tiny shifts don't make a new state.
        const Vector3 way = partner->Position() - box.Position();
        add(true, Format("that leads {0:0.#} {1:0.#} {2:0.#}", way.x, way.y, way.z));
    }
    // The name of the object makes the state its own, so a crate is compared only with itself at
    // the same count.
    add(box.crate.isCrate, Format("crate {0} of {1}", box.crate.crateCount, box.object->name));
    // The text is put together before add looks at its first argument, even for an empty entry,
    // hence the None for a box that isn't there.
    if (box.switchColor.isSwitchColor)
        for (const Bucket* other : LevelBase::instance->buckets)
            add(other && other != &box && other->switchColor.isSwitchColor &&
                    other->switchColor.switchID == box.switchColor.switchID,
                "becomes " + ToLower(EnumName(other ? other->ballType : BallTypes::None)));
    add(box.halfBox.isHalf, box.halfBox.isOtherHalf ? "right half" : "left half");
    add(box.multiBox.isMultiBox, "double");
    add(box.paint.isPaint, "paint");
    add(box.little.isLittle, box.little.isMerging ? "two little" : "little");
    add(box.availableBox.isAvailableBox, "wings");
    add(box.pinBox.isPinBox, "pin " + std::string(EnumName(box.pinBox.pinDirection)));
    add(AnyOf(box.BlockedByFeatures(), [&](const IBucketBlocker* holder) { return holder == &box.pinBox; }), "is in");
    add(box.sendBox.isSendBox, "send");
    add(box.isSendBoxTarget, "target");
    return state;
}

std::vector<RestingLooks::Thing> RestingLooks::LookAtAll() {
    std::vector<Thing> things;
    const LevelBase& level = **LevelBase::instance;
    for (const Bucket* box : level.buckets) {
        // Boxes that move, vanish or are kept on a lift, in a tunnel or under a box don't stand in
        // a resting place to compare.
        if (!box || !box->object->IsActive() || box->isMoving || box->isInDestruction() || IsOnLift(box) ||
            IsInTunnel(box) || IsUnderBox(box))
            continue;
        // In a slot the parts are measured from the slot, so a box that sits too high there is
        // noticed. On a cell the height is the box's own and only its sideways shift shows.
        if (box->isOnArea && box->area) things.push_back(LookAt(box->object, box->area->Position(), StateOf(*box)));
        else if (box->grid) {                   // some stand a little higher, as on a carrier
            const Vector3 place = box->grid->Position();
            things.push_back(LookAt(box->object, {place.x, box->Position().y, place.z}, StateOf(*box)));
        }
    }
    if (const BucketAreas* row = BucketAreas::instance)
        for (const Object* slot : row->waitingAreas)
            if (const Area* area = slot ? slot->Get<Area>() : nullptr)
                things.push_back(LookAt(slot, {slot->Position().x, 0, 0},
                    Format("slot {0} {1}", area->PaintCount() ? EnumName(area->paintedType) : "clean",
                        area->currentBucket ? "taken" : "free")));
    for (const Conveyor* belt : level.conveyors)
        for (const Object* point : belt->conveyorPoints)
            if (const Ball* ball = Conveyor::BallAt(point)) {
                const auto* mesh = ball->object->GetInChildren<MeshRenderer>();
                // The material decides, not ballType, which still names a colour while the ball
                // looks hidden.
                const bool isSecret = mesh && mesh->SharedMaterial() == Ball::MaterialOf(BallTypes::Hidden);
                const char* size = ball->IsSingle ? "single" : "row";
                things.push_back(LookAt(ball->object, ball->object->Parent()->Position(),
                    Format(
                        "{0} {1} on {2}", size, isSecret ? "hidden" : EnumName(ball->ballType), belt->object->name)));
                // Only the length of each axis stays: (0, 2, 0) becomes (2, 0, 0). The size of the
                // ball is still compared, but not its direction.
                for (Part& part : things.back().parts)          // it turns with the belt
                    for (Vector3& axis : part.axes) axis = {glm::length(axis), 0, 0};
            }
    if (const UIManager* interface = UIManager::instance; interface && interface->boosterPanel)
        for (const BoosterButton* button : interface->boosterPanel->boosterButtons)
            if (button && button->object->IsActive()) {
                const Object* hint = button->object->Find("Hint/Arrow");
                // In the state, counts from 1 to 9 all become 1, while 0 stays 0 and 10 becomes 2,
                // 11 becomes 3 and so on. So buttons with 3 and 7 are compared with each other,
                // those with 0 or 10 are not.
                const int count = BoosterManager::instance->GetBoosterCount(button->boosterType);
                things.push_back(LookAt(button->object, button->Position(),
                    Format("button {0} {1} {2} {3}", EnumName(button->boosterType), button->IsInteractable(),
                        std::min(count, 1) + std::max(count - 9, 0), hint && hint->IsActive())));
            }
    return things;
}

// ---- what is wrong

void RestingLooks::MarkMoves(const std::vector<Thing>& before, std::vector<Thing>& now) {
    // Things and parts are matched by their index in the two looks. New ones and those whose state
    // has just changed count as moving, and with a tolerance of 0 so does the smallest shift.
    for (size_t i = 0; i < now.size(); i++)
        for (size_t k = 0; k < now[i].parts.size(); k++)
            now[i].parts[k].moves = i >= before.size() || before[i].state != now[i].state ||
                                    k >= before[i].parts.size() || !now[i].parts[k].IsLike(before[i].parts[k], 0);
}

std::string RestingLooks::Difference(const Thing& thing, const Thing& other) {
    const auto text = [](const Part& part) {
        std::string all;
        for (Vector3 at : {part.place, part.axes[0], part.axes[1], part.axes[2], part.colour})
            all += Format("({0:0.##} {1:0.##} {2:0.##}) ", at.x, at.y, at.z);
        return all + Format("{0:0.##}", part.lid);
    };
    // Missing, additional or differently named parts are a difference even during a move. Place,
    // axes, colour and lid are compared only when the part rests in both things.
    for (size_t i = 0; i < std::max(thing.parts.size(), other.parts.size()); i++) {
        if (i >= thing.parts.size()) return "lacks its " + other.parts[i].name;
        if (i >= other.parts.size()) return "also shows its " + thing.parts[i].name;
        const Part &part = thing.parts[i], &its = other.parts[i];
        if (part.name != its.name) return Format("shows its {0}, not its {1}", part.name, its.name);
        if (!part.moves && !its.moves && !part.IsLike(its, 0.03f))
            return Format("has its {0} at {1}, not at {2}", part.name, text(part), text(its));
    }
    return "";
}

static std::string FindMisplaced() {
    const Camera* camera = Camera::Main();
    for (const Bucket* box : LevelBase::instance->buckets) {
        if (!box || !box->grid || box->area || !box->object->IsActive() || IsOnLift(box) || IsInTunnel(box)) continue;
        // An upward axis of 0.99 is a tilt of about 8 degrees.
        if (box->object->Up().y < 0.99f) return box->object->name + " doesn't stand upright";
        if (glm::length(box->Position() - StandingPlace(box->grid)) > 0.11f)
            return Format("{0} stands beside its cell {1} {2}", box->object->name, box->row, box->column);
        // Only a box that can be tapped now has to be within reach of a finger.
        if (!camera || !box->isClickabe() || RaycastController::IsWorldGameplayInputBlocked()) continue;
        const Vector2 point(camera->WorldToScreen(box->Position() + Vector3(0, 0.3f, 0)));
        const std::vector<Object*> elements = Input::ElementsAt(point);
        // A card over one box ends the whole search, not just the look at this box.
        if (std::ranges::any_of(elements, [](const Object* element) { return Contains(element->Path(), "/Card"); }))
            return "";                          // it lies above the board
        // Of the elements over the box only those that are or belong to a button count as being in
        // the way.
        for (const Object* element : elements)
            if (element->GetInParents<Button>()) return box->object->name + " lies under " + element->Path();
        RayHit hit;
        // The first thing the ray meets must be the box itself. The collider is read only after a
        // hit, and is empty in the message when nothing was met.
        if (!Physics::Raycast(camera->ScreenToRay(point), 1e6f, &hit) || hit.collider->object != box->object)
            return Format("{0} on {1} {2} can go, but a finger reaches {3}", box->object->name, box->row, box->column,
                hit.collider ? hit.collider->object->Path() : "nothing");
    }
    return "";
}

std::string RestingLooks::FindBreach(TestGame& game) {
    const auto isOver = [] { return !LevelBase::instance || LevelManager::instance->IsGameEnded(); };
    if (isOver()) return "";
    const std::vector<Thing> before = LookAtAll();
    // The frame between the two looks is what shows which parts move. It may also end the level,
    // so that is asked again before the second look.
    game.Frame();
    if (isOver()) return "";
    std::vector<Thing> now = LookAtAll();
    MarkMoves(before, now);
    for (const Thing& thing : now) {
        // The first thing in a state becomes the model for it and, compared with itself, passes.
        // Later ones find the entry already there and leave it as it is.
        Thing& first = firsts.try_emplace(thing.state, thing).first->second;
        const std::string difference = Difference(thing, first);
        if (!difference.empty())
            return Format("{0} ({1}) {2}, as {3} had it", thing.name, thing.state, difference, first.name);
        // A part that was moving when the model was made is replaced until one at rest has been
        // stored. The index fits both lists, because Difference has just found the same number of
        // parts.
        for (size_t i = 0; i < thing.parts.size(); i++)
            if (first.parts[i].moves) first.parts[i] = thing.parts[i];          // it may have come to rest since
    }
    return FindMisplaced();
}

void RestingLooks::Expect(TestGame& game) {
    std::string breach;
    const auto isSound = [&] {
        const std::map<std::string, Thing> known = firsts;
        breach = FindBreach(game);
        // Without this, a model taken in a bad frame would stay and make things that are right
        // later look wrong.
        if (!breach.empty()) firsts = known;    // what was seen just now may not have come to rest yet
        return breach.empty();
    };
    // One frame without a breach within 4 seconds is enough. Otherwise the message tells of the
    // last breach found, not the first.
    if (!game.RunUntil(isSound, 4)) throw BoardBreach(breach + ":" + DescribeLeft());
}
