#!/usr/bin/python3
"""Writes the bitmaps of the house. Each repeats after a metre."""

import os
import random
import sys

os.chdir(os.path.dirname(os.path.abspath(__file__)))
sys.path.insert(0, "..")
from scenekit import Noise, write_png

SIZE, ROWS, COLUMNS, JOINT = 336, 12, 4, 0.006


def brick_at(x, y):
    """Which brick, and how much of it there is: 0 in a joint, 1 on its face."""
    u, v = x / SIZE, y / SIZE
    row = int(v * ROWS)
    along = (u * COLUMNS + row % 2 / 2) % COLUMNS
    to_edge = min((0.5 - abs(along % 1 - 0.5)) / COLUMNS, (0.5 - abs(v * ROWS % 1 - 0.5)) / ROWS)
    return (row, int(along)), max(0, min(1, (to_edge - JOINT) / 0.004 + 0.5))


def bricks():
    rng, grain = random.Random(3), Noise(1, 90, 90)
    firing = {(row, column): rng.triangular(0.7, 1.15, 1) for row in range(ROWS) for column in range(COLUMNS)}

    def color(x, y):
        brick, share = brick_at(x, y)
        shade = firing[brick] * (1 + 0.07 * grain(x / SIZE, y / SIZE))
        return [mortar + share * (clay * shade - mortar) for clay, mortar in zip((176, 92, 64), (196, 188, 172))]

    write_png("brick.png", SIZE, SIZE, color)
    write_png("brick_bump.png", SIZE, SIZE, lambda x, y: [20 + brick_at(x, y)[1] * (200 + 20 * grain(x / SIZE, y / SIZE))] * 3)


bricks()
