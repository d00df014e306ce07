#!/usr/bin/env python3
"""Fills the places of the campaign that no drawing has, and adds what it finds to tools/levels/Campaign.txt.

For each place it drafts a board by recipe, colours it along a way, lets the game follow that way, deals the balls along that way and
lets the game measure the result; it goes on until the level is as hard as the place asks.

Use: tools/search_levels.py [PLACE...]      named places are searched anew; then run tools/make_levels.py
"""
import itertools
import os
import random
import sys
from concurrent.futures import ThreadPoolExecutor, as_completed
from dataclasses import dataclass

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import measures
import recipes
import sketch

LEVEL_COUNT = 250
CAMPAIGN = drawings.FOLDER / "Campaign.txt"
BELTS = ["OvalTwoArms", "BoxTwoArms", "OvalTwoArms", "HexTwoArms", "FanTwoArms"]
# A level takes the first few colours of one palette; none of them has two that can be confused.
PALETTES = ["RBYGPWND", "KLYGVOND", "GOBWPYND", "LRYVGKWN", "YPGRLDWV", "OVSKYLNW", "BKGYRWVD", "WRVGOLPN"]
# The share of blind wins that the sketch is asked for at the first try.
FIRST_SHARES = {"Easy": 0.3, "Medium": 0.08, "Hard": 0, "VeryHard": 0}
MOST_TRIES = 40
LETTERS = {name: letter for letter, name in drawings.COLOURS.items()}


@dataclass
class Wish:
    place: int
    difficulty: str
    elements: list


def difficulty_at(place):
    """A saw-tooth that rises: a breather after each hard level, and ever fewer easy ones before the next."""
    if place % 5 == 0:
        return "VeryHard" if place % 20 == 0 else "Hard"
    return "Medium" if place % 5 >= (4 if place < 50 else 3 if place < 150 else 2) else "Easy"


def wishes(drawn):
    """What each free place should hold. An element is practised at once, and again soon; the rest take turns."""
    last_used, newest, taught_at = {}, None, 0
    for place in range(1, LEVEL_COUNT + 1):
        if place in drawn:
            if (element := drawn[place].name.removesuffix("_1")) in recipes.RECIPES:
                newest, taught_at, last_used[element] = element, place, place
            continue
        difficulty = difficulty_at(place)
        elements = [newest] if newest and place - taught_at in (1, 2, 4) else []
        count = 1 if place - taught_at == 1 else 1 + (place > 30) + (place > 100 and difficulty != "Easy")
        elements = (elements + [name for name in sorted(last_used, key=last_used.get) if name not in elements])
        elements = [name for name in elements if difficulty != "VeryHard" or name not in recipes.SECRETIVE][:count]
        last_used.update(dict.fromkeys(elements, place))
        yield Wish(place, difficulty, elements)


def draft(wish, chance):
    # Early and easy levels keep to the smaller outlines.
    most = 12 if wish.place < 40 else 19 if wish.difficulty == "Easy" else len(recipes.OUTLINES)
    least = 7 if wish.difficulty.endswith("Hard") else 0
    while True:
        board = recipes.Draft(chance.choice(recipes.OUTLINES[least:most]), chance)
        try:
            for element in chance.sample(wish.elements, len(wish.elements)):
                recipes.RECIPES[element](board)
            return board
        except recipes.NoRoom:
            pass


def paint(board, way, letters, mingling, chance):
    """Colours the buckets along the way, one colour after the other. The less they mingle and the deeper the way digs,
    the more of what lies in front isn't wanted yet."""
    turns = {board.colours[cell]: at for at, cell in enumerate(way) if cell in board.colours}
    turns.update({colour: way.index(cell) + 1 for colour, cell in board.waiting})
    turns = {colour: at + chance.uniform(0, mingling) for colour, at in turns.items()}
    for at, colour in enumerate(sorted(turns, key=turns.get)):
        colour.letter = letters[at * len(letters) // len(turns)]


def likely_board(wish, share, chance):
    """A coloured board and its way, whose sketch is won blindly about so often."""
    count = min(5 + (wish.place > 25) + (wish.place > 90) + wish.difficulty.endswith("Hard"), 8)
    letters = PALETTES[wish.place // 3 % len(PALETTES)][:count]
    for tries in itertools.count():
        board = draft(wish, chance)
        way = sketch.way_through(board.outline, chance.uniform(-1.5, 0.5) + 2 * (1 - share) ** 4, chance)
        paint(board, way, chance.sample(letters, count), chance.uniform(8, 30), chance)
        plain = {cell: board.colours[cell].letter if cell in board.colours else letters[0] for cell in way}
        bands = [letter for letter, _ in deal([(plain[cell], 20) for cell in way], chance)]
        if sketch.patient_wins(plain, bands) == (wish.difficulty == "VeryHard"):
            continue
        if abs(sketch.blind_share(plain, bands, chance) - share) <= 0.02 + 0.2 * share + 0.003 * tries:
            return board, way


def named(value):
    if isinstance(value, dict):
        return {key: named(each) for key, each in value.items()}
    if isinstance(value, list):
        return [named(each) for each in value]
    return drawings.COLOURS[value.letter] if isinstance(value, recipes.Colour) else value


def drawing_of(wish, board):
    level = drawings.Drawing(f"Mixed_{wish.place}", wish.place, belt=BELTS[wish.place // 2 % len(BELTS)])
    level.board = ["".join(board.colours[r, c].letter if (r, c) in board.colours else "." for c in range(board.columns))
                   for r in range(board.rows)]
    level.buckets = [(cell, named(record)) for cell, record in sorted(board.buckets.items())]
    level.fields = named(board.fields)
    level.runs = [(LETTERS[name], count) for name, count in drawings.balls_needed(level).items()]
    return level


def deal(needs, chance):
    """The balls in the order in which the way needs them, woven in bands of ten."""
    bands = [(at + 1.6 * band + chance.random(), letter) for at, (letter, count) in enumerate(needs) for band in range(count // 10)]
    return [(letter, 10) for _, letter in sorted(bands)]


def misses(wish, measure):
    """Above 0: too easy for its place, whatever the games to come; below 0: too hard."""
    if measure.wins > measures.MOST_WINS[wish.difficulty] or measure.wins > 0.65 * measure.games:
        return 1
    if wish.difficulty == "Easy":
        return -(measure.games >= 16 and measure.wins <= measure.games // 8)
    return -(wish.difficulty == "Medium" and measure.games >= 32 and measure.wins == 0)


def attempt(wish, share, chance):
    """(level, measure); else above 0 when it was too easy, below 0 when too hard."""
    board, way = likely_board(wish, share, chance)
    level = drawing_of(wish, board)
    total = sum(count for _, count in level.runs)
    taps, balls = measures.play(level, "explore " + " ".join(f"{row},{column}" for row, column in way))[-2:]
    needs = [(LETTERS[run.split(":")[0]], int(run.split(":")[1])) for run in balls.split()[1:]]
    level.runs = deal(needs, chance)
    if sum(count for _, count in level.runs) != total:
        raise measures.PlayFailed(f"the way needs other balls than the board: {balls}")
    measure = measures.Measure(patient_wins=measures.patient_wins(level), taps=taps.removeprefix("taps "))
    if measure.patient_wins == (wish.difficulty == "VeryHard"):
        return 0
    measures.play_blindly(level, measure, lambda so_far: misses(wish, so_far))
    if miss := misses(wish, measure):
        return miss
    measures.play(level, taps)
    return level, measure


def search(wish, seed):
    chance = random.Random(f"{wish.place} {seed}")
    share = FIRST_SHARES[wish.difficulty]
    failures = []
    for tries in range(1, MOST_TRIES + 1):
        try:
            result = attempt(wish, share, chance)
        except measures.PlayFailed as failure:
            result = 0
            failures.append(str(failure).partition("\n")[0][-50:])
        if isinstance(result, tuple):
            print(f"{wish}: {result[1].wins} of {result[1].games} at share {share:.2f}, try {tries}; {failures}", flush=True)
            return result
        failures.append(result)
        share = min(max(share - 0.08 * result, 0), 0.9)
    print(f"{wish}: nothing found; {failures}", flush=True)


def main():
    anew = set(map(int, sys.argv[1:]))
    found = {level.place: level for level in drawings.read(CAMPAIGN)}
    drawn = {level.place: level for level in drawings.read_all() if level.place not in found}
    due = [wish for wish in wishes(drawn) if (wish.place in anew if anew else wish.place not in found)]
    with ThreadPoolExecutor(os.cpu_count()) as pool:
        seeds = {wish.place: found[wish.place].text() if wish.place in found else "" for wish in due}
        for search_done in as_completed([pool.submit(search, wish, seeds[wish.place]) for wish in due]):
            if result := search_done.result():
                level, measure = result
                found[level.place] = level
                measures.write({**measures.read(), level.name: measure})
                CAMPAIGN.write_text("# Found by tools/search_levels.py. Measure a level again after changing it.\n\n" +
                                    "\n".join(found[place].text() for place in sorted(found)))


main()
