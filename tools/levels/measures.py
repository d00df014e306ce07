"""Lets the game play a level, and keeps what came of it in Measured.tsv."""
import os
import subprocess
import tempfile
from dataclasses import dataclass
from pathlib import Path

import drawings

ROOT = drawings.FOLDER.parent.parent
FILE = drawings.FOLDER / "Measured.tsv"
PROGRAM = os.environ.get("ZUBRIK_PLAY", ROOT / "build" / "dev" / "zubrik_play")
GAMES, MORE_GAMES = 40, 80          # the latter where none of the former was won
# The most blind wins of 40 for each difficulty. They lie well below the promised 60 %, 25 % and 5 %, so that other
# seeds keep the promise too.
MOST_WINS = {"VeryHard": 0, "Hard": 0, "Medium": 5, "Easy": 17}


@dataclass
class Measure:
    wins: int = 0                   # of a player who taps blindly
    games: int = 0
    patient_wins: bool = True       # one who takes the best colour without looking ahead
    taps: str = ""                  # a solution

    @property
    def difficulty(self):
        if self.wins == 0:
            return "Hard" if self.patient_wins else "VeryHard"
        return "Medium" if self.wins <= MOST_WINS["Medium"] else "Easy"


def read():
    rows = [line.split("\t") for line in FILE.read_text().splitlines()[1:]] if FILE.exists() else []
    return {name: Measure(int(wins), int(games), patient == "wins", taps) for name, wins, games, patient, taps in rows}


def write(measures):
    rows = [f"{name}\t{m.wins}\t{m.games}\t{'wins' if m.patient_wins else 'loses'}\t{m.taps}\n" for name, m in sorted(measures.items())]
    FILE.write_text("level\tblind wins\tof games\tpatient player\ta solution\n" + "".join(rows))


def start(level, seed=1):
    """The lines of a play that begin a level, as a player meets it who has seen its tutorial."""
    return f'fresh\nseed {seed}\nset "Passed1" 0\nlevel {level}\n'


class PlayFailed(Exception):
    pass


def play(level, lines, seeds=(1,)):
    """What the game prints when it plays these lines on the level, once for each seed."""
    with tempfile.TemporaryDirectory() as folder:
        (Path(folder) / "level.json").write_text(drawings.file_text(level))
        script = Path(folder) / "level.play"
        script.write_text("".join(start("level.json", seed) + lines + "\n" for seed in seeds))
        result = subprocess.run([PROGRAM, "--script", script], capture_output=True, text=True, cwd=ROOT)
    if result.returncode:
        raise PlayFailed(result.stderr[result.stderr.find("level.play:"):])
    return result.stdout.splitlines()


def wins_with(level, lines):
    try:
        play(level, lines + "\nexpect won")
        return True
    except PlayFailed:
        return False


def patient_wins(level):
    return wins_with(level, "solve within 400")


def play_blindly(level, measure, is_settled=lambda measure: False):
    """Adds to the measure until it has all its games, or until more of them can't change the verdict."""
    while measure.games < (GAMES if measure.wins else MORE_GAMES) and not is_settled(measure):
        seeds = range(measure.games + 1, measure.games + 9)
        measure.wins += play(level, "random 400\nprint won", seeds).count("yes")
        measure.games += len(seeds)
    return measure
