#pragma once
#include "engine/scene/Component.h"

enum class ChildAlign : uint8_t { Start, Center, End };

// Base of the layouts: they place all active children that don't ignore them. Objects without a width or height of
// their own become as large as what is laid out in them.
class LayoutGroup : public Component {
public:
    Vector4 padding{0};                         // left, top, right, bottom
    ChildAlign alignX = ChildAlign::Center, alignY = ChildAlign::Center;

    virtual Vector2 ContentSize() const = 0;    // with padding
    virtual void Arrange() = 0;

protected:
    std::vector<RectTransform*> Elements() const;
    static Vector2 SizeOf(const RectTransform* element);    // before the layout stretches it
    void Put(RectTransform* element, Vector2 fromTopLeft, Vector2 size) const;
};

// Side by side, or one below the other.
class RowLayout : public LayoutGroup {
public:
    float gap = 0;
    bool stretches = false;                     // children become as high as the row, or as wide as the column
    Vector2 ContentSize() const override;
    void Arrange() override;

protected:
    virtual int Axis() const { return 0; }
};
class ColumnLayout : public RowLayout {
protected:
    int Axis() const override { return 1; }
};

// Cells of one size, row by row.
class GridLayout : public LayoutGroup {
public:
    Vector2 cell{100};
    Vector2 gap{0};
    int columns = 0;                            // 0: as many as fit
    Vector2 ContentSize() const override;
    void Arrange() override;

private:
    int Columns() const;
};
