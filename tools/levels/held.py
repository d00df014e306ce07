"""Boxes that needles and cages can hold for good: both go on with each tap only, so it's known where they stand when the rest is gone."""
import itertools

import ideas

WAYS = ["Right", "Backward", "Left", "Forward"]     # as a needle turns, and as the steps of ideas.py go


def left_for_good(level):
    """Sets of boxes that, left for last, no tap sets free any more."""
    cells = set(ideas.cells_of(level))
    needles = [(needle["row"], needle["column"], WAYS.index(needle["direction"])) for needle in level.fields.get("compasses", [])]
    cages = [[(cage["row"], cage["column"]), *((at["x"], at["y"]) for at in cage["path"])] for cage in level.fields.get("cages", [])]
    keys = {cell for cell, record in level.buckets if record.get("isKey")}
    locks = {cell for cell, record in level.buckets if record.get("isLock") or record.get("isMultipleLock")}
    for gone in range(len(cells)) if needles or cages else ():
        under = {path[gone % len(path)] for path in cages}
        held = under | {(row + dr, column + dc) for row, column, way in needles for turn, (dr, dc) in enumerate(ideas.STEPS)
                        if turn != (way + gone) % len(WAYS)}
        locked = locks - held
        held = held & cells | locked
        for count in range(1, len(held) + 1):
            for last in map(set, itertools.combinations(sorted(held), count)):
                left = cells - ideas.reached(cells, last) | last
                if last <= locked or last & locked and not keys & left:       # a lock holds while a key is left
                    continue
                emptied = last & under              # a cage shuts the way, too, where its box is gone
                if len(left) == len(cells) - gone or emptied and len(last & locked) < len(cells) - gone <= len(left - emptied):
                    yield sorted(left)
