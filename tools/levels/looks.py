"""What a level looks like beyond its board: its ground and where the camera stands."""

GROUNDS = ["Default", "Green", "Lilac", "Dark", "Pink", "Yellow", "Purple", "Grey", "Brown"]
LEVELS_A_GROUND = 7
HARD_GROUNDS = ["SuperHard", "Lilac", "Green", "Hard", "Dark", "Yellow", "Purple", "Default", "Pink", "Brown", "Grey"]


def ground_of(place, difficulty):
    """The ground changes every few levels. A hard one stands out from those around it."""
    usual = GROUNDS[(place - 1) // LEVELS_A_GROUND % len(GROUNDS)]
    if not difficulty.endswith("Hard"):
        return usual
    return next(ground for ground in HARD_GROUNDS[place % len(HARD_GROUNDS):] + HARD_GROUNDS if ground != usual)


def camera_for(rows):
    """A small board stands in the middle of the free height: the camera moves along its own upward axis."""
    shift = 0.33 * (5 - rows)
    return [0, round(11.44 + 0.643 * shift, 2), round(-7.51 + 0.766 * shift, 2)]


def look_of(level, difficulty):
    look = dict(difficulty=difficulty, groundColor=ground_of(level.place, difficulty))
    if len(level.board) < 5:
        look["cameraPosition"] = camera_for(len(level.board))
    return look
