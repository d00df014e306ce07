#!/usr/bin/env python3
"""Writes the authored levels of content/levels from small drawings.

A level is drawn as its board, one letter a bucket, the row next to the slots first. The balls
follow from it: each bucket gets 20, in the order of a good way through the board, woven into
bands. What the main belt can't hold waits on the side arms. A quick model of the game then plays
each level many times, so that one can see how forgiving it is.

Levels with elements are drawn in tools/levels, one file for each kind of element; tools/levels/README.md
says how. All levels together are the list of the game, in the order of their places, with its difficulties.

Use: tools/make_levels.py            write all levels and tell how hard the first ones are
"""
import json
import pathlib
import random

COLOURS = {"R": "Red", "B": "Blue", "G": "Green", "Y": "Yellow", "O": "Orange", "P": "Purple",
           "K": "Pink", "L": "Lightblue", "S": "SeaGreen", "W": "White"}
BALLS = 20          # of the belt, for one bucket
SLOTS = 4
FRONT_ROW = 2.25    # places in the world, for the hand of a tutorial
FIRST_SLOT, BELT = [-1.5, 0.4, 3.9], [0, 0, 6.34]
FOLDER = pathlib.Path(__file__).resolve().parent.parent / "content" / "levels"
DRAWINGS = pathlib.Path(__file__).resolve().parent / "levels"



def tutorial(*stages):
    return dict(hasTutorial=True, tutorialHandWorldPosition=[0, -465, 0], tutorialStages=list(stages))


def tap(instruction, columns, *allowed):
    """A stage that ends with a tap on one of these cells of a board so wide; the hand shows the first."""
    row, column = allowed[0]
    place = [round(1.1 * (column - (columns - 1) / 2), 2), 0.5, round(FRONT_ROW - 1.1 * row, 2)]
    return dict(instruction=instruction, targetPos=place, clickableBuckets=[list(cell) for cell in allowed])


def press(instruction, button):
    """A stage that ends with a booster of the bar. The hand comes from above."""
    return dict(instruction=instruction, targetButton=button, handRotation=[0, 0, 130], completeOnBoosterUse=True)


# board; belt; points of the belt; way: how the balls expect the player to go; band: balls of one colour in a row;
# weave: buckets whose bands alternate; hidden: runs at the end of the last arm that keep their colour secret
LEVELS = [
    dict(board=["RB", "BR"], belt="Oval", points=80, way="rows", band=20, weave=2,
         fields=tutorial(tap("Tap the red box!", 2, (0, 0), (0, 1)))),
    dict(board=["RYR", "YBY"], belt="Oval_Long_120", points=120, way="rows", band=20, weave=3,
         fields=tutorial(tap("Tap a box!", 3, (0, 1), (0, 0), (0, 2)),
                         dict(instruction="Hold to speed up!", targetPos=BELT, clickableBuckets=[[0, 0], [0, 1], [0, 2], [1, 0], [1, 1], [1, 2]]))),
    dict(board=["GBG", "BYB", ".Y."], belt="OvalRightArm", points=80, way="rows", band=10, weave=2),
    dict(board=["OPO", "PLP", "OKO"], belt="OvalRightArm", points=80, way="middle", band=10, weave=2),
    dict(board=["K.K", "KGK", "BGB", ".Y."], belt="OvalLeftArm", points=80, way="left", band=10, weave=2, hidden=1),
    dict(board=["GYG", "RRY", "BPB"], belt="OvalTwoArms", points=80, groups=["YR", "RY", "GB", "GBP"], band=10,
         fields=tutorial(press("Use Add Slot Booster", "AddSpace"))),
    dict(board=["B.O.B", "ROYOR", ".BKB.", "..P.."], belt="OvalTwoArms", points=80, way="sides", band=10, weave=2),
    dict(board=["PKLKP", "KRYLK", ".GYG."], belt="OvalTwoArms", points=80, groups=["PR", "PK", "KK", "KL", "LG", "GYY"], band=10, hidden=2,
         fields=tutorial(press("Use Move Box Booster", "MoveBucket"), tap("Tap the blocked box!", 5, (1, 1)))),
    dict(board=["RR.RR", "RKWKR", ".BYB.", "..G.."], belt="OvalTwoArms", points=80, way="middle", band=10, weave=2, difficulty="Medium"),
    dict(board=["ROYOR", "OGBGO", "YBPBY", ".GKG."], belt="OvalTwoArms", points=80, way="middle", band=10, weave=3, hidden=2, difficulty="Hard"),
    dict(board=["BOB", "GYG", ".Y."], belt="OvalRightArm", points=80, groups=["BG", "BY", "OGY"], band=10,       # orange waits on the arm
         fields=tutorial(tap("Tap a box!", 3, (0, 1)), press("Use Fill a Box Booster", "FillBucket"),
                         dict(instruction="Tap the box to fill it!", targetPos=FIRST_SLOT, clickableBuckets=[[0, 1]]))),
]
WAYS = {
    "rows": lambda row, column, middle: (row, abs(column - middle)),        # what lies in front
    "middle": lambda row, column, middle: (abs(column - middle), row),      # down the middle, then outwards
    "sides": lambda row, column, middle: (-abs(column - middle), row),      # down the sides, then inwards
    "left": lambda row, column, middle: (column, row),                      # column after column
}


def cells(board):
    return {(r, c): letter for r, line in enumerate(board) for c, letter in enumerate(line) if letter != "."}


def free(buckets, board):
    """Buckets with a way to the front over cells that were left before; walls never open."""
    places, reached, edge = cells(board), set(), []
    result = set()

    def visit(cell):
        if cell in buckets:
            result.add(cell)
        elif cell in places and cell not in reached:
            reached.add(cell)
            edge.append(cell)
    for column in range(len(board[0])):
        visit((0, column))
    while edge:
        r, c = edge.pop()
        for step in ((r + 1, c), (r - 1, c), (r, c + 1), (r, c - 1)):
            visit(step)
    return sorted(result)


def good_way(level):
    board, wanted = level["board"], WAYS[level["way"]]
    left, way, middle = cells(board), [], (len(board[0]) - 1) / 2
    while left:
        cell = min(free(left, board), key=lambda at: (*wanted(*at, middle), at[1]))
        way.append(left.pop(cell))
    return way


def balls(level):
    """Runs in the order in which they reach the slots."""
    if "groups" in level:
        groups = level["groups"]
    else:
        way = good_way(level)
        groups = [way[first:first + level["weave"]] for first in range(0, len(way), level["weave"])]
    return [(colour, level["band"]) for group in groups for _ in range(BALLS // level["band"]) for colour in group]


def split(runs, sizes):
    """Cuts a row of runs into parts of the given numbers of balls."""
    runs, parts = list(runs), []
    for size in sizes:
        part = []
        while size > 0:
            colour, count = runs.pop(0)
            taken = min(count, size)
            size -= taken
            if part and part[-1][0] == colour:
                part[-1] = (colour, part[-1][1] + taken)
            else:
                part.append((colour, taken))
            if taken < count:
                runs.insert(0, (colour, count - taken))
        parts.append(part)
    return parts


def arms(level):
    """Balls for the left and for the right arm; the left one comes first on the belt's way and empties first."""
    rest = sum(count for _, count in balls(level)) - level["points"]
    if "TwoArms" in level["belt"]:
        left = rest // 2 // BALLS * BALLS
        return left, rest - left
    return (rest, 0) if "LeftArm" in level["belt"] else (0, rest)


def play(level, choose):
    """A patient player: taps, lets the belt run until nothing fits any more, taps again. True when the board is empty."""
    queue = [colour for colour, count in balls(level) for _ in range(count)]
    belt, queue = queue[:level["points"]], queue[level["points"]:]
    board, slots = dict(cells(level["board"])), []
    while board or slots:
        options = free(board, level["board"])
        if options and len(slots) < SLOTS:
            slots.append([board.pop(choose(options, board, belt, slots)), BALLS])
        elif not any(slot[0] in belt for slot in slots):
            return False
        moved = True
        while moved:
            moved = False
            for slot in list(slots):
                while slot[1] and slot[0] in belt:
                    belt.remove(slot[0])
                    slot[1] -= 1
                    moved = True
                    if queue:
                        belt.append(queue.pop(0))
                if not slot[1]:
                    slots.remove(slot)
    return True


def careless(options, *_):
    return random.choice(options)


def thoughtful(options, board, belt, slots):
    return max(options, key=lambda cell: belt.count(board[cell]) - sum(left for colour, left in slots if colour == board[cell]))


def records(runs, hidden=()):
    return [dict(BallTypes=COLOURS[c], ballCount=n, **({"isHidden": True} if i in hidden else {})) for i, (c, n) in enumerate(runs)]


def hidden_runs(runs, count):
    return range(len(runs) - count, len(runs)) if count else ()


def write(name, level):
    places = cells(level["board"])
    left, right = arms(level)
    main, left_runs, right_runs = split(balls(level), [level["points"], left, right])
    hidden = level.get("hidden", 0)
    last = right_runs or left_runs
    data = dict(
        difficulty=level.get("difficulty", "Easy"),
        conveyorName=level["belt"],
        buckets=buckets(level, places),
        conveyorPointsCount=level["points"],
        leftConveyorPointsCount=left,
        rightConveyorPointsCount=right,
        typeCreators=records(main[::-1]),       # the last point of the belt comes to the slots first
        leftTypeCreators=records(left_runs, hidden_runs(left_runs, hidden if last is left_runs else 0)),
        rightTypeCreators=records(right_runs, hidden_runs(right_runs, hidden if last is right_runs else 0)),
        **level.get("fields", {}),
    )
    lines = ["// " + " ".join(line) for line in level["board"]]
    lines.append("{")
    for key, value in data.items():
        if isinstance(value, list) and value:
            rows = ",\n".join("        " + json.dumps(entry).replace("{", "{ ").replace("}", " }") for entry in value)
            lines.append(f'    "{key}": [\n{rows}\n    ],')
        elif value != []:
            lines.append(f'    "{key}": {json.dumps(value)},')
    lines[-1] = lines[-1].rstrip(",")
    (FOLDER / f"{name}.json").write_text("\n".join(lines) + "\n}\n")


def buckets(level, places):
    """One record a cell; what the drawing says about it comes on top."""
    cells = {at: dict(row=at[0], column=at[1], color=COLOURS[letter]) for at, letter in places.items()}
    for at, record in level.get("buckets", []):
        cells.setdefault(at, dict(row=at[0], column=at[1])).update(record)
    return list(cells.values())


def check_way(name, level):
    """Tells which colours the way through a drawn level forgets, or names too often."""
    wanted = {}

    def want(colour, buckets=1):
        wanted[colour] = wanted.get(colour, 0) + buckets
    for bucket in buckets(level, cells(level["board"])):
        if "color" in bucket:
            want(bucket["color"], 0.5 if bucket.get("isHalf") or bucket.get("isLittle") else 1)
        if bucket.get("isMultibox"):
            want(bucket["multiboxColor"])
        for colour in bucket.get("nestedBallTypes", []):
            want(colour)
    for field, colours in (("boxAreas", "nestedBallTypes"), ("boxingBoxes", "nestedBallTypes"), ("elevators", "bucketColors")):
        for record in level["fields"].get(field, []):
            for colour in record.get(colours, []):
                want(colour)
    for letter in "".join(level["groups"]):
        want(COLOURS[letter], -1)
    for colour, count in wanted.items():
        if count:
            print(f"{name}: the way has {abs(count):g} {colour} too {'few' if count > 0 else 'many'}")


def read_drawings(path):
    """The levels of one file in tools/levels, as (place, name, level)."""
    levels = []
    for number, line in enumerate(path.read_text().splitlines(), 1):
        line = line.strip()
        if not line or line[0] == "#":
            continue
        word, _, rest = line.partition(" ")
        if word == "level":
            name, place = rest.split()
            level = dict(board=[], fields={}, buckets=[], band=10, belt="Oval", points=80)
            levels.append((float(place), name, level))
        elif len(word) == 1:
            level["board"].append("".join(line.split()))
        elif word == "way":
            level["groups"] = rest.split()
        elif word == "belt":
            level["belt"], points = rest.split()
            level["points"] = int(points)
        elif word in ("band", "hidden"):
            level[word] = int(rest)
        elif word == "difficulty":
            level[word] = rest
        elif word == "bucket":
            row, column, record = rest.split(" ", 2)
            level["buckets"].append(((int(row), int(column)), json.loads(record)))
        else:
            try:
                value = json.loads(rest)
            except ValueError as error:
                raise SystemExit(f"{path}:{number}: {error}")
            if isinstance(value, dict):
                level["fields"].setdefault(word, []).append(value)      # one more record of that list
            else:
                level["fields"][word] = value
    return levels


def write_catalogue(levels):
    """The order of play and its difficulties, as the game's settings name them."""
    names = ",\n".join(f'        "{name}"' for _, name, _ in levels)
    text = f'// The main levels, in the order of play.\n{{\n    "name": "MainLevels",\n    "levels": [\n{names}\n    ]\n}}\n'
    (FOLDER.parent / "settings" / "MainLevels.json").write_text(text)
    difficulties = json.dumps([level.get("difficulty", "Easy") for _, _, level in levels])
    text = f'// One for each main level; the loop after them takes its own.\n{{ "difficulties": {difficulties}, "loopDifficulties": ["Medium", "Easy", "Hard"] }}\n'
    (FOLDER.parent / "settings" / "DifficultyOrder.json").write_text(text)


def main():
    FOLDER.mkdir(exist_ok=True)
    levels = [(number, f"Level_{number}", level) for number, level in enumerate(LEVELS, 1)]
    for path in sorted(DRAWINGS.glob("*.txt")):
        levels += read_drawings(path)
    levels.sort(key=lambda entry: entry[:2])
    write_catalogue(levels)
    for _, name, level in levels:
        if "groups" in level:
            check_way(name, level)
        write(name, level)
    for number, level in enumerate(LEVELS, 1):
        random.seed(number)
        won = sum(play(level, careless) for _ in range(300)) / 3
        places = cells(level["board"])
        print(f"Level {number:2}: {len(places):2} buckets, {len(set(places.values()))} colours, tapped at random won {won:3.0f} %, "
              f"with some thought {'won' if play(level, thoughtful) else 'LOST'}")


if __name__ == "__main__":
    main()
