"""Boards by recipe: an outline, then elements, mostly in mirrored pairs. Colours come last.

A recipe puts its element where there is room, or raises NoRoom. It needn't make sure that the board can be
cleared: the game itself tries that afterwards.
"""

STEPS = {"Forward": (-1, 0), "Back": (1, 0), "Left": (0, -1), "Right": (0, 1)}
KEY_COLOURS = ["Yellow", "Purple", "Red", "Blue"]

# The front row comes first. Each outline has five or six rows.
OUTLINES = [
    "xxxxx xxxxx xxxxx xxxxx .xxx.", ".xxx. xxxxx xxxxx xxxxx .xxx.", "xx.xx xxxxx xxxxx .xxx. ..x..",
    "xxxxx xxxxx .xxx. xxxxx xxxxx", "x.x.x xxxxx xxxxx xxxxx x.x.x", "xxxxx xxxxx xx.xx xxxxx xxxxx",
    "xxxxx xxxxx xxxxx xx.xx xx.xx", ".xxxx. xxxxxx xxxxxx .xxxx. ..xx..", "xx..xx xxxxxx xxxxxx .xxxx. ..xx..",
    "xxxxxx xxxxxx .xxxx. .xxxx. ..xx..", ".xxxx. .xxxx. xxxxxx xxxxxx xx..xx", "xxxxxx xxxxxx xx..xx xxxxxx .xxxx.",
    "xxxxx xxxxx xxxxx xxxxx .xxx. ..x..", "xx.xx xx.xx xxxxx xxxxx xxxxx .xxx.", ".xxx. xxxxx xxxxx xxxxx xxxxx .x.x.",
    "xxxxx .xxx. xxxxx xxxxx .xxx. xxxxx", "xxxxx xxxxx x.x.x xxxxx xxxxx x.x.x", "x.xx.x xxxxxx xxxxxx xxxxxx x.xx.x",
    "xxxxxx xxxxxx xxxxxx xxxxxx .x..x.", ".xxxx. xxxxxx xxxxxx xxxxxx .xxxx. ..xx..",
    "xx..xx xxxxxx xxxxxx xxxxxx .xxxx. ..xx..", "xxxxxx xxxxxx .xxxx. .xxxx. xxxxxx xx..xx",
    ".xxxx. xxxxxx xx..xx xx..xx xxxxxx .xxxx.", "xxxxxx xxxxxx xxxxxx .xxxx. .xxxx. .x..x.",
]


class NoRoom(Exception):
    pass


class Colour:
    """A place for a colour. Buckets that must have the same one share it."""
    letter = None


class Draft:
    def __init__(self, outline, chance):
        rows = outline.split()
        self.chance, self.rows, self.columns = chance, len(rows), len(rows[0])
        self.colours = {(r, c): Colour() for r, row in enumerate(rows) for c, mark in enumerate(row) if mark == "x"}
        self.outline = set(self.colours)
        self.waiting = []           # (colour, cell) of the buckets within elements
        self.taken = set()          # cells that have an element
        self.buckets, self.fields = {}, {}
        self.key_colours = chance.sample(KEY_COLOURS, len(KEY_COLOURS))
        self.last_id = 0

    def is_free(self, cell):
        return cell in self.colours and cell not in self.taken

    def find(self, shape=((0, 0),), rows=(0, 9), mirrored=False, beside=()):
        """Takes free cells in this shape and gives the first, or that and its mirror image. Those beside must be free too."""
        places = sorted(self.colours)
        self.chance.shuffle(places)
        for r, c in places:
            cells = [(r + dr, c + dc) for dr, dc in shape]
            others = [(r + dr, c + dc) for dr, dc in beside]
            if mirrored:
                if any(column >= self.columns // 2 for _, column in cells):
                    continue
                cells += map(self.mirror, list(cells))
                others += map(self.mirror, list(others))
            if rows[0] <= r <= rows[1] and all(map(self.is_free, cells + others)):
                self.taken.update(cells)
                return (r, c)
        raise NoRoom

    def mirror(self, cell):
        return (cell[0], self.columns - 1 - cell[1])

    def pair(self, **where):
        cell = self.find(mirrored=True, **where)
        return [cell, self.mirror(cell)]

    def blocks(self, height, width, rows):
        """The corners of a mirrored pair of rectangles where both fit, else of one."""
        shape = [(r, c) for r in range(height) for c in range(width)]
        try:
            r, c = self.find(shape, rows, mirrored=True)
            return [(r, c), (r, self.columns - width - c)]
        except NoRoom:
            return [self.find(shape, rows)]

    def mark(self, cell, **record):
        self.buckets.setdefault(cell, {}).update(record)

    def add(self, field, cell=None, **record):
        self.fields.setdefault(field, []).append({**(dict(row=cell[0], column=cell[1]) if cell else {}), **record})

    def empty(self, cell):
        del self.colours[cell]
        return cell

    def more(self, cell, least, most):
        colours = [Colour() for _ in range(self.chance.randint(least, most))]
        self.waiting += [(colour, cell) for colour in colours]
        return colours

    def key(self, rows=(0, 2), count=1):
        if not self.key_colours:
            raise NoRoom
        colour = self.key_colours.pop()
        for cell in self.pair(rows=rows) if count == 2 else [self.find(rows=rows)]:
            self.mark(cell, isKey=True, keyColor=colour)
        return colour

    def new_id(self):
        self.last_id += 1
        return self.last_id


def points(cells):
    return [dict(x=r, y=c) for r, c in cells]


def rectangle(corner, height, width):
    return [(corner[0] + r, corner[1] + c) for r in range(height) for c in range(width)]


# ---- on a bucket

def hidden(d):
    for _ in range(d.chance.randint(2, 3)):
        for cell in d.pair(rows=(1, 9)):
            d.mark(cell, isHidden=True)


def lock(d):
    for rows in ((1, 2), (2, 4)):
        d.mark(d.find(rows=rows), isLock=True, lockColor=d.key())


def locks(d):
    d.mark(d.find(rows=(1, 3)), isMultipleLock=True, multipleLockColor=d.key(count=2), multipleLockCount=2)


def ice(d):
    for rows in ((0, 1), (2, 3)):
        for cell in d.pair(rows=rows):
            d.mark(cell, isIce=True, iceCount=200 + 200 * cell[0])


def crate(d):
    for rows in ((0, 1), (2, 3)):
        for cell in d.pair(rows=rows):
            d.mark(cell, isCrate=True, crateCount=2 + 2 * cell[0])


def twins(d, first, second):
    for rows in ((0, 1), (2, 3)):
        r, c = d.find([(0, 0), (0, 1)], rows)
        d.colours[r, c + 1] = d.colours[r, c]
        d.mark((r, c), **first)
        d.mark((r, c + 1), **second)


def half(d):
    twins(d, dict(isHalf=True, halfValue=False), dict(isHalf=True, halfValue=True))


def little(d):
    twins(d, dict(isLittle=True), dict(isLittle=True))


def rope(d):
    for r, c in d.blocks(1, 2, (0, 3)):
        d.add("bucketConnections", fromRow=r, fromColumn=c, toRow=r, toColumn=c + 1)


def multi(d):
    for cell in d.pair(rows=(0, 3)):
        d.mark(cell, isMultibox=True, multiboxColor=d.more(cell, 1, 1)[0])


def toggle(d):
    for rows in ((0, 1), (1, 3)):
        for side, cell in enumerate(d.pair(rows=rows)):
            d.mark(cell, isToggle=True, switchState=bool(side))


def paint(d):
    d.mark(d.find(rows=(0, 2)), isPaint=True, paintCount=d.chance.randint(2, 3))


def switch(d):
    for rows in ((0, 1), (2, 3)):
        number = d.new_id()
        for cell in d.pair(rows=rows):
            d.mark(cell, isSwitchColor=True, switchColorID=number)


def wings(d):
    for cell in d.pair(rows=(1, 9)):
        d.mark(cell, isAvailableBox=True)


def bomb(d):
    cell = d.find(rows=(1, 2))
    d.mark(cell, isBomb=True, bombCount=8 + 4 * cell[0])


def obstacle(d):
    for cell in d.pair(rows=(0, 2)):
        d.mark(cell, isObstacle=True)


def pencil(d):
    way = d.chance.choice(["Left", "Right"])
    d.mark(d.find([(0, STEPS[way][1] * n) for n in (0, -1, 1, 2)], (0, 3)), isPinBucket=True, pinBucketDirection=way)


def hand(d):
    number = d.new_id()
    d.mark(d.find([(0, 0), (1, 0)], (0, 1)), isSendBox=True, sendBoxId=number, sendBoxDirection="Back")
    d.mark(d.find(rows=(2, 9)), isSendBoxTarget=True, sendBoxTargetId=number)


# ---- in place of a bucket

def barrier(d):
    for side, cell in enumerate(d.pair(rows=(0, 2), beside=[(1, 0)])):
        d.add("barriers", d.empty(cell), isToggled=bool(side))


def slider(d):
    for cell in d.pair(rows=(0, 2), beside=[(1, 0)]):
        d.add("rainbowMoves", d.empty(cell))


def compass(d):
    cell = d.find([(0, 0), *STEPS.values()], (1, 3))
    d.add("compasses", d.empty(cell), direction="Forward")


def tunnel(d):
    for cell in d.pair(shape=[(0, 0), (-1, 0)], rows=(1, 9)):
        d.mark(d.empty(cell), tunnelDirection="Forward", nestedBallTypes=d.more((cell[0] - 1, cell[1]), 2, 3))


def chest(d):
    for cell in d.pair(shape=[(0, 0), (-1, 0)], rows=(1, 9)):
        d.add("boxAreas", d.empty(cell), nestedBallTypes=d.more((cell[0] - 1, cell[1]), 2, 2), checkArea=2)


def glove(d):
    cell = d.find(rows=(1, 3), beside=[(-1, 0), (0, -1), (0, 1)])
    d.add("boxingBoxes", d.empty(cell), nestedBallTypes=d.more(cell, 3, 4))


def candy(d):
    way = d.chance.choice(["Left", "Right"])
    cell = d.find([(0, STEPS[way][1] * n) for n in range(4)], (1, 3))
    d.add("candyBoxes", d.empty(cell), direction=way, candyNumber=3)


def pin(d):
    way = d.chance.choice(["Left", "Right"])
    step = STEPS[way][1]
    r, c = d.find([(0, 0), (0, step), (0, -step)], (1, 3))
    d.empty((r, c + step))
    d.add("pins", d.empty((r, c)), direction=way, pinNumber=1)


# ---- over buckets

def arrow(d):
    for rows in ((0, 1), (1, 3)):
        for cell, way in zip(d.pair(rows=rows, beside=[(0, -1)]), ("Left", "Right")):
            d.add("arrowBoxes", cell, direction=way)


def light(d):
    number = d.new_id()
    for cell in d.pair(shape=[(0, 0), (-1, 0)], rows=(1, 3)):
        d.add("lights", cell, groupId=number, watchMask=1)


def cage(d):
    r, c = d.find(rectangle((0, 0), 2, 2), (0, 2))
    d.add("cages", (r, c), path=points([(r + 1, c), (r + 1, c + 1), (r, c + 1)]))


def ring(d):
    r, c = d.find([(0, 0), (-1, -1), (-1, 1)], (1, 3))
    d.add("chainBoxes", ringRow=r, ringColumn=c, linkedPositions=points([(r - 1, c - 1), (r - 1, c + 1)]))


def chain(d):
    r, c = d.find(rectangle((0, 0), 1, 3), (1, 3))
    d.add("chains", positions=points([(r, c), (r, c + 2)]), groupBallType=d.key(rows=(0, r)), chainSpacing=0.57)


def curtain(d):
    height = d.chance.randint(1, 2)
    for side, corner in enumerate(d.blocks(height, 2, (1, 3))):
        d.add("curtains", positions=points(rectangle(corner, height, 2)), count=2 + 2 * corner[0] + 2 * side)


def planks(d):
    d.add("boxCrates", d.find(rectangle((0, 0), 2, 2), (1, 3)))


def counter(d):
    for side, corner in enumerate(d.blocks(2, 2, (1, 3))):
        d.add("numberBoxes", corner, number=2 + 2 * corner[0] + 2 * side)


def jelly(d):
    corner = d.find(rectangle((0, 0), 2, 2), (1, 3))
    first, second = d.find(rows=(0, 1)), d.find(rows=(0, 2))
    d.colours[second] = d.colours[first]
    d.add("colorBoxes", corner, color=d.colours[first], count=2)


# ---- under buckets

def carrier(d):
    length = d.chance.randint(3, 4)
    for r, c in d.pair(shape=rectangle((0, 0), length, 1), rows=(0, 1)):
        for row in range(r + 1, r + length):
            d.add("carriers", (row, c), direction="Forward")


def loop(d):
    for r, c in d.blocks(2, 2, (0, 2)):
        for cell, way in zip([(r, c), (r, c + 1), (r + 1, c + 1), (r + 1, c)], ("Right", "Back", "Left", "Forward")):
            d.add("directions", cell, direction=way)


def lift(d):
    height = d.chance.randint(1, 2)
    cells = rectangle(d.find(rectangle((0, 0), height, 2), (0, 2)), height, 2)
    d.add("elevators", positions=points(cells), width=2, height=height, bucketColors=d.more(cells[-1], len(cells), len(cells)))


# By the name of their lesson.
RECIPES = {recipe.__name__.capitalize(): recipe for recipe in (
    arrow, barrier, bomb, cage, candy, carrier, chain, chest, compass, counter, crate, curtain, glove, half, hand, hidden,
    ice, jelly, lift, light, little, lock, locks, loop, multi, obstacle, paint, pencil, pin, planks, ring, rope, slider,
    switch, toggle, tunnel, wings)}
# These keep colours secret. A level that needs a look ahead has none of them.
SECRETIVE = {"Chest", "Counter", "Crate", "Curtain", "Glove", "Hand", "Hidden", "Ice", "Jelly", "Lift", "Planks", "Tunnel"}
