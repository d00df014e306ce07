#!/usr/bin/env python3
"""Which colours may stand side by side: nobody may confuse them, whether their eyes see red and green or not. And no
belt may swallow a ball.

The colours are those of content/materials, as they are seen on boxes and balls: in light, and half in shade.
Use: tools/levels/colours.py      shows how far each pair is apart for the eyes that tell it worst; fails if some can't
"""
import functools
import json
import math
import re
from pathlib import Path

import drawings

MATERIALS = Path(__file__).resolve().parents[2] / "content" / "materials"
LEAST = 12                      # CIEDE2000; below that, two boxes look the same at a glance
LEAST_FOR_ALL = 15              # for eyes that see red and green
LEAST_ON_BELT = 25              # plain distance in Lab, between a ball in light and the belt of any ground
# What is left of linear red, green and blue to eyes without the cones for red, and without those for green (Machado 2009).
EYES = {
    "all": ((1, 0, 0), (0, 1, 0), (0, 0, 1)),
    "protan": ((0.152286, 1.052583, -0.204868), (0.114503, 0.786281, 0.099216), (-0.003882, -0.048116, 1.051998)),
    "deutan": ((0.367322, 0.860646, -0.227968), (0.280085, 0.672501, 0.047413), (-0.011820, 0.042940, 0.968881)),
}
# Eight each, of which any two may stand side by side. The first ones set the mood, for levels that need fewer.
PALETTES = [list(letters) for letters in (
    "RYBGWOLP",     # a toy box
    "GLYWNDSO",     # a meadow in summer
    "BLWSVYKG",     # the sea
    "OKYPRWVN",     # a sunset
    "KWLYGPRB",     # a sweet shop
    "NOYDRWGL",     # autumn leaves
    "PVKLWSYB",     # a night sky
    "RWBYVLNO",     # a harbour
    "SOKYDWLP",     # the tropics
    "LWBVPSKG",     # snow and ice
    "GOPYLKVW",     # a parrot
    "DRWYNGOV",     # a Christmas tree
    "KDPGWYLN",     # roses
    "YVRWSOBN",     # a circus
)]


def lab(rgb, eye):
    linear = [c / 12.92 if c <= 0.04045 else ((c + 0.055) / 1.055) ** 2.4 for c in rgb]
    r, g, b = (min(1, max(0, sum(part * c for part, c in zip(row, linear)))) for row in EYES[eye])
    x, y, z = ((t ** (1 / 3) if t > 216 / 24389 else (24389 / 27 * t + 16) / 116) for t in (
        (0.4124564 * r + 0.3575761 * g + 0.1804375 * b) / 0.95047, 0.2126729 * r + 0.7151522 * g + 0.0721750 * b,
        (0.0193339 * r + 0.1191920 * g + 0.9503041 * b) / 1.08883))
    return 116 * y - 16, 500 * (x - y), 200 * (y - z)


def difference(one, other):
    """CIEDE2000."""
    (l1, a1, b1), (l2, a2, b2) = one, other
    mean = (math.hypot(a1, b1) + math.hypot(a2, b2)) / 2
    stretch = 1.5 - 0.5 * math.sqrt(mean ** 7 / (mean ** 7 + 25 ** 7))
    c1, c2 = math.hypot(a1 * stretch, b1), math.hypot(a2 * stretch, b2)
    h1, h2 = (math.degrees(math.atan2(b, a * stretch)) % 360 for a, b in ((a1, b1), (a2, b2)))
    turn = (h2 - h1 + 180) % 360 - 180 if c1 * c2 else 0
    light, chroma, hue = (l1 + l2) / 2, (c1 + c2) / 2, (h1 + turn / 2) % 360 if c1 * c2 else h1 + h2
    t = 1 + sum(weight * math.cos(math.radians(times * hue + shift)) for weight, times, shift in (
        (-0.17, 1, -30), (0.24, 2, 0), (0.32, 3, 6), (-0.20, 4, -63)))
    by_light = (l2 - l1) / (1 + 0.015 * (light - 50) ** 2 / math.sqrt(20 + (light - 50) ** 2))
    by_chroma = (c2 - c1) / (1 + 0.045 * chroma)
    by_hue = 2 * math.sqrt(c1 * c2) * math.sin(math.radians(turn / 2)) / (1 + 0.015 * chroma * t)
    blue = -2 * math.sqrt(chroma ** 7 / (chroma ** 7 + 25 ** 7)) * math.sin(math.radians(60 * math.exp(-((hue - 275) / 25) ** 2)))
    return math.sqrt(by_light ** 2 + by_chroma ** 2 + by_hue ** 2 + blue * by_chroma * by_hue)


def read(file):
    return json.loads(re.sub("//.*", "", file.read_text()))


def rgb(colour):
    return [int(colour[at:at + 2], 16) / 255 for at in (1, 3, 5)]


@functools.cache
def seen():
    """By letter: the colour in light, and half in shade."""
    materials = read(MATERIALS / "toys.json")
    colours = {}
    for letter, name in drawings.COLOURS.items():
        base, shade = rgb(materials[name]["color"]), rgb(materials[name]["shade"])
        colours[letter] = (base, [(one + other) / 2 for one, other in zip(base, shade)])
    return colours


@functools.cache
def apart(one, other, eye):
    return min(difference(lab(first, eye), lab(second, eye)) for first, second in zip(seen()[one], seen()[other]))


def confused(one, other):
    return one != other and (apart(one, other, "all") < LEAST_FOR_ALL or
                             min(apart(one, other, "protan"), apart(one, other, "deutan")) < LEAST)


def swallowed():
    balls = read(MATERIALS / "balls.json")
    for ground in sorted((MATERIALS / "themes").glob("*.json")):
        belt = lab(rgb(read(ground)["Belt"]["color"]), "all")
        for name in drawings.COLOURS.values():
            if math.dist(belt, lab(rgb(balls[name]["color"]), "all")) < LEAST_ON_BELT:
                yield f"{name} on {ground.stem}"


def main():
    letters = list(drawings.COLOURS)
    print("  " + "".join(f"{letter:>4}" for letter in letters))
    for one in letters:
        print(one, "".join(f"{min(apart(one, other, eye) for eye in EYES):4.0f}" if one != other else "   ." for other in letters))
    if pairs := [one + other for one in letters for other in letters if one < other and confused(one, other)]:
        raise SystemExit(f"Some players confuse {', '.join(pairs)}.")
    if balls := list(swallowed()):
        raise SystemExit(f"Balls that nobody sees on the belt: {', '.join(balls)}.")


if __name__ == "__main__":
    main()
