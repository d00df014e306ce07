#!/usr/bin/env python3
"""Writes the authored levels of content/levels from small drawings.

A level is drawn as its board, one letter a bucket, the row next to the slots first. The balls
follow from it: each bucket gets 20, in the order of a good way through the board, woven into
bands. What the main belt can't hold waits on the side arms. A quick model of the game then plays
each level many times, so that one can see how forgiving it is.

Use: tools/make_levels.py            write all levels and tell how hard they are
"""
import json
import pathlib
import random

COLOURS = {"R": "Red", "B": "Blue", "G": "Green", "Y": "Yellow", "O": "Orange", "P": "Purple",
           "K": "Pink", "L": "Lightblue", "S": "SeaGreen", "W": "White"}
BALLS = 20          # of the belt, for one bucket
SLOTS = 4
FOLDER = pathlib.Path(__file__).resolve().parent.parent / "content" / "levels"

# board; belt; points of the belt; way: how the balls expect the player to go; band: balls of one colour in a row;
# weave: buckets whose bands alternate; hidden: runs at the end of the last arm that keep their colour secret
LEVELS = [
    dict(board=["RB", "BR"], belt="Oval", points=80, way="rows", band=20, weave=2),
    dict(board=["RYR", "YBY"], belt="Oval_Long_120", points=120, way="rows", band=20, weave=3),
    dict(board=["GBG", "BYB", ".Y."], belt="OvalRightArm", points=80, way="rows", band=10, weave=2),
    dict(board=["OPO", "PLP", "OKO"], belt="OvalRightArm", points=80, way="middle", band=10, weave=2),
    dict(board=["K.K", "KGK", "BGB", ".Y."], belt="OvalLeftArm", points=80, way="left", band=10, weave=2, hidden=1),
    dict(board=["RYYR", "YGGY", "PBBP"], belt="OvalTwoArms", points=80, way="rows", band=10, weave=2),
    dict(board=["B.O.B", "ROYOR", ".BKB.", "..P.."], belt="OvalTwoArms", points=80, way="sides", band=10, weave=2),
    dict(board=["PKLKP", "KLYLK", ".GYG.", "..R.."], belt="OvalTwoArms", points=80, way="sides", band=10, weave=2, hidden=2),
    dict(board=["RR.RR", "RKWKR", ".BYB.", "..G.."], belt="OvalTwoArms", points=80, way="middle", band=10, weave=2, difficulty="Medium"),
    dict(board=["ROYOR", "OGBGO", "YBPBY", ".GKG."], belt="OvalTwoArms", points=80, way="middle", band=10, weave=3, hidden=2, difficulty="Hard"),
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
    way, runs = good_way(level), []
    for first in range(0, len(way), level["weave"]):
        group = way[first:first + level["weave"]]
        for _ in range(BALLS // level["band"]):
            runs += [(colour, level["band"]) for colour in group]
    return runs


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
    rest = len(cells(level["board"])) * BALLS - level["points"]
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


def write(number, level):
    places = cells(level["board"])
    left, right = arms(level)
    main, left_runs, right_runs = split(balls(level), [level["points"], left, right])
    hidden = level.get("hidden", 0)
    last = right_runs or left_runs
    data = dict(
        difficulty=level.get("difficulty", "Easy"),
        conveyorName=level["belt"],
        buckets=[dict(row=r, column=c, color=COLOURS[letter]) for (r, c), letter in places.items()],
        conveyorPointsCount=level["points"],
        leftConveyorPointsCount=left,
        rightConveyorPointsCount=right,
        typeCreators=records(main[::-1]),       # the last point of the belt comes to the slots first
        leftTypeCreators=records(left_runs, hidden_runs(left_runs, hidden if last is left_runs else 0)),
        rightTypeCreators=records(right_runs, hidden_runs(right_runs, hidden if last is right_runs else 0)),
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
    (FOLDER / f"Level_{number}.json").write_text("\n".join(lines) + "\n}\n")


def write_catalogue():
    """The order of play, as the game's settings name it."""
    names = ",\n".join(f'        "Level_{number}"' for number in range(1, len(LEVELS) + 1))
    text = f'// The main levels, in the order of play.\n{{\n    "name": "MainLevels",\n    "levels": [\n{names}\n    ]\n}}\n'
    (FOLDER.parent / "settings" / "MainLevels.json").write_text(text)


def main():
    FOLDER.mkdir(exist_ok=True)
    write_catalogue()
    for number, level in enumerate(LEVELS, 1):
        write(number, level)
        random.seed(number)
        won = sum(play(level, careless) for _ in range(300)) / 3
        places = cells(level["board"])
        print(f"Level {number:2}: {len(places):2} buckets, {len(set(places.values()))} colours, tapped at random won {won:3.0f} %, "
              f"with some thought {'won' if play(level, thoughtful) else 'LOST'}")


if __name__ == "__main__":
    main()
