"""A rough model of the game without elements. It only spares the real game the boards that have no chance."""

SLOTS, BANDS_ON_BELT = 4, 8         # a band is ten balls, half a bucket


def free(left, cells):
    """Buckets with a way to the front over cells that were left before; walls never open."""
    edge = [cell for cell in cells if cell[0] == 0]
    seen, result = set(edge), []
    while edge:
        r, c = cell = edge.pop()
        if cell in left:
            result.append(cell)
            continue
        for step in ((r + 1, c), (r - 1, c), (r, c + 1), (r, c - 1)):
            if step in cells and step not in seen:
                seen.add(step)
                edge.append(step)
    return result


def way_through(cells, depth, chance):
    """An order in which the cells can be cleared. Above 0 it digs into the board, below 0 it takes row after row."""
    left, way = set(cells), []
    while left:
        way.append(max(free(left, cells), key=lambda cell: depth * cell[0] + chance.uniform(0, 2)))
        left.remove(way[-1])
    return way


def wins(board, bands, choose, is_hasty):
    left, slots = set(board), []
    belt, queue = bands[:BANDS_ON_BELT], bands[BANDS_ON_BELT:]
    while left or slots:
        if left and len(slots) < SLOTS:
            cell = choose(free(left, board), belt, slots)
            left.remove(cell)
            slots.append([board[cell], 2])
            if is_hasty and len(slots) < SLOTS:
                continue
        elif not any(colour in belt for colour, _ in slots):
            return False
        while slot := next((slot for slot in slots if slot[0] in belt), None):
            belt.remove(slot[0])
            belt, queue = belt + queue[:1], queue[1:]
            slot[1] -= 1
            if not slot[1]:
                slots.remove(slot)
    return True


def blind_share(board, bands, chance, games=24):
    return sum(wins(board, bands, lambda cells, *_: chance.choice(cells), True) for _ in range(games)) / games


def patient_wins(board, bands):
    def best(cells, belt, slots):
        return max(sorted(cells), key=lambda cell: belt.count(board[cell]) - sum(due for colour, due in slots if colour == board[cell]))
    return wins(board, bands, best, False)
