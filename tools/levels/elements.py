"""Which elements a level has, by the names of their lessons."""

ON_BOXES = {"isHidden": "Hidden", "isLock": "Lock", "isMultipleLock": "Locks", "isIce": "Ice", "isCrate": "Crate", "isHalf": "Half",
            "isLittle": "Little", "isMultibox": "Multi", "isToggle": "Toggle", "isPaint": "Paint", "isSwitchColor": "Switch",
            "isAvailableBox": "Wings", "isBomb": "Bomb", "isObstacle": "Obstacle", "isPinBucket": "Pencil", "isSendBox": "Hand",
            "tunnelDirection": "Tunnel"}
ON_BOARD = {"bucketConnections": "Rope", "barriers": "Barrier", "rainbowMoves": "Slider", "compasses": "Compass", "boxAreas": "Chest",
            "boxingBoxes": "Glove", "candyBoxes": "Candy", "pins": "Pin", "arrowBoxes": "Arrow", "lights": "Light", "cages": "Cage",
            "chainBoxes": "Ring", "chains": "Chain", "curtains": "Curtain", "boxCrates": "Planks", "numberBoxes": "Counter",
            "colorBoxes": "Jelly", "carriers": "Carrier", "directions": "Loop", "elevators": "Lift"}
ALL = {*ON_BOXES.values(), *ON_BOARD.values()}


def of(level):
    found = {name for _, record in level.buckets for key, name in ON_BOXES.items() if record.get(key)}
    return found | {name for key, name in ON_BOARD.items() if level.fields.get(key)}


def taught_by(level):
    """The element whose lesson this level is, if it is one."""
    name = level.name.removesuffix("_1")
    return name if level.name.endswith("_1") and name in ALL else None
