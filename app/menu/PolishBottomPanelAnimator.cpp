#include "app/menu/PolishBottomPanelAnimator.h"
#include "app/menu/ScrollSnapRect.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include <algorithm>

TYPE_TABLE(PolishBottomPanelAnimator, Component, FIELD(scrollSnapRect), FIELD(disableScrollSnapInternalNavAnimation),
    FIELD(selectedIconY), FIELD(unselectedIconY), FIELD(selectedTextY), FIELD(unselectedTextY),
    FIELD(selectedScaleFrom), FIELD(selectedScaleDuration));

void PolishBottomPanelAnimator::OnWake() {
    if (!scrollSnapRect) scrollSnapRect = FindFirst<ScrollSnapRect>(true);
    if (scrollSnapRect && disableScrollSnapInternalNavAnimation) scrollSnapRect->useInternalBottomNavAnimation = false;
    const Object* row = object->Find("HorizontalLayoutGroup");
    if (!row) return;
    const std::pair<const char*, const char*> names[] = {
        {"ShopButton", "shop"}, {"HomeButton", "home"}, {"SettingsButton", "settings"}};
    for (int i = 0; i < 3; i++)
        if (const Object* tab = row->Find(names[i].first))
            tabs[i] = {tab->Find(names[i].second), tab->Find("section-text Shadow"), tab->Find("selected")};
}

void PolishBottomPanelAnimator::OnFrame() {
    if (CurrentPage() != lastPage) Apply(CurrentPage(), true);
}

int PolishBottomPanelAnimator::CurrentPage() const {
    return scrollSnapRect ? std::clamp(scrollSnapRect->CurrentPage(), 0, 2) : 1;
}

void PolishBottomPanelAnimator::Apply(int page, bool isAnimated) {
    lastPage = page;
    for (int i = 0; i < 3; i++) {
        Move(tabs[i].icon, i == page ? selectedIconY : unselectedIconY, isAnimated);
        Move(tabs[i].text, i == page ? selectedTextY : unselectedTextY, isAnimated);
        Mark(tabs[i].selected, i == page, isAnimated);
    }
}

void PolishBottomPanelAnimator::Move(Object* part, float y, bool isAnimated) const {
    if (!part) return;
    Tweens::Kill(part);
    if (isAnimated && scrollSnapRect) Tweens::LocalMoveY(part, y, scrollSnapRect->snapSpeed);
    else part->SetLocalPosition({part->LocalPosition().x, y, 0});
}

void PolishBottomPanelAnimator::Mark(Object* marker, bool isSelected, bool isAnimated) const {
    if (!marker) return;
    Tweens::Kill(marker);
    if (isSelected || !isAnimated) {
        marker->SetActive(isSelected);
        marker->SetLocalScale(isAnimated ? selectedScaleFrom : 1);
        if (isAnimated) Tweens::Scale(marker, 1, selectedScaleDuration).SetEase(Ease::OutBack);
        return;
    }
    Tweens::Scale(marker, selectedScaleFrom, 0.75f * selectedScaleDuration).SetEase(Ease::InQuad).OnComplete([marker] {
        marker->SetActive(false);
    });
}
