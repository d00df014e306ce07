#!/usr/bin/env python3
"""Measures levels of the campaign with the game itself: run it after changing a drawing, then tools/make_levels.py.

Use: tools/measure_levels.py [NAME...]      all of them when none is named
"""
import os
import sys
from concurrent.futures import ThreadPoolExecutor

sys.path.insert(0, os.path.join(os.path.dirname(__file__), "levels"))
import drawings
import measures


def measure(level, known):
    taps = known.taps if known and measures.wins_with(level, "taps " + known.taps) else None
    try:
        taps = taps or measures.play(level, "record")[-1].removeprefix("taps ")
        result = measures.play_blindly(level, measures.Measure(patient_wins=measures.patient_wins(level), taps=taps))
    except measures.PlayFailed as failure:
        raise SystemExit(f"{level.name}: {failure}")
    print(f"{level.place:3} {level.name}: {result.wins} of {result.games} blind games won, {result.difficulty}", flush=True)
    return level.name, result


def main():
    known = measures.read()
    levels = [level for level in drawings.read_all() if (level.name in sys.argv if sys.argv[1:] else level.place)]
    with ThreadPoolExecutor(os.cpu_count()) as pool:
        results = dict(pool.map(lambda level: measure(level, known.get(level.name)), levels))
    measures.write({**measures.read(), **results})


main()
