// Copies of what is seen of an element: plates, pictures and texts. They take no touches and do nothing.
#pragma once
class Object;

Object* MakeLikeness(const Object* original, Object* parent);  // lies as the original does in its parent
// What has changed since then: places, sizes, pictures, words, and which parts are switched on.
void UpdateLikeness(Object* likeness, const Object* original);
// For what is about to be switched off: a likeness without names stays in its place and fades.
void LeaveFadingLikeness(const Object* original, float seconds);
