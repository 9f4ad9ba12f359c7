"""Renders on devices: OpenCL's on the processor, and those of the tests' own CUDA driver."""
import ctypes
import os
import re
import subprocess
import sys
import unittest

import pictures
import scenes

BUILD = os.environ["KELO_GPU_BUILD"]
WHOLE_TABLE = "KELO_WHOLE_TABLE" in os.environ  # also the rows that each take seconds to compile
os.makedirs(os.environ["POCL_CACHE_DIR"], exist_ok=True)
os.environ["TMPDIR"] = os.environ["POCL_CACHE_DIR"]  # for the cache of programs
os.environ.pop("KELO_OPENCL_PLATFORMS_x86", None)

driver = ctypes.CDLL(f"{BUILD}/libcuda.so.1")  # the plug-in then finds it by its name


def work_of_devices(run):
    """The samples that they have rendered, and the rays that they have traced."""
    counts = [re.match(r"(\d+) samples rendered, (\d+) rays", line) for line in run.log.lines]
    return [sum(int(match[i]) for match in counts if match) for i in (1, 2)]


def start(scene, engine, **options):
    run = pictures.Render(scene, engine, **options)
    run.renderer.render()
    return run


last = None  # while a renderer lives, the engines keep their programs


def render(scene, engine, expected=None):
    """The processor would make the same picture: here it has not."""
    global last
    last = start(scene, engine)
    picture = last.finish(expected)
    assert work_of_devices(last)[0] >= len(picture) * len(picture[0]), last.log.lines
    return picture


def in_fresh_process(**environment):
    """For what a process reads or loads only once."""
    def run(self):
        result = subprocess.run([sys.executable, sys.argv[0], self.id().removeprefix("__main__.")], text=True,
                                capture_output=True, env={**os.environ, **environment, "KELO_FRESH": "1"})
        self.assertEqual(result.returncode, 0, result.stderr)
    return lambda test: test if os.environ.get("KELO_FRESH") else run


class Case(unittest.TestCase):
    def setUp(self):
        self.scene = scenes.build("bitmap")

    def render(self, engine, message=None):
        """The right picture, whoever has made it."""
        run = start(self.scene, engine)
        pictures.wait_for(run.renderer.is_render_finished)
        self.assertEqual(pictures.disagreements(run.picture(), pictures.render(self.scene, pictures.BUCKETS)), [])
        self.assertIn(message, run.log.problems) if message else self.assertEqual(run.log.problems, [])
        return run
