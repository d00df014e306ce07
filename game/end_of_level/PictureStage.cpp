/*
 * Plays a three-second clip of five slots with buckets, showing either a slot being added or a
 * bucket being filled. Play builds the balls once and picks the clip; OnFrame then moves the
 * clock, puts the row back at rest and lets ShowAddSlot or ShowFill lay its offsets on top. Poses
 * follow from elapsed, so frame rate doesn't change the motion. PutOnLayer stands apart and moves
 * a whole object tree to one layer.
 */
#include "game/end_of_level/PictureStage.h"
#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/ui/WorldText.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(PictureStage, Component);
TYPE_TABLE(OfferClip, Component, FIELD(slots), FIELD(buckets));

void PictureStage::PutOnLayer(Object* root, int layer) {
    root->layer = layer;
    for (Object* child : root->Children()) PutOnLayer(child, layer);
}

namespace {
constexpr float LoopSeconds = 3, SlotPitch = 1.04f;
constexpr int Side = 4;                         // balls along a bucket's side
constexpr size_t Filled = 2, Last = 4;          // the bucket that is filled; the slot that is added
constexpr int Percents[] = {72, 36, 88, 20, 0}; // as the template writes them on the buckets

// Progress through a time span, held at 0 before it and 1 after: Part(0.45, 0.2, 0.7) is 0.5. The
// two ends must differ.
float Part(float seconds, float from, float to) { return std::clamp((seconds - from) / (to - from), 0.0f, 1.0f); }
float Smooth(float part) { return part * part * (3 - 2 * part); }
// A 4 by 4 grid centred on the bucket: index 0 lies at -0.285 on x and z, index 5 at -0.095, index
// 15 at 0.285.
Vector3 BallPlace(int index, float height) {
    return {0.19f * (float(index % Side) - 1.5f), height, 0.19f * (float(index / Side) - 1.5f)};
}
}

void OfferClip::Play(bool fillsABox, bool loops) {
    Prepare();
    // Either clip may have stopped while one of its buckets was hidden.
    for (size_t i = 0; i <= Last; i++)
        for (Object* part : {slots[i].Get(), buckets[i].Get()}) part->SetActive(true);
    buckets[Last]->SetLocalEuler(Vector3(0));   // the other loop may have been left in mid-jump
    isFill = fillsABox;
    isLoop = loops;
    elapsed = 0;
}

void OfferClip::Prepare() {
    // The falling balls double as the mark that everything is built, so replaying adds no second
    // set.
    if (!fallingBalls.empty()) return;
    const auto add = [](Object* bucket, Vector3 place) {
        Object* ball = Need(LoadAsset<Template>("looks/Ball")).Create(bucket);
        ball->SetLocalPosition(place);
        ball->SetLocalScale(1);
        const Ref look = ball->Get<MeshRenderer>();
        // Makes the ball 0.2 wide whatever the mesh measures: a mesh 0.5 wide gets scale 0.4.
        ball->SetLocalScale(0.2f / look->LocalBounds().Size().x);
        look->SetSharedMaterial(Need<MeshRenderer>(bucket->Find("Tub")).SharedMaterial());
        ball->layer = bucket->layer;
        return ball;
    };
    for (int i = 0; i < Side * Side; i++) {
        // The last bucket gets no balls. The others get one layer, higher the fuller they are: 72
        // percent puts it at 0.388.
        for (size_t bucket = 0; bucket < Last; bucket++)
            add(buckets[bucket], BallPlace(i, 0.1f + 0.004f * float(Percents[bucket])));
        fallingBalls.push_back(add(buckets[Filled], BallPlace(i, 0.64f)));
    }
}

void OfferClip::OnFrame() {
    elapsed += Time::UnscaledDelta();
    // A loop wraps round, even after a long frame; a single play stops at its final pose.
    elapsed = isLoop ? std::fmod(elapsed, LoopSeconds) : std::min(elapsed, LoopSeconds);
    for (size_t i = 0; i <= Last; i++)
        for (Object* part : {slots[i].Get(), buckets[i].Get()}) {
            // Centres five places on 0, from -2.08 to 2.08. The clips add to these positions, so
            // without this reset their shifts would pile up frame by frame.
            part->SetLocalPosition({SlotPitch * (float(i) - 2), 0, 0});
            part->SetLocalScale(1);
        }
    slots[Last]->Find("Slot")->SetActive(isFill);
    slots[Last]->Find("New")->SetActive(!isFill);
    if (isFill) ShowFill(elapsed);
    else ShowAddSlot(elapsed);
}

void OfferClip::ShowAddSlot(float seconds) {
    const float present = Smooth(Part(seconds, 0.2f, 0.7f)) - Smooth(Part(seconds, 2.6f, 3));
    for (size_t i = 0; i <= Last; i++) {
        // At present 0 the first four stand half a pitch to the right, centred as a row of four,
        // and the last waits 2 further out.
        const Vector3 shift((1 - present) * (i == Last ? 2 : SlotPitch / 2), 0, 0);
        for (Object* part : {slots[i].Get(), buckets[i].Get()}) part->SetLocalPosition(part->LocalPosition() + shift);
    }
    const float jump = Part(seconds, 0.8f, 1.5f), squash = 0.15f * std::sin(Pi * Part(seconds, 1.5f, 1.75f));
    Object* newcomer = buckets[Last];
    newcomer->SetActive(jump > 0);
    // Starts 1 to the left and 3 back, peaks 1.8 up at half the jump and ends exactly on its slot.
    newcomer->SetLocalPosition(
        newcomer->LocalPosition() + Vector3(jump - 1, 1.8f * std::sin(Pi * jump), 3 * (jump - 1)));
    newcomer->SetLocalScale({1 + squash, 1 - squash, 1 + squash});
    newcomer->SetLocalEuler({0, 0, 14 * std::sin(Pi * jump)});
    newcomer->Find("Percent")->SetActive(jump >= 1);
    slots[Last]->Find("New/Plus")->SetActive(jump < 0.9f);      // it would show through the bucket's floor
    // The fill clip may have left another number here.
    WriteFilledPercent(Percents[Filled]);
    for (Object* ball : fallingBalls) ball->SetActive(false);
}

void OfferClip::WriteFilledPercent(int percent) {
    Need<WorldText>(buckets[Filled]->Find("Percent")).SetText(std::to_string(percent) + "%");
}

void OfferClip::ShowFill(float seconds) {
    buckets[Last]->Find("Percent")->SetActive(true);
    WriteFilledPercent(int(Lerp(Percents[Filled], 100, Part(seconds, 0.65f, 1.5f))));
    for (size_t i = 0; i < fallingBalls.size(); i++) {
        // Balls set off 0.06 apart. The last, index 15, starts at 1.1 and lands at 1.55, just as
        // the bucket begins to swell.
        const float start = 0.2f + 0.06f * float(i), left = 1 - Part(seconds, start, start + 0.45f);
        fallingBalls[i]->SetActive(left < 1 && seconds < 2.5f);
        // The height drops slowly at first, then faster: 2.2 above at the start, still 1.65 at
        // half time, 0 on landing.
        fallingBalls[i]->SetLocalPosition(
            BallPlace(int(i), 0.64f) + Vector3(-1.2f * left, 2.2f * left * (2 - left), 0));
    }
    // The bucket is wholly gone from 2.2 to 2.7. The balls are switched off at 2.5, in that gap,
    // so it comes back without them.
    const float gone = Smooth(Part(seconds, 1.9f, 2.2f)) - Smooth(Part(seconds, 2.7f, 3));
    buckets[Filled]->SetActive(gone < 1);
    buckets[Filled]->SetLocalScale((1 + 0.15f * std::sin(Pi * Part(seconds, 1.55f, 1.9f))) * (1 - gone));
}
