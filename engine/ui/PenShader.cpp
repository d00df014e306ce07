/*
 * Holds the shader texts that draw the interface and hands out the compiled shaders. The vertex
 * text turns display pixels, y up, into clip space: (540, 960) on a display of 1080 x 1920 becomes
 * (0, 0). It packs the eight colours in pairs as 16 bit fractions, so they need four flat outputs
 * instead of eight; values outside 0 … 1 are clipped by that. Flat outputs come from one corner of
 * a triangle, so its corners must carry the same values a … d and colours, while color0 also goes
 * on blended between the corners as the tint.
 */
#include "engine/ui/PenShader.h"

#include "engine/render/Shader.h"

// What the four values a … d mean depends on the kind in b.w; see the Emit functions of Pen.cpp.
static const char* const vertexText = R"(
in vec2 position; in vec2 place;
in vec4 a; in vec4 b; in vec4 c; in vec4 d;
in vec4 color0; in vec4 color1; in vec4 color2; in vec4 color3; in vec4 color4; in vec4 color5; in vec4 color6; in vec4 color7;
uniform vec2 display;
out vec2 at; out vec2 p; out vec4 tint;
flat out vec4 fa; flat out vec4 fb; flat out vec4 fc; flat out vec4 fd;
flat out uvec4 colors0; flat out uvec4 colors1; flat out uvec4 colors2; flat out uvec4 colors3;
uvec4 pack(vec4 first, vec4 second) {
    return uvec4(packUnorm2x16(first.rg), packUnorm2x16(first.ba), packUnorm2x16(second.rg), packUnorm2x16(second.ba));
}
void main() {
    at = position; p = place; tint = color0;
    fa = a; fb = b; fc = c; fd = d;
    colors0 = pack(color0, color1); colors1 = pack(color2, color3); colors2 = pack(color4, color5); colors3 = pack(color6, color7);
    gl_Position = vec4(position / display * 2. - 1., 0., 1.);
})";

// Each kind yields a colour already multiplied by its alpha, which fd.w and the cover of each mask
// then scale; several masks leave only what they share. For shapes, "pixel" is how far p.x moves
// per display pixel: when it is 1, a distance of 0 from the edge gives half cover, -0.5 full and
// 0.5 none. A plate is built from below: shadow, outline, lip, face, where a full face skips the
// layers under it. With a half height of 50 and fb.xy at (0, 0.01), its gradient runs from 0 at
// the top to 1 at the bottom.
static const char* const fragmentText = R"(
in vec2 at; in vec2 p; in vec4 tint;
flat in vec4 fa; flat in vec4 fb; flat in vec4 fc; flat in vec4 fd;
flat in uvec4 colors0; flat in uvec4 colors1; flat in uvec4 colors2; flat in uvec4 colors3;
uniform sampler2D letters; uniform sampler2D icons; uniform sampler2D picture;
uniform int masks; uniform vec4 mask[9];
out vec4 color;

vec4 first(uvec4 two) { return vec4(unpackUnorm2x16(two.x), unpackUnorm2x16(two.y)); }
vec4 second(uvec4 two) { return vec4(unpackUnorm2x16(two.z), unpackUnorm2x16(two.w)); }

float box(vec2 q, vec2 halfSize, vec2 radii) {
    float r = q.y < 0. ? radii.x : radii.y;
    vec2 e = abs(q) - halfSize + r;
    return length(max(e, 0.)) + min(max(e.x, e.y), 0.) - r;
}
vec4 over(vec4 below, vec4 paint, float cover) {
    float alpha = paint.a * cover;
    return vec4(paint.rgb * alpha, alpha) + below * (1. - alpha);
}

// A rounded box under a soft blur: exact across, four samples down.
vec2 erf(vec2 x) {
    vec2 s = sign(x), v = abs(x);
    x = 1. + (.278393 + (.230389 + .078108 * (v * v)) * v) * v;
    x *= x;
    return s - s / (x * x);
}
float shadow(vec2 q, vec2 halfSize, vec2 radii, float sigma) {
    float corner = q.y < 0. ? radii.x : radii.y;
    float start = clamp(-3. * sigma, q.y - halfSize.y, q.y + halfSize.y), end = clamp(3. * sigma, q.y - halfSize.y, q.y + halfSize.y);
    float step = (end - start) / 4., y = start + step * .5, sum = 0.;
    for (int i = 0; i < 4; i++) {
        float inset = min(halfSize.y - corner - abs(q.y - y), 0.);
        float reach = halfSize.x - corner + sqrt(max(0., corner * corner - inset * inset));
        vec2 across = .5 + .5 * erf((q.x + vec2(-reach, reach)) * (.70710678 / sigma));
        sum += (across.y - across.x) * exp(-y * y / (2. * sigma * sigma)) / (2.50662827 * sigma) * step;
        y += step;
    }
    return sum;
}

vec4 plate(float pixel) {
    vec2 halfSize = fa.xy, radii = fa.zw;
    float d = box(p, halfSize, radii);
    float face = clamp(.5 - d / pixel, 0., 1.);
    vec4 below = vec4(0.);
    if (face < 1.) {
        if (fd.z > 0.) below = over(below, second(colors3), shadow(p - vec2(0., fc.x + fd.y), halfSize, radii, fd.z));
        if (fc.y > 0.) below = over(below, second(colors1), clamp(.5 - (d - fc.y) / pixel, 0., 1.));
        if (fc.x > 0.) below = over(below, first(colors1), clamp(.5 - box(p - vec2(0., fc.x), halfSize, radii) / pixel, 0., 1.));
    }
    if (face <= 0.) return below;
    float t = fb.z > 0. ? length(p - fb.xy) / fb.z : dot(p, fb.xy) + .5;
    vec4 paint = mix(first(colors0), second(colors0), clamp(t, 0., 1.));
    paint.rgb *= paint.a;
    if (fc.w > 0.) paint = over(paint, second(colors2), clamp(.5 + box(p + vec2(0., fc.w), halfSize, radii) / pixel, 0., 1.));
    if (fc.z > 0.) paint = over(paint, first(colors2), clamp(.5 + box(p - vec2(0., fc.z), halfSize, radii) / pixel, 0., 1.));
    if (fd.x > 0.) paint = over(paint, first(colors3), clamp(.5 + (d + fd.x) / pixel, 0., 1.));
    return paint * face + below * (1. - face);
}

// Radius, half width and half opening in a; the sine and cosine of its middle in c.
vec4 arc(float pixel) {
    vec2 q = vec2(p.x * fc.y + p.y * fc.x, p.x * fc.x - p.y * fc.y);       // its middle turned to the top, y up
    q.x = abs(q.x);
    vec2 end = vec2(sin(fa.z), cos(fa.z));
    float d = end.y * q.x > end.x * q.y && fa.z < 3.14159 ? length(q - end * fa.x) : abs(length(q) - fa.x);
    vec4 paint = mix(first(colors0), second(colors0), clamp(p.y / (2. * fa.x) + .5, 0., 1.));
    return over(vec4(0.), paint, clamp(.5 - (d - fa.y) / pixel, 0., 1.));
}

vec4 image(vec4 texel) {
    texel.rgb = mix(texel.rgb, vec3(dot(texel.rgb, vec3(.2126, .7152, .0722))), fc.x);
    if (fc.y > 0.) texel = vec4(texel.a);
    if (fc.w - fc.z < 1.) {                     // a sector of it
        vec2 q = (p - fa.xy) / fa.zw;
        float turn = fract(atan(q.x, -q.y) / 6.2831853), soft = .003 / max(length(q), .01);
        texel *= smoothstep(fc.z - soft, fc.z + soft, turn) * (1. - smoothstep(fc.w - soft, fc.w + soft, turn));
    }
    return texel * vec4(tint.rgb * tint.a, tint.a);
}

void main() {
    float pixel = max(length(vec2(dFdx(p.x), dFdy(p.x))), 1e-6);
    vec2 texturePlace = p;
    int kind = int(fb.w);
#ifndef ONLY_SHAPES
    if (kind == 1) color = vec4(tint.rgb * tint.a, tint.a) * dot(texture(letters, texturePlace), fa);
    if (kind == 2) color = image(texture(icons, texturePlace));
    if (kind == 3) color = image(texture(picture, texturePlace));
#endif
#ifndef ONLY_PICTURES
    if (kind == 0) color = plate(pixel);
    if (kind == 4) color = arc(pixel);
#endif
    color *= fd.w;
    for (int i = 0; i < masks; i++) {           // where it lies, the radius below; its two axes; half size, radius above, pixel
        vec2 q = at - mask[i * 3].xy;
        q = vec2(dot(q, mask[i * 3 + 1].xy), dot(q, mask[i * 3 + 1].zw));
        color *= clamp(.5 - box(q, mask[i * 3 + 2].xy, vec2(mask[i * 3 + 2].z, mask[i * 3].z)) / mask[i * 3 + 2].w, 0., 1.);
    }
})";

// Shares the vertex text, so the same corners can be drawn with it, but reads only the place, the
// tint and fd.w. Masks, grey and sectors have no effect here, so it suits only pictures that need
// none of them.
Shader& PlainPictureShader() {
    // Made at the first call and never freed, so the reference stays valid and no destructor runs
    // at the program's end.
    static Shader& shader = *new Shader(vertexText, R"(
in vec2 p; in vec4 tint; flat in vec4 fd;
uniform sampler2D picture;
out vec4 color;
void main() { color = texture(picture, p) * vec4(tint.rgb * tint.a, tint.a) * fd.w; })");
    return shader;
}

// Compiles a variant when it is first asked for and keeps it. A variant sets the colour only for
// its own kinds, 0 and 4 for Shapes and 1 to 3 for Pictures, so whoever draws must not send it the
// others. The slots are filled without a lock, so calls have to come from one thread.
Shader& PenShader(PenKinds kinds) {
    // In the order of PenKinds, whose value is the index here and in the slots below; a new kind
    // needs an entry in both.
    static const char* const words[] = {"", "#define ONLY_SHAPES\n", "#define ONLY_PICTURES\n"};
    static Shader* shaders[3] = {};
    // A reference to the slot, so that the assignment below is kept for the next call.
    Shader*& shader = shaders[int(kinds)];
    // The define has to stand before the fragment text, where the #ifndef lines test it.
    if (!shader) shader = new Shader(vertexText, words[int(kinds)] + std::string(fragmentText));
    return *shader;
}
