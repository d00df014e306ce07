"""Reads the drawings of this folder, and turns one into the record of a level file. README.md tells the format."""
import json
from dataclasses import dataclass, field
from pathlib import Path

FOLDER = Path(__file__).resolve().parent
COLOURS = {"R": "Red", "B": "Blue", "G": "Green", "Y": "Yellow", "O": "Orange", "P": "Purple", "K": "Pink",
           "L": "Lightblue", "S": "SeaGreen", "W": "White", "N": "Brown", "V": "Navy", "D": "GreenDark"}
BALLS = 20          # of the belt, for one bucket


@dataclass
class Drawing:
    name: str
    place: int = 0                                  # in the campaign; 0: not part of it
    board: list = field(default_factory=list)       # rows of letters
    belt: str = "Oval"
    points: int = 80
    runs: list = field(default_factory=list)        # (letter, balls), in the order in which they reach the slots
    hidden: list = field(default_factory=list)      # runs of the last arm, counted from its end
    buckets: list = field(default_factory=list)     # (cell, record)
    fields: dict = field(default_factory=dict)
    idea: str = ""                                  # in a player's words
    want: str = ""                                  # how hard an idea is to become

    def text(self):
        lines = [f"level {self.name} {self.place}", *([f"# {self.idea}"] if self.idea else []), *(" ".join(row) for row in self.board),
                 f"belt {self.belt} {self.points}", "balls " + " ".join(f"{letter}{count}" for letter, count in self.runs)]
        lines += ["hidden " + " ".join(map(str, self.hidden))] if self.hidden else []
        lines += [f"bucket {row} {column} {spaced(record)}" for (row, column), record in self.buckets]
        for key, value in self.fields.items():
            are_records = isinstance(value, list) and isinstance(value[0], dict)
            lines += [f"{key} {spaced(one)}" for one in (value if are_records else [value])]
        return "\n".join(lines) + "\n"


def spaced(value):
    return json.dumps(value).replace("{", "{ ").replace("}", " }")


def read_line(level, word, rest):
    if word[0] == "#":
        level.idea = level.idea or (rest if not level.board else "")
    elif word == "want":
        level.want = rest
    elif len(word) == 1:
        level.board.append("".join([word, *rest.split()]))
    elif word == "way":
        level.runs = [(letter, BALLS // 2) for group in rest.split() for _ in range(2) for letter in group]
    elif word == "balls":
        level.runs = [(run[0], int(run[1:])) for run in rest.split()]
    elif word == "belt":
        level.belt, level.points = rest.split()[0], int(rest.split()[1])
    elif word == "hidden":
        level.hidden = [int(run) for run in rest.split()]
    elif word == "bucket":
        row, column, record = rest.split(" ", 2)
        level.buckets.append(((int(row), int(column)), json.loads(record)))
    elif isinstance(value := json.loads(rest), dict):
        level.fields.setdefault(word, []).append(value)     # one more record of that list
    else:
        level.fields[word] = value


def read(path, **defaults):
    levels = []
    for number, line in enumerate(path.read_text().splitlines(), 1):
        word, _, rest = line.strip().partition(" ")
        try:
            if word == "level":
                name, *place = rest.split()
                levels.append(Drawing(name, *map(int, place), **defaults))
            elif word and (levels or word[0] != "#"):
                read_line(levels[-1], word, rest)
        except (ValueError, IndexError) as error:
            raise SystemExit(f"{path}:{number}: {error}")
    return levels


def read_all():
    levels = [level for path in sorted(FOLDER.glob("*.txt")) for level in read(path)]
    return sorted(levels, key=lambda level: (level.place, level.name))


# ---- the record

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
    rest = sum(count for _, count in level.runs) - level.points
    if "TwoArms" in level.belt:
        left = rest // 2 // BALLS * BALLS
        return left, rest - left
    return (rest, 0) if "LeftArm" in level.belt else (0, rest)


def run_records(runs, hidden=()):
    return [dict(BallTypes=COLOURS[letter], ballCount=count, **({"isHidden": True} if len(runs) - at in hidden else {}))
            for at, (letter, count) in enumerate(runs)]


def bucket_records(level):
    """One record a cell; what the drawing says about it comes on top."""
    cells = {(r, c): dict(row=r, column=c, color=COLOURS[letter])
             for r, line in enumerate(level.board) for c, letter in enumerate(line) if letter != "."}
    for cell, record in level.buckets:
        cells.setdefault(cell, dict(row=cell[0], column=cell[1])).update(record)
    return list(cells.values())


def balls_needed(level):
    """By the name of their colour."""
    needed = {}
    for record in bucket_records(level) + [one for value in level.fields.values() if isinstance(value, list)
                                           for one in value if isinstance(one, dict) and "color" not in one]:
        share = BALLS // 2 if record.get("isHalf") or record.get("isLittle") else BALLS
        within = record.get("nestedBallTypes", []) + record.get("bucketColors", []) + [record.get("multiboxColor")]
        for colour, count in [(record.get("color"), share)] + [(colour, BALLS) for colour in within]:
            if colour:
                needed[colour] = needed.get(colour, 0) + count
    return needed


def file_text(level, **more):
    left, right = arms(level)
    main, left_runs, right_runs = split(level.runs, [level.points, left, right])
    record = dict(
        conveyorName=level.belt, buckets=bucket_records(level), conveyorPointsCount=level.points,
        leftConveyorPointsCount=left, rightConveyorPointsCount=right,
        typeCreators=run_records(main[::-1]),       # the last point of the belt comes to the slots first
        leftTypeCreators=run_records(left_runs, () if right_runs else level.hidden),
        rightTypeCreators=run_records(right_runs, level.hidden))
    members = []
    for key, value in {**more, **record, **level.fields}.items():
        if isinstance(value, list) and value and isinstance(value[0], dict):
            members.append(f'    "{key}": [\n' + ",\n".join("        " + spaced(entry) for entry in value) + "\n    ]")
        elif value != []:
            members.append(f'    "{key}": {json.dumps(value)}')
    return "".join("// " + " ".join(row) + "\n" for row in level.board) + "{\n" + ",\n".join(members) + "\n}\n"
