#include "app/menu/WidgetColumn.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/RectTransform.h"
#include <algorithm>

TYPE_TABLE(WidgetColumn, Component, FIELD(banners), FIELD(top), FIELD(topBelowBanner), FIELD(bottom));

void WidgetColumn::OnLateFrame() {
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
