"""Boxes that needles and cages can hold for good: both go on with each tap only, so it's known where they stand when the rest is gone."""
import itertools

import ideas

STEPS = {"Forward": (-1, 0), "Right": (0, 1), "Backward": (1, 0), "Left": (0, -1)}


def reached(cells, shut):
    """What comes free in time, if these stay shut."""
    found, edge = set(), [cell for cell in cells if cell[0] == 0]
    while edge:
        cell = edge.pop()
        if cell in cells and cell not in found and cell not in shut:
            found.add(cell)
            edge += [(cell[0] + dr, cell[1] + dc) for dr, dc in STEPS.values()]
    return found


def left_for_good(level):
    """Sets of boxes that, left for last, no tap sets free any more."""
    cells = set(ideas.cells_of(level))
    needles = [(needle["row"], needle["column"], list(STEPS).index(needle["direction"])) for needle in level.fields.get("compasses", [])]
    cages = [[(cage["row"], cage["column"]), *((at["x"], at["y"]) for at in cage["path"])] for cage in level.fields.get("cages", [])]
    keys = {cell for cell, record in level.buckets if record.get("isKey")}
    locks = {cell for cell, record in level.buckets if record.get("isLock") or record.get("isMultipleLock")}
    for gone in range(len(cells)) if needles or cages else ():
        under = {path[gone % len(path)] for path in cages}
        held = under | {(row + dr, column + dc) for row, column, way in needles for turn, (dr, dc) in enumerate(STEPS.values())
                        if turn != (way + gone) % len(STEPS)}
        locked = locks - under
        held = held & cells | locked
        for count in range(1, len(held) + 1):
            for last in map(set, itertools.combinations(sorted(held), count)):
                left = cells - reached(cells, last)
                if last <= locked or last & locked and not keys & left:       # a lock holds while a key is left
                    continue
                emptied = last & under              # a cage shuts the way, too, where its box is gone
                if len(left) == len(cells) - gone or emptied and len(last & locked) < len(cells) - gone <= len(left - emptied):
                    yield sorted(left)
