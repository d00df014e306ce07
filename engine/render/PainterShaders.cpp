/*
 * Holds the GLSL of the drawing passes, each behind a function that builds its Shader at the first
 * call and returns the same one from then on. The string light gives toys, ground and shadows
 * their common light and rounded box; copy places mesh copies for toys, rims and feet. Both
 * strings are set up at program start, so a static initialiser in another file must not ask for a
 * shader. Colours leave already multiplied by their alpha.
 */
#include "engine/render/PainterShaders.h"

// Axes of the shaders: x right, y up, z away from the player, as everywhere in the game.
static const std::string light = R"(
const vec3 toLight = vec3(-.4213, .8627, .2809), toEye = vec3(0., .7660, -.6428);
float Band(float x, float from, float to, float soft) {
    return smoothstep(from - soft, from + soft, x) * (1. - smoothstep(to - soft, to + soft, x));
}
// Light that falls through a window onto the table.
vec3 OnTable(vec3 color, vec2 place) {
    float u = place.x * .80 - place.y * .60, v = -place.x * .60 - place.y * .80;
    float lit = Band(v, -4.9, -2.55, .16) * (Band(u, -9.5, -4.75, .16) + Band(u, -4.35, 3.2, .22))
        + Band(v, -2.1, .25, .20) * (Band(u, -9.5, -4.75, .2) + Band(u, -4.35, 3.2, .3));
    return mix(color * vec3(.965, .972, .99), mix(color, vec3(1., .985, .87), .09 * (color.r + color.g + color.b)), lit);
}
float RoundedBox(vec2 p, vec2 half_, float radius) {
    vec2 d = abs(p) - half_ + radius;
    return length(max(d, 0.)) + min(max(d.x, d.y), 0.) - radius;
}
)";

// The fixed locations let one vertex layout serve every shader built on this text. form0 and form1
// are offsets, but normal0 and normal1 are whole normals, so only their difference from the
// resting normal is added. Normals pass through the copy's rows too and keep its scale; a shader
// that needs unit length must normalise.
static const std::string copy = R"(
layout(location = 0) in vec3 position;
layout(location = 1) in vec4 normal;
layout(location = 2) in vec4 paint;             // tone, open, slot
layout(location = 3) in float along;
layout(location = 4) in vec3 form0;
layout(location = 5) in vec3 form1;
layout(location = 6) in vec4 row0;
layout(location = 7) in vec4 row1;
layout(location = 8) in vec4 row2;
layout(location = 9) in uvec4 slots;            // rows of the material table, two in each number
layout(location = 10) in vec4 look;             // weights of the forms, alpha
layout(location = 11) in vec4 normal0;
layout(location = 12) in vec4 normal1;
vec3 Facing() {
    vec3 n = normal.xyz + (normal0.xyz - normal.xyz) * look.x + (normal1.xyz - normal.xyz) * look.y;
    return vec3(dot(row0.xyz, n), dot(row1.xyz, n), dot(row2.xyz, n));
}
vec3 Place() {
    vec4 p = vec4(position + form0 * look.x + form1 * look.y, 1.);
    return vec3(dot(row0, p), dot(row1, p), dot(row2, p));
}
)";

Shader& ToyShader() {
    // Slots 0 to 3 find their row in 16-bit halves, slot 3 in the upper half of slots.y; higher
    // slots count on from slots.z. A row is four texels, 64 rows to a line: part 2 of row 70 lies
    // at x = 6 * 4 + 2 = 26, y = 1. Tone 0 gives b, 127 exactly a, 254 c. An along of exactly 0
    // means no ribs.
    static Shader shader(copy + R"(
uniform mat4 toClip;
uniform sampler2D materials;
out vec3 facing, place;
out vec3 base, shade, light;
out vec4 habits;                                // open, gloss, alpha, ice
out vec2 pattern;                               // place on it, whether it lies in the window's light
vec4 Fetch(uint row, int part) { return texelFetch(materials, ivec2(int(row % 64u) * 4 + part, int(row / 64u)), 0); }
void main() {
    uint slot = uint(paint.z), row = slots.z + slot;
    if (slot < 4u) { uint pair = slot < 2u ? slots.x : slots.y; row = (slot & 1u) == 0u ? pair & 0xffffu : pair >> 16; }
    vec4 a = Fetch(row, 0), b = Fetch(row, 1), c = Fetch(row, 2), d = Fetch(row, 3);
    place = Place();
    facing = Facing();
    float tone = paint.x / 254.;
    base = tone < .5 ? mix(b.rgb, a.rgb, tone * 2.) : mix(a.rgb, c.rgb, tone * 2. - 1.);
    shade = tone < .5 ? b.rgb * mix(.72, 1., tone * 2.) : mix(b.rgb, a.rgb, (tone * 2. - 1.) * .8);
    light = c.rgb;
    habits = vec4(paint.y / 255., b.a, a.a * look.z, c.a);
    pattern = vec2(along == 0. ? -1. : along + d.x, d.z);
    gl_Position = toClip * vec4(place, 1.);
})",
        light + R"(
in vec3 facing, place;
in vec3 base, shade, light;
in vec4 habits;
in vec2 pattern;
out vec4 color;
uniform float ambient;
void main() {
    vec3 n = normalize(facing), between = normalize(toLight + toEye);
    vec3 b = base, s = mix(shade, base, (ambient - .75) * 1.6);
    if (pattern.x >= 0.) {                      // a darker rib every .28
        float soft = max(fwidth(pattern.x), .001), p = mod(pattern.x, .28);
        float rib = clamp(p / soft + .5, 0., 1.) * clamp((.07 - p) / soft + .5, 0., 1.) + clamp((p - .28) / soft + .5, 0., 1.);
        b = mix(b, mix(s, b, .5), rib);
        s *= mix(1., .86, rib);
    }
    vec3 c = mix(s, b, smoothstep(.18, .86, dot(n, toLight) * .5 + .5));
    float edge = 1. - max(dot(n, toEye), 0.), shine = max(dot(n, between), 0.), open = habits.x;
    c = mix(c, light, edge * edge * edge * .5 * smoothstep(-.35, .6, n.y));
    c += habits.y * open * open * (smoothstep(.90, 1., shine) * .09 + smoothstep(.962, .985, shine) * .42) * vec3(1., .98, .92);
    c = mix(c * s * vec3(.72, .702, .828) + s * .12, c, open);
    if (pattern.y > 0.) c = OnTable(c, place.xz);
    float alpha = habits.z;
    if (habits.w > 0.) {
        alpha = clamp(alpha + edge * edge * .9 + smoothstep(.95, .985, shine) * .6, 0., 1.);
        c = mix(c, vec3(1.), edge * edge * .6);
    }
    color = vec4(c * alpha, alpha);
})");
    return shader;
}

Shader& GroundShader() {
    static Shader shader(R"(
in vec2 corner; uniform mat4 toClip; out vec2 place;
void main() { place = corner; gl_Position = toClip * vec4(corner.x, 0., corner.y, 1.); })",
        light + R"(
in vec2 place; out vec4 color;
uniform sampler2D map; uniform vec4 mapArea, grid; uniform float cell; uniform vec3 nearColor, farColor, shadowColor;
void main() {
    vec3 c = mix(nearColor, farColor, clamp(.62 + .07 * (place.x * .8 - place.y * .9), 0., 1.));
    if (place.x > grid.x && place.x < grid.z && place.y > grid.y && place.y < grid.w) {
        vec2 p = mod(vec2(place.x - grid.x, grid.w - place.y), cell) - cell * .5;
        float tile = 1. - smoothstep(-.012, .012, RoundedBox(p, vec2(cell * .5 - .05), .2));
        vec3 hue = farColor / max(max(farColor.r, farColor.g), farColor.b);  // no ground turns grey where it is darker
        vec3 sunk = mix(mix(vec3(1.), hue, .57) * .89, mix(vec3(1.), hue, .375) * .94, tile);
        c *= mix(vec3(1.), sunk, smoothstep(0., .42, grid.w - place.y));
    }
    vec2 uv = vec2(place.x - mapArea.x, mapArea.w - place.y) / (mapArea.zw - mapArea.xy);
    color = vec4(mix(OnTable(c, place), shadowColor, texture(map, uv).r), 1.);
})");
    return shader;
}

// Takes the darker of a contact shadow and three thrown copies, each further off, softer and
// paler; max keeps overlaps from adding up. Contact is gone at a hovering of .5, while the thrown
// part is then divided by 1.25.
Shader& ShadowShader() {
    static Shader shader(R"(
in vec3 position; in vec2 place; in vec4 foot, reach; uniform mat4 toClip;
out vec2 p; out vec4 box, fall;
void main() { p = place; box = foot; fall = reach; gl_Position = toClip * vec4(position, 1.); })",
        light + R"(
uniform vec3 color_; in vec2 p; in vec4 box, fall; out vec4 color;       // half size, corner radius, strength; shift, softness, hovering
void main() {
    float contact = (1. - smoothstep(-.04, .085, RoundedBox(p, box.xy, box.z))) * (1. - smoothstep(0., .5, fall.w)), thrown = 0.;
    for (int i = 1; i <= 3; i++) {
        float k = float(i) / 3., soft = fall.z * (k + fall.w * .6);
        thrown = max(thrown, (1. - smoothstep(-soft, soft, RoundedBox(p - fall.xy * (k + fall.w), box.xy - .02 * k, box.z))) * (1. - .25 * k));
    }
    thrown /= 1. + fall.w * .5;
    float alpha = box.w * max(contact * .62, thrown * .46);
    color = vec4(color_ * alpha, alpha);
})");
    return shader;
}

// Glow lowers only alpha, after the tint was multiplied by it: at 1 the colour stays and alpha is
// 0, so premultiplied blending adds light without covering anything.
Shader& PictureShader() {
    static Shader shader(R"(
in vec3 position; in vec2 uv; in vec4 tint; in float glow; uniform mat4 toClip;
out vec2 at; out vec4 dye;
void main() { at = uv; dye = vec4(tint.rgb * tint.a, tint.a); dye.a *= 1. - glow; gl_Position = toClip * vec4(position, 1.); })",
        R"(
in vec2 at; in vec4 dye; out vec4 color; uniform sampler2D picture; uniform float isMultiplied;
void main() { vec4 c = texture(picture, at); if (isMultiplied < .5) c.rgb *= c.a; color = c * dye; })");
    return shader;
}

Shader& RimShader() {
    static Shader shader(copy + R"(
uniform mat4 toClip; uniform vec2 pixel; uniform float wider;
flat out vec4 tint;
void main() {
    vec3 place = Place();
    gl_Position = toClip * vec4(place.x, max(place.y, 0.), place.z, 1.);       // what has sunk into the ground ends there
    vec2 away = (toClip * vec4(Facing(), 0.)).xy / pixel;
    gl_Position.xy += away / max(length(away), .001) * look.w * pixel * wider * gl_Position.w;
    tint = vec4(uvec4(slots.w, slots.w >> 8, slots.w >> 16, slots.w >> 24) & 255u) / 255.;
})",
        "flat in vec4 tint; out vec4 color; void main() { color = vec4(tint.rgb * tint.a, tint.a); }");
    return shader;
}

// The slant comes from toLight: .4213 / .8627 is about .49 and .2809 / .8627 about .33, so with
// shift 1 a point one unit up lands that far right and nearer. Shift 0 looks straight down. Change
// it together with toLight.
Shader& FootShader() {
    static Shader shader(copy + R"(
uniform vec4 area; uniform float shift;
void main() {
    vec3 p = Place();
    vec2 at = p.xz + shift * (p.y * vec2(.49, -.33) + Facing().xz * .03);         // makes up for rounded edges
    gl_Position = vec4((at - area.xy) / (area.zw - area.xy) * 2. - 1., 0., 1.);
})",
        "out vec4 color; void main() { color = vec4(1.); }");
    return shader;
}

// Blurs along one direction, so a round blur takes two passes with whole-pixel steps. Source and
// target need the same size, as texels are fetched one for one, with rows in reverse. A width of 2
// weighs neighbours .88, .61 and so on to the sixth; dividing by parts keeps an even area even.
// Width must be above 0.
Shader& BlurShader() {
    static Shader shader(R"(
in vec2 position; void main() { gl_Position = vec4(position, 0., 1.); })",
        R"(
out vec4 color; uniform sampler2D picture; uniform vec2 step_; uniform float width, strength;
void main() {
    ivec2 at = ivec2(gl_FragCoord.xy), along = ivec2(step_), last = textureSize(picture, 0) - 1;
    at.y = last.y - at.y;
    float part = 1., falls = exp(-.5 / (width * width)), sum = texelFetch(picture, at, 0).r, parts = 1.;
    for (int k = 1; k <= int(ceil(width * 3.)); k++) {          // the bell's next value from the last one
        part *= falls;
        falls *= exp(-1. / (width * width));
        parts += part * 2.;
        sum += part * (texelFetch(picture, clamp(at + along * k, ivec2(0), last), 0).r
                     + texelFetch(picture, clamp(at - along * k, ivec2(0), last), 0).r);
    }
    color = vec4(sum / parts * strength);
})");
    return shader;
}
