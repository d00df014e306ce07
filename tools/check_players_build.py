#!/usr/bin/env python3
"""Fails when a program for players holds anything that is for testers, or one for testers lacks it.
Use: tools/check_players_build.py PROGRAM ON|OFF      (whether it is a development build)
"""
import sys
from pathlib import Path

FOR_TESTERS = {
    b"ImGui": "the testers' window",
    b"DebuggerPageI": "its pages, with their cheats",
    b"StandInBackend": "the account's stand-in server",
}

program, is_development = Path(sys.argv[1]).read_bytes(), sys.argv[2] == "ON"
wrong = [what for word, what in FOR_TESTERS.items() if (word in program) != is_development]
for what in wrong:
    print(f"{sys.argv[1]} {'lacks' if is_development else 'holds'} {what}")
sys.exit(bool(wrong))
