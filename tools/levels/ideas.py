"""Ideas of the folder `ideas`: drawings without balls, whose colours may be open. README.md tells the format."""
import os
from pathlib import Path

import drawings

try:
    import colours
except ImportError:
    colours = None

FOLDER = Path(os.environ.get("ZUBRIK_IDEAS", drawings.FOLDER / "ideas"))
PALETTES = colours.PALETTES if colours else ["RBYGPWND", "KLYGVOND", "GOBWPYND", "LRYVGKWN", "YPGRLDWV", "OVSKYLNW", "BKGYRWVD", "WRVGOLPN"]
LETTERS = {name: letter for letter, name in drawings.COLOURS.items()}
STEPS = ((0, 1), (1, 0), (0, -1), (-1, 0))


def read():
    """Those that can be read; complaints about the others."""
    found, problems = [], []
    for path in sorted(FOLDER.glob("*.txt")):
        try:
            found += drawings.read(path, belt="")
        except SystemExit as problem:
            problems.append(str(problem))
    return found, problems


def is_open(text):
    return isinstance(text, str) and len(text) == 1 and text.islower()


def records_of(level):
    """(cell, record) of all that the board holds. A record without a cell of its own lies at its first position."""
    for cell, record in level.buckets:
        yield cell, record
    for value in level.fields.values():
        for record in value if isinstance(value, list) else []:
            if isinstance(record, dict):
                first = record if "row" in record else (record.get("positions") or [{}])[0]
                yield (first.get("row", first.get("x", 0)), first.get("column", first.get("y", 0))), record


def cells_of(level):
    return {(r, c): letter for r, line in enumerate(level.board) for c, letter in enumerate(line) if letter != "."}


def changed(value, change):
    """The same value, each open colour or colour's name changed."""
    if isinstance(value, dict):
        return {key: changed(each, change) for key, each in value.items()}
    if isinstance(value, list):
        return [changed(each, change) for each in value]
    return change(value) if is_open(value) or value in LETTERS else value


def outline(level):
    """The cells that hold a box; a board that only lies elsewhere has the same one."""
    cells = cells_of(level)
    top, left = min(r for r, _ in cells), min(c for _, c in cells)
    return frozenset((r - top, c - left) for r, c in cells)


def boxes(level):
    """How many the player clears."""
    return len(cells_of(level)) + sum(len(record.get("nestedBallTypes", [])) + len(record.get("bucketColors", [])) + ("multiboxColor" in record)
                                      for _, record in records_of(level))


def reached(cells, left):
    """Where one comes from the front, up to those cells whose boxes are left."""
    edge, found = [cell for cell in cells if cell[0] == 0], {}
    while edge:
        cell = edge.pop()
        if cell not in found:
            found[cell] = True
            if cell not in left:
                edge += [near for dr, dc in STEPS if (near := (cell[0] + dr, cell[1] + dc)) in cells]
    return found.keys()


def neighbours(cells):
    for (r, c), letter in cells.items():
        for dr, dc in STEPS[:2]:
            if other := cells.get((r + dr, c + dc)):
                yield letter, other


def confusions(cells):
    if not colours:
        return 0
    return sum(first != second and first.isupper() and second.isupper() and colours.confused(first, second)
               for first, second in neighbours(cells))


# ---- colours for the open places

def shades(idea, count, chance):
    """Letters for the small letters, and all that the level may use."""
    cells = cells_of(idea)
    fixed = {letter for letter in cells.values() if letter.isupper()}
    named = {letter for letter in cells.values() if is_open(letter)}
    for _, record in records_of(idea):
        within = [record.get(key) for key in ("color", "multiboxColor", "nestedBallTypes", "bucketColors")]
        changed(within, lambda colour: (named if is_open(colour) else fixed).add(colour if is_open(colour) else LETTERS[colour]))
    named.discard("x")
    best = None
    for _ in range(60):
        free = [letter for letter in chance.choice(PALETTES) if letter not in fixed]
        if len(free) < len(named):
            free += [letter for letter in drawings.COLOURS if letter not in fixed and letter not in free]
        chosen = dict(zip(sorted(named), chance.sample(free[:max(len(named), 8 - len(fixed))], len(named))))
        faults = confusions({cell: chosen.get(letter, letter) for cell, letter in cells.items()})
        if best is None or faults < best[0]:
            best = faults, chosen, free
    _, chosen, free = best
    used = sorted(fixed | set(chosen.values()))
    spare = [letter for letter in free if letter not in used]
    return chosen, used + spare[:max(count - len(used), 0)]


def coloured(idea, way, chance):
    """The idea as a level without balls. What is open takes colours along the way, one after the other: the less they
    mingle, the less of what lies in front is wanted yet."""
    cells = cells_of(idea)
    size = len(cells)
    chosen, letters = shades(idea, min(4 + size // 8, 7), chance)
    turns = {cell: at for at, cell in enumerate(way)}
    mingling, order = chance.uniform(3, 30), chance.sample(letters, len(letters))

    def colour_at(cell):
        at = min(max(turns.get(cell, len(way) // 2) + chance.uniform(-mingling, mingling) / 2, 0), len(way) - 1)
        return order[int(at * len(order) / max(len(way), 1))]

    painted = {}
    for cell, letter in cells.items():
        if letter == "x":
            near = [painted[place] for dr, dc in STEPS if (place := (cell[0] + dr, cell[1] + dc)) in painted]
            for _ in range(6):
                letter = colour_at(cell)
                if not colours or not any(other != letter and colours.confused(letter, other) for other in near):
                    break
        painted[cell] = chosen.get(letter, letter)

    def change(cell):
        return lambda colour: colour if not is_open(colour) else drawings.COLOURS[chosen.get(colour) or colour_at(cell)]

    level = drawings.Drawing(idea.name, idea.place, belt=idea.belt, points=idea.points, idea=idea.idea)
    level.board = ["".join(painted.get((r, c), ".") for c in range(len(line))) for r, line in enumerate(idea.board)]
    level.buckets = [(cell, changed(record, change(cell))) for cell, record in idea.buckets]
    level.fields = {key: [changed(record, change(next(records_of(drawings.Drawing("", fields={key: [record]})))[0])) for record in value]
                    if isinstance(value, list) and value and isinstance(value[0], dict) else value for key, value in idea.fields.items()}
    return level


# ---- whether a level is what an idea asks for

def is_of(level, idea):
    """Whether the level was made from this idea, as it is now."""
    def shape(drawing, change):
        return ([[change(letter) if letter != "." else letter for letter in line] for line in drawing.board],
                [(cell, changed(record, lambda colour: change(colour if is_open(colour) else LETTERS[colour]))) for cell, record in drawing.buckets],
                changed(drawing.fields, lambda colour: change(colour if is_open(colour) else LETTERS[colour])))

    def flat(value):
        if isinstance(value, dict):
            return [part for key in sorted(value) for part in [key, *flat(value[key])]]
        if isinstance(value, (list, tuple)):
            return [len(value), *(part for each in value for part in flat(each))]
        return [value]

    if (idea.belt and (level.belt, level.points) != (idea.belt, idea.points)) or level.name != idea.name:
        return False
    theirs, ours = flat(shape(idea, lambda letter: ("colour", letter))), flat(shape(level, lambda letter: ("colour", letter)))
    if len(theirs) != len(ours):
        return False
    letters, marked = {}, False
    for asked, found in zip(theirs, ours):
        if marked and is_open(asked):
            if asked != "x" and letters.setdefault(asked, found) != found:
                return False
        elif asked != found:
            return False
        marked = asked == "colour"
    return True
