"""A wall that fills the view in one colour, and what tests do with it."""
import json
import os
import time

import PyKelo

STAGE = os.environ["KELO_STAGE"]
LIBRARIES = [f"{STAGE}/../test_plugins/host_test_plugins.so", f"{STAGE}/keloplugins/kelo_GeomStaticMesh.so",
             f"{STAGE}/keloplugins/kelo_OrlithNode.so"]


def wall(color=(0.25, 0.5, 0.75), microseconds=0, **image):
    far = 1000
    return {"kelo_scene": 1, "plugins": [
        {"type": "TestImage", "name": "/image", "params": image},
        {"type": "GeomStaticMesh", "name": "/mesh", "params": {
            "vertices": {"vectors": [-far, -far, -5, far, -far, -5, far, far, -5, -far, far, -5]},
            "faces": {"ints": [0, 1, 2, 0, 2, 3]}}},
        {"type": "TestPaint", "name": "/paint", "params": {"color": color, "microseconds": microseconds}},
        {"type": "OrlithNode", "name": "/node", "params": {
            "geometry": {"plugin": "/mesh"}, "material": {"plugin": "/paint"}}}]}


def write_scene(path, **settings):
    with open(path, "w") as file:
        json.dump(wall(**settings), file)
    return path


class Log(PyKelo.SimplifiedProgressCallback):
    def __init__(self):
        super().__init__()
        self.lines = []

    def WriteLine(self, text):
        self.lines.append(text)


def new_renderer():
    assert PyKelo.init_kelo("")
    renderer = PyKelo.BasicKeloRenderer()
    for library in LIBRARIES:
        assert renderer.load_library(library), library
    renderer.setup_kfb(None)
    return renderer


def wait_for(condition, seconds=60):
    end = time.time() + seconds
    while not condition():
        assert time.time() < end, "it takes too long"
        time.sleep(0.002)
