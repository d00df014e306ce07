#include "app/menu/WidgetColumn.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/RectTransform.h"
#include "liveops/foundation/ui/EventButton.h"
#include <algorithm>

TYPE_TABLE(WidgetColumn, Component, FIELD(banners), FIELD(top), FIELD(topBelowBanner), FIELD(bottom));

void WidgetColumn::Sort() {
    isSorted = true;
    if (order.empty())
        for (Object* button : object->Children()) order.emplace_back(button);
    std::vector<std::pair<int, Object*>> wanted;
    for (Object* button : order) {
        const auto* look = button ? button->Get<EventButton>() : nullptr;
        if (button) wanted.emplace_back(look ? look->LockedUntil() : 0, button);
    }
    std::ranges::stable_sort(wanted, {}, &std::pair<int, Object*>::first);
    for (size_t i = 0; i < wanted.size(); i++) wanted[i].second->SetSiblingIndex(int(i));
}

void WidgetColumn::OnLateFrame() {
    if (!isSorted) Sort();
    auto* rect = RectTransform::Of(object);
    const bool hasBanner = banners && std::ranges::any_of(banners->Children(), &Object::IsActiveSelf);
    const float start = hasBanner ? topBelowBanner : top;
    if (rect->top != start) {
        rect->top = start;
        rect->Place();
    }
    const float room = rect->ParentRect()->Size().y - start - bottom, height = rect->Size().y;
    const float scale = room > 0 && height > room ? room / height : 1;
    if (object->LocalScale().x != scale) object->SetLocalScale(scale);
}
