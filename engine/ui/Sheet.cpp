#include "engine/ui/Sheet.h"

#include <algorithm>
#include <cmath>

std::optional<SheetCell> Sheet::Take(int width, int height) {
    constexpr int border = 1;                   // so that neighbours never shine through
    const int wide = width + border, high = height + border;
    if (wide > size || high > size) return std::nullopt;
    heights.resize(size_t(planes));
    for (Row& row : rows)
        if (row.height >= high && row.height <= high + high / 4 + 4 && row.used + wide <= size) {
            row.used += wide;
            return SheetCell{row.used - wide, row.y, width, height, row.plane};
        }
    const int tall = (high + 3) & ~3;
    for (int plane = 0; plane < planes; plane++) {
        if (heights[size_t(plane)] + tall > size) continue;
        rows.push_back({plane, heights[size_t(plane)], tall, wide});
        heights[size_t(plane)] += tall;
        return SheetCell{0, rows.back().y, width, height, plane};
    }
    return std::nullopt;
}

void Sheet::Write(const SheetCell& cell, const uint8_t* source) {
    if (pixels.empty()) pixels.resize(size_t(size) * size * 4);
    for (int y = 0; y < cell.height; y++) {
        uint8_t* to = &pixels[(size_t(cell.y + y) * size + cell.x) * 4];
        if (planes == 1) std::copy_n(source + size_t(y) * cell.width * 4, cell.width * 4, to);
        else
            for (int x = 0; x < cell.width; x++) to[x * 4 + cell.plane] = source[y * cell.width + x];
    }
    if (dirtyBottom == dirtyTop) dirtyTop = cell.y;
    dirtyTop = std::min(dirtyTop, cell.y);
    dirtyBottom = std::max(dirtyBottom, cell.y + cell.height);
}

const Texture& Sheet::Ready() {
    if (!texture) texture = Texture(size, size);
    if (dirtyBottom > dirtyTop)
        texture.Update(0, dirtyTop, size, dirtyBottom - dirtyTop, &pixels[size_t(dirtyTop) * size * 4]);
    dirtyTop = dirtyBottom = 0;
    return texture;
}

void Sheet::Clear() {
    rows.clear();
    heights.clear();
    std::fill(pixels.begin(), pixels.end(), uint8_t(0));
    dirtyTop = 0;
    dirtyBottom = pixels.empty() ? 0 : size;
}

Pixels Shrink(const Pixels& source, int width, int height) {
    width = std::clamp(width, 1, source.width);
    height = std::clamp(height, 1, source.height);
    // First across, then down; each new pixel is the mean of what it covers.
    std::vector<float> across(size_t(width) * source.height * 4);
    const float stepX = float(source.width) / float(width), stepY = float(source.height) / float(height);
    const auto weigh = [](float from, float to, int at) {
        return std::min(to, float(at + 1)) - std::max(from, float(at));
    };
    for (int x = 0; x < width; x++) {
        const float from = float(x) * stepX, to = from + stepX;
        for (int at = int(from); at < std::min(source.width, int(std::ceil(to - 1e-4f))); at++) {
            const float part = weigh(from, to, at) / stepX;
            for (int y = 0; y < source.height; y++) {
                const uint8_t* pixel = &source.rgba[(size_t(y) * source.width + at) * 4];
                float* sum = &across[(size_t(y) * width + x) * 4];
                const float alpha = part * float(pixel[3]) / 255;
                for (int i = 0; i < 3; i++) sum[i] += alpha * float(pixel[i]);
                sum[3] += alpha * 255;
            }
        }
    }
    Pixels small{width, height, std::vector<uint8_t>(size_t(width) * height * 4)};
    std::vector<float> row(size_t(width) * 4);
    for (int y = 0; y < height; y++) {
        const float from = float(y) * stepY, to = from + stepY;
        std::fill(row.begin(), row.end(), 0.0f);
        for (int at = int(from); at < std::min(source.height, int(std::ceil(to - 1e-4f))); at++) {
            const float part = weigh(from, to, at) / stepY;
            for (size_t i = 0; i < row.size(); i++) row[i] += part * across[size_t(at) * row.size() + i];
        }
        for (size_t i = 0; i < row.size(); i++)
            small.rgba[size_t(y) * row.size() + i] = uint8_t(std::clamp(row[i] + 0.5f, 0.0f, 255.0f));
    }
    return small;
}
