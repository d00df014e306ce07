/*
 * Places the children of an object in a row, a column or a grid and tells how much room they need.
 * Both tasks start from Elements, which picks the children that take part and fits them to their
 * content before a size is read. Arrange then works out corners and sizes, counted from the upper
 * left with y downwards, and hands them to Put, which writes them into each element.
 */
#include "engine/ui/Layouts.h"

#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Graphic.h"

#include <algorithm>
#include <cmath>

TYPE_TABLE(LayoutGroup, Component, FIELD(padding), FIELD(alignX), FIELD(alignY));
TYPE_TABLE(RowLayout, LayoutGroup, FIELD(gap), FIELD(stretches));
TYPE_TABLE(ColumnLayout, RowLayout);
TYPE_TABLE(GridLayout, LayoutGroup, FIELD(cell), FIELD(gap), FIELD(columns));

std::vector<RectTransform*> LayoutGroup::Elements() const {
    std::vector<RectTransform*> elements;
    for (Object* child : object->Children()) {
        if (!child->IsActiveSelf() || child->IsBeingDestroyed()) continue;
        RectTransform* rect = RectTransform::Of(child);
        // A child that shows something or lays out others gets its rectangle here, so even
        // measuring may add components.
        if (!rect && (child->Get<Graphic>() || child->Get<LayoutGroup>())) rect = child->AddComponent<RectTransform>();
        if (!rect || rect->ignoresLayout) continue;
        rect->FitContent();
        elements.push_back(rect);
    }
    return elements;
}

Vector2 LayoutGroup::SizeOf(const RectTransform* element) { return element->OwnSize(); }

// An element that already stands there stays untouched, so that a tween may play with it.
void LayoutGroup::Put(RectTransform* element, Vector2 from, Vector2 size) const {
    const Vector4 put{from, size};
    const RectTransform* rect = RectTransform::Of(object);
    element->parentSize = rect->size;
    element->parentPivot = rect->pivot;
    // Compares with what was last put, not with where the element is now; otherwise each pass
    // would undo a tween's movement.
    if (element->lastPut == put && element->growsFrom == Vector2(0, 1)) return;
    element->lastPut = put;
    element->Follow();
    element->anchorMin = element->anchorMax = element->growsFrom = Vector2(0, 1);  // its parent's upper left corner
    const Vector2 own = element->OwnSize();
    // Notes the element's own size on each axis where the layout gives another, before sizeDelta
    // overwrites it.
    for (int axis = 0; axis < 2; axis++)
        element->unstretched[axis] = size[axis] == own[axis] ? RectTransform::Unset : own[axis];
    element->sizeDelta = size;
    // Here y points up and the position is the pivot's: from (10, 20) with size (100, 40) and a
    // central pivot gives (60, -40).
    element->anchoredPosition = Vector2(from.x, -from.y) + (element->pivot - Vector2(0, 1)) * size;
    element->Settle();
}

static float Align(ChildAlign align, float free) {
    // Negative room is let through: centred content then sticks out equally at both ends.
    return align == ChildAlign::Start ? 0 : align == ChildAlign::Center ? free / 2 : free;
}

Vector2 RowLayout::ContentSize() const {
    const int along = Axis(), across = 1 - along;
    Vector2 content{0};
    int count = 0;
    for (const RectTransform* element : Elements()) {
        const Vector2 size = SizeOf(element);
        content[along] += size[along] + (count++ ? gap : 0);
        content[across] = std::max(content[across], size[across]);
    }
    return content + Vector2(padding.x + padding.z, padding.y + padding.w);
}

void RowLayout::Arrange() {
    const int along = Axis(), across = 1 - along;
    const std::vector<RectTransform*> elements = Elements();
    const Vector2 start(padding), free = Need<RectTransform>(this).Size() - start - Vector2(padding.z, padding.w);
    float used = gap * float(std::max<int>(int(elements.size()) - 1, 0)), shares = 0;
    for (const RectTransform* element : elements) {
        used += SizeOf(element)[along];
        shares += element->share;
    }
    const float left = free[along] - used;
    Vector2 at = start;
    // Shares use up the free room themselves, so alignment along the axis counts only without
    // them.
    if (shares <= 0) at[along] += Align(along ? alignY : alignX, left);
    for (RectTransform* element : elements) {
        Vector2 size = SizeOf(element);
        // With 400 free, two elements of 100 and a gap of 20, 180 is left; shares 1 and 2 make
        // them 160 and 220 long. Without room to spare they keep their sizes.
        if (shares > 0 && left > 0) size[along] += left * element->share / shares;
        if (stretches) size[across] = free[across];
        at[across] = start[across] + Align(across ? alignY : alignX, free[across] - size[across]);
        Put(element, at, size);
        at[along] += size[along] + gap;
    }
}

int GridLayout::Columns() const {
    if (columns > 0) return columns;
    const float free = Need<RectTransform>(this).Size().x - padding.x - padding.z;
    // The last column needs no gap, hence one is added to the room: cells of 100 with gap 10 fit
    // three times into 320. The 0.01 keeps rounding from losing a column that just fits.
    return std::max(1, int(std::floor((free + gap.x + 0.01f) / (cell.x + gap.x))));
}

Vector2 GridLayout::ContentSize() const {
    const int count = int(Elements().size()), wide = std::min(count, Columns()),
              high = (count + Columns() - 1) / Columns();
    const Vector2 cells{float(wide), float(high)};
    // An empty grid would count -1 gaps; the maximum leaves it with its padding alone.
    return cells * cell + glm::max(cells - 1.0f, Vector2(0)) * gap +
           Vector2(padding.x + padding.z, padding.y + padding.w);
}

void GridLayout::Arrange() {
    const std::vector<RectTransform*> elements = Elements();
    const int across = Columns();
    const Vector2 free = Need<RectTransform>(this).Size() - ContentSize();
    const float top = padding.y + Align(alignY, free.y);
    for (int i = 0; i < int(elements.size()); i++) {
        const int row = i / across, inRow = std::min(across, int(elements.size()) - row * across);
        const float width = float(std::min(across, int(elements.size()))) * (cell.x + gap.x) - gap.x,
                    own = float(inRow) * (cell.x + gap.x) - gap.x;
        // A short last row is aligned within the width of a full one: centred, the seventh of
        // seven cells in three columns stands below the middle column.
        const float left = padding.x + Align(alignX, free.x) + Align(alignX, width - own);
        Put(elements[size_t(i)], {left + float(i % across) * (cell.x + gap.x), top + float(row) * (cell.y + gap.y)},
            cell);
    }
}
