#!/usr/bin/env python3
"""Finds a good order for the levels made of ideas, and writes their places into tools/levels/ideas. Lessons keep theirs.

An element comes after its lesson; the same two elements, the same outline and the same family of ideas stay apart; after a hard
level comes relief, hard ones don't come in a fixed beat, and the whole gets harder from one stretch of fifty to the next.

Use: tools/arrange_levels.py [--keep NAME]... [--dry]      then run tools/search_levels.py, which takes over the places, and
     tools/make_levels.py
"""
import argparse
import math
import os
import random
import re
import sys

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import elements
import ideas
import measures

LAST = 250
STRETCH = 50
WON_BY_STRETCH = [0.88, 0.82, 0.79, 0.76, 0.72]     # by the average player
WON = {"Easy": 0.99, "Medium": 0.84, "Hard": 0.52, "VeryHard": 0.2}     # where nothing is measured yet
FAR = 25                                            # levels between which one may still remind of the other
STEPS = 60000


class Order:
    def __init__(self, kept):
        wanted = [(idea, path.stem) for path in sorted(ideas.FOLDER.glob("*.txt")) for idea in drawings.read(path, belt="")]
        names = {idea.name for idea, _ in wanted}
        measured = measures.read()
        self.at = {place: None for place in range(1, LAST + 1)}
        self.taught, fixed = {}, set()
        for level in [level for level in drawings.read_all() if level.place and level.name not in names] + [idea for idea, _ in wanted]:
            if element := elements.taught_by(level):
                self.taught[element] = level.place
            if level.name not in names:
                fixed.add(level.place)
        self.ideas = [idea for idea, _ in wanted]
        self.family = [family for _, family in wanted]
        self.won = [measured[idea.name].share("average") if idea.name in measured else WON[idea.want] for idea in self.ideas]
        self.elements = [elements.of(idea) for idea in self.ideas]
        self.outline = [ideas.outline(idea) for idea in self.ideas]
        free = [place for place in self.at if place not in fixed]
        for number, idea in enumerate(self.ideas):
            if idea.name in kept or elements.taught_by(idea):
                self.at[idea.place] = number
                free.remove(idea.place)
        loose = sorted(set(range(len(self.ideas))) - set(self.at.values()), key=lambda number: self.ideas[number].place)
        if len(loose) != len(free):
            raise SystemExit(f"{len(loose)} ideas for {len(free)} places")
        self.at.update(zip(free, loose))
        self.free = free

    def share(self, place):
        return 1 if self.at[place] is None else self.won[self.at[place]]

    def alike(self, one, other, apart):
        """How much two levels so near each other disturb."""
        common = len(self.elements[one] & self.elements[other])
        faults = 60 * (common > 1 and apart <= 20) + 60 * (self.outline[one] == self.outline[other])
        faults += {1: 8, 2: 4, 3: 2, 4: 1}.get(apart, 0) * (common > 0)
        return faults + {1: 3, 2: 0.7}.get(apart, 0) * (self.family[one] == self.family[other])

    def at_place(self, place, but=None):
        """Faults of the level there, alone and beside its neighbours."""
        number = self.at[place]
        if number is None:
            return 0
        near = range(max(place - FAR + 1, 1), min(place + FAR, LAST + 1))
        return (100 * sum(place < self.taught[element] for element in self.elements[number])
                + 20 * (place < 20 and self.won[number] < 0.3) + 20 * (place < 13 and self.won[number] < 0.7)
                + sum(self.alike(number, self.at[other], abs(other - place)) for other in near
                      if other not in (place, but) and self.at[other] is not None))

    def rhythm(self, place):
        """Faults in the rise and fall that ends here."""
        now, *before = [self.share(at) for at in range(place, max(place - 8, 0), -1)]
        faults = 0
        if before and now < 0.7:
            faults += 8 * (before[0] < 0.7) + 100 * (len(before) > 1 and max(now, *before[:2]) < 0.6)
            hard = [at for at in range(place, max(place - 22, 0), -1) if self.share(at) < 0.7][:4]
            faults += 3 * (len(hard) == 4 and len({one - other for one, other in zip(hard, hard[1:])}) == 1)
        if before:
            faults += 3 * (before[0] < 0.35 and now < 0.9) + 2 * (before[0] < 0.7 and now < 0.75)
        return faults + 5 * (len(before) > 2 and min(now, *before[:3]) > 0.93) + 4 * (len(before) == 7 and min(now, *before) > 0.7)

    def stretches(self):
        shares = [sum(map(self.share, range(first, first + STRETCH))) / STRETCH for first in range(1, LAST, STRETCH)]
        return sum(4000 * max(abs(share - wanted) - 0.008, 0) ** 1.5 for share, wanted in zip(shares, WON_BY_STRETCH))

    def faults(self, place, other):
        """All that an exchange of the two changes."""
        heard = {at for first in (place, other) for at in range(first, min(first + 8, LAST + 1))}
        return self.at_place(place, other) + self.at_place(other, place) + sum(map(self.rhythm, heard)) + self.stretches()

    def improve(self, chance):
        for step in range(STEPS):
            heat = 6 * (1 - step / STEPS) ** 2 + 0.05
            place, other = chance.sample(self.free, 2)
            before = self.faults(place, other)
            self.at[place], self.at[other] = self.at[other], self.at[place]
            worse = self.faults(place, other) - before
            if worse > 0 and chance.random() >= math.exp(-worse / heat):
                self.at[place], self.at[other] = self.at[other], self.at[place]

    def picture(self):
        marks = ["#" if self.share(place) < 0.35 else "+" if self.share(place) < 0.7 else "." for place in self.at]
        return "\n".join("".join(marks[first:first + STRETCH]) for first in range(0, LAST, STRETCH))

    def write(self):
        """Only the places: the files may have changed meanwhile."""
        places = {self.ideas[number].name: place for place, number in self.at.items() if number is not None}
        for path in ideas.FOLDER.glob("*.txt"):
            path.write_text(re.sub(r"^level (\w+) \d+$", lambda line: f"level {line[1]} {places.get(line[1], 0)}", path.read_text(), flags=re.M))


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--keep", action="append", default=[], metavar="NAME")
    parser.add_argument("--dry", action="store_true")
    options = parser.parse_args()
    order = Order(options.keep)
    order.improve(random.Random(1))
    print(order.picture())
    if not options.dry:
        order.write()


main()
