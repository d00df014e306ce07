#!/usr/bin/python3
"""Photographs levels side by side, in the order of play. Wants python3-pil.

Use: tools/photograph_levels.py [--to FILE.png] [--size WIDTHxHEIGHT] [--columns N] [NAME | PLACE | FROM-TO]...
     an idea without a level yet is shown with colours by chance
"""
import argparse
import os
import random
import subprocess
import sys
import tempfile
from pathlib import Path

from PIL import Image, ImageDraw

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import ideas
import looks
import measures

CAMPAIGN = drawings.FOLDER / "Campaign.txt"


def with_balls(idea):
    chance = random.Random(idea.name)
    level = ideas.coloured(idea, sorted(ideas.cells_of(idea)), chance)
    level.belt = idea.belt or "OvalTwoArms"
    level.runs = [(ideas.LETTERS[name], 10) for name, count in drawings.balls_needed(level).items() for _ in range(count // 10)]
    return level


def choose(words):
    known = {level.name: level for level in drawings.read_all()}
    for idea in ideas.read()[0]:
        if idea.name not in known or not ideas.is_of(known[idea.name], idea):
            known[idea.name] = with_balls(idea)
    places = set()
    for word in words:
        first, _, last = word.partition("-")
        if first.isdigit():
            places.update(range(int(first), int(last or first) + 1))
    chosen = [level for level in known.values() if level.name in words or level.place in places]
    return sorted(chosen, key=lambda level: (level.place, level.name))


def photograph(levels, width, height):
    """A picture for each; none where the game can't show it."""
    known = measures.read()
    with tempfile.TemporaryDirectory() as folder:
        for level in levels:
            difficulty = known[level.name].difficulty if level.name in known else level.want or "Easy"
            record = drawings.file_text(level, **looks.look_of(level, difficulty))
            (Path(folder) / f"{level.name}.json").write_text(record)
            script = f"{measures.start(f'{level.name}.json')}wait 1.5\nphoto {folder}/{level.name}.png {width}x{height}\n"
            (Path(folder) / "photo.play").write_text(script)
            subprocess.run([measures.PROGRAM, "--script", Path(folder) / "photo.play"], capture_output=True, cwd=measures.ROOT)
            file = Path(folder) / f"{level.name}.png"
            yield level, Image.open(file).convert("RGB") if file.exists() else None


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("levels", nargs="+")
    parser.add_argument("--to", default="/tmp/levels.png")
    parser.add_argument("--size", default="324x576")
    parser.add_argument("--columns", type=int, default=6)
    options = parser.parse_args()
    width, height = map(int, options.size.split("x"))
    levels = choose(options.levels)
    if not levels:
        raise SystemExit("no such level")
    columns = min(options.columns, len(levels))
    sheet = Image.new("RGB", (columns * (width + 6), -(-len(levels) // columns) * (height + 20)), "white")
    pen = ImageDraw.Draw(sheet)
    for at, (level, picture) in enumerate(photograph(levels, width, height)):
        x, y = at % columns * (width + 6), at // columns * (height + 20)
        pen.text((x + 4, y + 4), f"{level.place} {level.name}", "black")
        if picture:
            sheet.paste(picture, (x, y + 20))
    sheet.save(options.to)
    print(options.to)


main()
