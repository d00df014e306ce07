#!/usr/bin/env python3
"""Writes all that follows from the drawings in tools/levels and from their measures: the level files, the order of
play with its difficulties, the loop after it, the levels that the remote sets announce, and the plays that win them.

Use: tools/make_levels.py
"""
import json
import os
import random
import re
import sys
import textwrap

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import elements
import looks
import measures

CONTENT = measures.ROOT / "content"
LEVELS_A_PLAY = 32
FIRST_IN_LOOP = 41
SHUFFLED = 50               # places by which a level may be late there
BOOSTER_LESSONS = {"ExtraSlot": "Level_6", "MoveBlockedBucket": "Level_8", "FillABucket": "Level_11",
    "Shuffle": "Shuffle_1", "Stash": "Stash_1", "Mania": "Mania_1"}     # whenever it is unlocked


def check(levels, measured):
    places = [level.place for level in levels if level.place]
    if places != list(range(1, len(places) + 1)):
        yield f"the places {sorted(set(range(1, len(places) + 1)) - set(places))} have no level: run tools/search_levels.py"
    for level in levels:
        if level.place and level.name not in measured:
            yield f"{level.name} isn't measured: run tools/measure_levels.py {level.name}"
        for letter, colour in drawings.COLOURS.items():
            if spare := sum(count for run, count in level.runs if run == letter) - drawings.balls_needed(level).get(colour, 0):
                yield f"{level.name} has {abs(spare)} {colour} balls too {'many' if spare > 0 else 'few'}"


def write_levels(levels, measured):
    for old in (CONTENT / "levels").glob("*.json"):
        old.unlink()
    for level in levels:
        more = looks.look_of(level, measured[level.name].difficulty) if level.place else {}
        (CONTENT / "levels" / f"{level.name}.json").write_text(drawings.file_text(level, **more))


def write_settings(file, comment, **record):
    members = [f'    "{key}": {json.dumps(value)}' if isinstance(value, str) else
               f'    "{key}": [\n' + textwrap.indent(textwrap.fill(json.dumps(value)[1:-1], 110), " " * 8) + "\n    ]"
               for key, value in record.items()]
    (CONTENT / "settings" / f"{file}.json").write_text(f"// {comment}\n{{\n" + ",\n".join(members) + "\n}\n")


def loop_of(campaign, difficulty_of):
    """The levels that teach nothing, with the same rise and fall, in an order so like the first that each comes back late."""
    mixed = [level for level in campaign if level.place >= FIRST_IN_LOOP and not {"lesson", "hasTutorial"} & set(level.fields)]
    chance = random.Random(1)
    shuffled = sorted(mixed, key=lambda level: -level.place - chance.uniform(0, SHUFFLED))
    stock = {kind: [level for level in shuffled if difficulty_of(level) == kind] for kind in measures.DIFFICULTIES}
    return [stock[difficulty_of(level)].pop() for level in mixed]


def write_order(campaign, measured):
    def difficulty_of(level):
        return measured[level.name].difficulty
    loop = loop_of(campaign, difficulty_of)
    write_settings("MainLevels", "The main levels, in the order of play.", name="MainLevels", levels=[level.name for level in campaign],
                   boosterLevels=[dict(booster=booster, level=level) for booster, level in BOOSTER_LESSONS.items()])
    write_settings("DifficultyOrder", "One for each main level, and for each of the loop after them.",
                   difficulties=list(map(difficulty_of, campaign)), loopDifficulties=list(map(difficulty_of, loop)))
    write_settings("LoopLevels", "What is played after the last main level when there is no remote list: main levels by rank.",
                   configname="MainLevels", levels=[str(level.place) for level in loop])


def write_announcements(campaign):
    lessons = [level.place for level in campaign if elements.taught_by(level)]
    for file in (CONTENT / "remote").glob("*.json"):
        file.write_text(re.sub(r'"featureLevels": \[.*?\]', f'"featureLevels": {lessons}', file.read_text()))


def write_plays(campaign, measured):
    folder = measures.ROOT / "tests" / "plays"
    for old in folder.glob("campaign_*.play"):
        old.unlink()
    for first in range(0, len(campaign), LEVELS_A_PLAY):
        plays = [measures.start(level.name) + f"taps {measured[level.name].taps}\n" for level in campaign[first:first + LEVELS_A_PLAY]]
        heading = "# Every level can be won without a booster. Written by tools/make_levels.py.\n"
        (folder / f"campaign_{first + 1:03}.play").write_text(heading + "".join(plays))


def main():
    levels, measured = drawings.read_all(), measures.read()
    if problems := list(check(levels, measured)):
        raise SystemExit("\n".join(problems))
    campaign = [level for level in levels if level.place]
    write_levels(levels, measured)
    write_order(campaign, measured)
    write_announcements(campaign)
    write_plays(campaign, measured)


main()
