"""Renders small scenes with any engine, and tells whether two pictures are the same but for their noise."""
import math
import os
import tempfile
import time

import PyKelo

STAGE = os.environ["KELO_STAGE"]
BUCKETS, PROCESSOR, OPENCL, OPENCL_MULTI_KERNEL, CUDA = 0, 1, 3, 4, 5  # modes of the host
BLOCK = 8
WARNING = 19998

folder = tempfile.TemporaryDirectory()
os.environ["XDG_CONFIG_HOME"] = folder.name


def path(name):
    return os.path.join(folder.name, name)


class Log(PyKelo.SimplifiedProgressCallback):
    def __init__(self):
        super().__init__()
        self.problems, self.lines = [], []

    def WriteMessage(self, level, text):
        (self.problems if level <= WARNING else self.lines).append(text.strip())


def wait_for(condition, seconds=120):
    end = time.time() + seconds
    while not condition():
        assert time.time() < end, "it takes too long"
        time.sleep(0.005)


class Render:
    def __init__(self, scene, engine, interactive=False, by_servers=False):
        assert PyKelo.init_kelo("")
        self.renderer, self.log = PyKelo.BasicKeloRenderer(), Log()
        assert self.renderer.load_library(f"{STAGE}/keloplugins/kelo_*.so")
        self.renderer.setup_kfb(None)
        self.renderer.set_progress_callback(self.log)
        self.read(scene)
        self.choose(engine, interactive, by_servers)

    def choose(self, engine, interactive=False, by_servers=False):
        """For one render: the engine goes with its scene."""
        if engine != BUCKETS:
            self.renderer.setup_rt_engine(None)
            self.renderer.configureInteractive(interactive)
            self.renderer.set_rt_engine_mode(engine, by_servers)
            self.renderer.set_rt_params(0, 0, 0)

    def read(self, scene):
        scene.write(path("scene.klscene"))
        assert self.renderer.readKLScene(path("scene.klscene"), self.log) and not self.log.problems, self.log.problems

    def picture(self):
        """Rows of (red, green, blue, alpha), as the frame buffer has them now."""
        picture = self.try_picture()
        assert picture, "there is no picture yet"
        return picture

    def try_picture(self):
        """None while nothing has formed."""
        known = len(self.log.problems)
        if not self.renderer.save_kfb_image(path("picture.exr")):
            del self.log.problems[known:]
            return None
        PyKelo.initBitmapWrapper()
        bitmap = PyKelo.BitmapWrapper()
        assert bitmap.load(path("picture.exr"))
        pixels = [[bitmap.getColor(x, y) for x in range(bitmap.getWidth())] for y in range(bitmap.getHeight())]
        return [[(p.color.r, p.color.g, p.color.b, p.alpha) for p in row] for row in pixels]

    def finish(self, expected=None):
        """expected: a part of the only messages that there may be."""
        wait_for(self.renderer.is_render_finished)
        problems = [text for text in self.log.problems if not expected or expected not in text]
        assert not problems, problems
        return self.picture()


def render(scene, engine):
    """With as many samples as the scene's image sampler has, and its depths."""
    run = Render(scene, engine)
    run.renderer.render()
    return run.finish()


def blocks(picture):
    """For each block and channel: (x, y, channel), and its values."""
    for y in range(0, len(picture), BLOCK):
        for x in range(0, len(picture[0]), BLOCK):
            pixels = [pixel for row in picture[y:y + BLOCK] for pixel in row[x:x + BLOCK]]
            for channel in range(4):
                yield (x, y, "rgba"[channel]), [pixel[channel] for pixel in pixels]


def mean(values):
    return sum(values) / len(values)


def disagreements(picture, reference, errors=4, share=0.01):
    """The blocks, and the whole picture's channels, whose means are further apart than so many standard errors
    and that share of the reference."""
    assert (len(picture), len(picture[0])) == (len(reference), len(reference[0]))
    parts = [(place, a, b) for (place, a), (_, b) in zip(blocks(picture), blocks(reference))]
    column = lambda rows, channel: [pixel[channel] for row in rows for pixel in row]
    parts += [(("whole", name), column(picture, i), column(reference, i)) for i, name in enumerate("rgba")]
    found = []
    for place, a, b in parts:
        differences = [p - q for p, q in zip(a, b)]
        offset = mean(differences)
        error = math.sqrt(mean([(d - offset) ** 2 for d in differences]) / (len(a) - 1))
        if not abs(offset) <= errors * error + share * abs(mean(b)) + 1e-4:
            found.append(f"{place}: {mean(a):.4f} instead of {mean(b):.4f} +- {error:.4f}")
    return found
