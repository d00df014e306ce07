#!/usr/bin/python3
"""Photographs each element for the bar of the win screen that announces it: in its lesson, or on the small board NAME_0 where
that is a giant. Wants python3-pil.

Use: tools/make_feature_pictures.py      after tools/make_levels.py
"""
import json
import os
import subprocess
import sys
import tempfile

from PIL import Image, ImageDraw

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import elements
import looks
import measures

FOLDER = measures.ROOT / "content" / "sprites" / "features"
PIXELS = 960 / 6.2                  # of a unit, on a display of 1080 x 1920
ROOM_FOR_ARMS = 0.32                # by which the game moves the camera up
SIZE = 160
# How many rows and columns the middle of what is to be seen lies from the lesson's ring, and the picture's width in units, where
# that isn't the first marked cell.
VIEWS = {"Candy": (0, -0.8, 2.6), "Chain": (-0.3, 0, 2.6), "Counter": (0, 0, 2.4), "Curtain": (0, 0, 2.6),
         "Half": (0.5, 0.5, 2.3), "Jelly": (0, 0, 2.4), "Planks": (0, 0, 2.4), "Lift": (0.2, 0, 2.4), "Lock": (-1, 0, 2.9),
         "Locks": (-0.5, 0, 2.6), "Loop": (0.5, 1.5, 2.4), "Pencil": (-0.5, 0, 2.55), "Pin": (0.2, 0.3, 3),
         "Ring": (-0.4, 0, 2.6), "Rope": (0.2, 0.5, 2.4), "Hand": (-3.7, -4, 2.3), "Carrier": (0.2, 0.2, 1.9)}


def view_of(level):
    if view := VIEWS.get(level.name[:-2]):
        ring = level.fields.get("lessonCell", (0, 0))
        return ring[0] + view[0], ring[1] + view[1], view[2]
    records = [record for value in level.fields.values() if isinstance(value, list) for record in value if isinstance(record, dict)]
    row, column = level.buckets[0][0] if level.buckets else (records[0]["row"], records[0]["column"])
    return row, column, 1.45


def cut_out(photo, level):
    row, column, width = view_of(level)
    record = (measures.ROOT / "content" / "levels" / f"{level.name}.json").read_text()
    _, camera_y, camera_z = json.loads(record[record.index("{"):]).get("cameraPosition", looks.camera_for(5))
    x = 540 + PIXELS * 1.1 * (column - (len(level.board[0]) - 1) / 2)
    y = 960 - PIXELS * (0.643 * (0.45 - camera_y) + 0.766 * (2.25 - 1.1 * row - camera_z) - ROOM_FOR_ARMS)
    half = PIXELS * width / 2
    picture = photo.convert("RGBA").resize((4 * SIZE, 4 * SIZE), box=(x - half, y - half, x + half, y + half))
    outline = (0, 0, 4 * SIZE - 1, 4 * SIZE - 1)
    ImageDraw.Draw(picture).rounded_rectangle(outline, SIZE, outline="white", width=32)
    mask = Image.new("L", picture.size)
    ImageDraw.Draw(mask).rounded_rectangle(outline, SIZE, fill=255)
    picture.putalpha(mask)
    return picture.resize((SIZE, SIZE), Image.LANCZOS)


def main():
    boards = {level.name: level for level in drawings.read_all()}
    shown = {name: boards.get(f"{element}_0", level) for name, level in boards.items() if (element := elements.taught_by(level))}
    FOLDER.mkdir(exist_ok=True)
    with tempfile.TemporaryDirectory() as folder:
        with open(f"{folder}/photos.play", "w") as play:
            play.writelines(measures.start(level.name) + f"wait 2\nphoto {name}.png 1080x1920\n" for name, level in shown.items())
        subprocess.run([measures.PROGRAM, "--script", play.name], check=True, cwd=measures.ROOT)
        for name, level in shown.items():
            cut_out(Image.open(f"{folder}/{name}.png"), level).save(FOLDER / f"{name}.png", optimize=True)


main()
