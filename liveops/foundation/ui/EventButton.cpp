/*
 * Turns what an event's widget says into the look of its menu button: a pill with a level, a time
 * or a call, an arc that fills, and a badge. The Show calls for the pill all go through Wear,
 * which sets the parts anew from its arguments, hasArc and opening, so none has to undo the one
 * before. Arc and badge run on tweens of their own. Two collections outlive a single button: the
 * names left locked, written in OnDestroy and used up in Wear, and the locks now springing off.
 */
#include "liveops/foundation/ui/EventButton.h"
#include "app/menu/MainMenu.h"
#include "app/menu/WidgetColumn.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include <algorithm>
#include <set>

// By name: those that were locked as the player left the menu. One that has opened since is greeted there.
static PerRun<std::set<std::string, std::less<>>> wereLocked;

namespace {
struct Unlocking {
    Ref<Object> from;
    Ref<Tween> spring;
};
PerRun<std::vector<Unlocking>> unlockings;
}

TYPE_TABLE(EventButton, Component, FIELD(disc), FIELD(track), FIELD(arc), FIELD(icon), FIELD(lock), FIELD(timerText),
    FIELD(callText), FIELD(badgeText), FIELD(animateNotificationOpenClose), FIELD(notificationOpenDuration),
    FIELD(notificationCloseDuration), FIELD(notificationOpenEase), FIELD(notificationCloseEase));

void EventButton::SetPresentation(bool isVisible, bool isInteractable) {
    auto& group = Need<CanvasGroup>(this);
    group.alpha = isVisible ? 1 : 0;
    group.interactable = group.blocksTouches = isVisible && isInteractable;
    Need<RectTransform>(this).ignoresLayout = !isVisible;
}
bool EventButton::IsVisible() const { return Need<CanvasGroup>(this).alpha > 0; }

void EventButton::ShowLocked(int unlockLevel) {
    // IsLocked() asks for a level above 0, so 0 is stored as 1; else the button would look open.
    Wear(std::max(unlockLevel, 1), false, true);
    const std::string prefix = Texts::Find("WeeklyMissions", "Level_Prefix", "Lv.");
    // The space is added here, so "Lv." and "Lv. " both give "Lv. 12".
    timerText->SetText(std::string(Trim(prefix)) + " " + std::to_string(unlockLevel));
    SetBadgeText("");
}
void EventButton::ShowTimer(std::string_view text) {
    Wear(0, false, false);
    timerText->SetText(text);
}
void EventButton::ShowCall(std::string_view text) {
    Wear(0, true, false);
    callText->SetText(text);
}
void EventButton::ShowWaiting() {
    Wear(0, false, true);
    timerText->SetText("…");
}

static void Restyle(Plate& plate, std::string_view style) {
    if (plate.style != style) plate.SetStyle(style);
}

void EventButton::Wear(int unlockLevel, bool isCalling, bool isPale) {
    if (std::exchange(lockedUntil, unlockLevel) != unlockLevel)
        if (auto* column = object->GetInParents<WidgetColumn>()) column->SortSoon();
    // Erasing comes before the look at IsVisible(), so a name is used up even while its button is
    // hidden.
    if (!IsLocked() && !opening && wereLocked->erase(object->name) && IsVisible()) opening = &SpringOff(lock, object);
    Restyle(*disc, IsLocked() ? "widget.locked" : "widget");
    Restyle(Need<Plate>(timerText), isPale ? "timer.locked" : "timer");
    icon->grey = IsLocked() ? 0.4f : 0;
    icon->SetAlpha(IsLocked() ? 0.85f : isPale ? 0.35f : 1);
    // Comes after opening is set: the lock must stay on until it has sprung off, also when Wear
    // runs again meanwhile.
    lock->SetActive(IsLocked() || opening);
    track->object->SetActive(hasArc && !IsLocked());
    timerText->object->SetActive(!isCalling);
    callText->object->SetActive(isCalling);
}

void EventButton::OnDestroy() {
    if (IsLocked()) wereLocked->insert(object->name);
}

Sequence& EventButton::SpringOff(Object* lock, Object* from) {
    Sequence& spring = Tweens::NewSequence();
    spring.InsertCallback(0.7f, [from] {
        SoundManager::Play("Unlock");
        Tweens::PunchScale(from, Vector3(0.25f), 0.5f, 3, 0.6f);
    });
    // Jump, turn and fade all end at 1.2 s; only then is the lock switched off.
    spring.Insert(0.7f, Tweens::LocalJump(lock, lock->LocalPosition() + Vector3(50, -130, 0), 90, 1, 0.5f));
    spring.Insert(0.7f, Tweens::LocalRotate(lock, {0, 0, -70}, 0.5f));
    spring.Insert(1, UiMoves::Fade(&Need<Image>(lock), 0, 0.2f));
    spring.SetTarget(lock).OnComplete([lock] { lock->SetActive(false); });
    unlockings->push_back({from, &spring});
    return spring;
}

// One on an object that was switched off may never go on.
bool EventButton::IsAnySpringingOff() {
    // Dead entries go first, as the next line reads each.from.
    std::erase_if(*unlockings, [](const Unlocking& each) { return !each.from || !each.spring; });
    return std::ranges::any_of(*unlockings, [](const Unlocking& each) { return each.from->IsActive(); });
}

void EventButton::SetFill(float share, float seconds) {
    share = std::clamp(share, 0.0f, 1.0f);
    hasArc = true;
    track->object->SetActive(!IsLocked());
    // An older fill still running would write to the same arc. The new one starts from fill, which
    // ShowFill keeps at what is seen.
    Tweens::Kill(arc);
    if (seconds <= 0) return ShowFill(share);
    Tweens::Value(fill, share, seconds, [this](float now) { ShowFill(now); }).SetUnscaled().SetTarget(arc);
}

void EventButton::ShowFill(float share) {
    fill = share;
    arc->object->SetActive(share > 0);
    // On a track from -120 to 120, a share of 0.25 ends the arc at -120 + 240 * 0.25 = -60.
    arc->arcTo = track->arcFrom + (track->arcTo - track->arcFrom) * share;
}

void EventButton::SetBadge(int count) { SetBadgeText(count > 0 ? std::to_string(count) : ""); }

void EventButton::SetBadgeText(std::string_view text) {
    const bool isShown = !text.empty();
    // An empty text isn't written, so the badge keeps its last words while it shrinks.
    if (isShown) badgeText->SetText(text);
    // From "2" to "3" only the text changes; the pop is for coming and going.
    if (std::exchange(hasBadge, isShown) == isShown) return;
    nextHop = Time::UnscaledNow() + 4;
    AnimateNotificationObject();
}

void EventButton::AnimateNotificationObject() {
    Object* badge = badgeText->object;
    // A closing pop left running would switch off a badge that has just come back.
    Tweens::Kill(badge);
    if (hasBadge || !animateNotificationOpenClose) {
        badge->SetActive(hasBadge);
        badge->SetLocalScale(animateNotificationOpenClose ? 0 : 1);
    }
    if (!animateNotificationOpenClose) return;
    Tween& pop =
        Tweens::Scale(badge, hasBadge ? 1 : 0, hasBadge ? notificationOpenDuration : notificationCloseDuration);
    pop.SetEase(hasBadge ? notificationOpenEase : notificationCloseEase).SetUnscaled();
    if (!hasBadge) pop.OnComplete([badge] { badge->SetActive(false); });
}

// A badge hops every four seconds, and never two at once.
void EventButton::OnFrame() {
    MainMenuPopupCollision::HoldWhileCovered(opening);
    static PerRun<double> nextOfAll;
    const double now = Time::UnscaledNow();
    if (!hasBadge || now < nextHop || now < *nextOfAll || !IsVisible()) return;
    // Three badges due at second 4 hop at about 4, 4.5 and 5, and keep that distance from then on.
    nextHop = now + 4;
    nextOfAll = now + 0.5;
    UiMoves::Hop(badgeText->object);
}

void EventButton::Refuse(const std::string& notice) {
    // Ends a shake still under way, so that quick taps don't pile up.
    Tweens::Kill(object, true);
    Tweens::PunchScale(object, Vector3(-0.2f), 0.3f, 1, 1);
    if (MainMenu::instance && !notice.empty()) MainMenu::instance->ShowInfoText(notice);
}
