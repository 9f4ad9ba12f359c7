"""Renders on devices: OpenCL's on the processor, and those of the tests' own CUDA driver."""
import ctypes
import os
import re

import pictures

BUILD = os.environ["KELO_GPU_BUILD"]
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


def render(scene, engine):
    """The processor would make the same picture: here it has not."""
    global last
    last = start(scene, engine)
    picture = last.finish()
    assert work_of_devices(last)[0] >= len(picture) * len(picture[0]), last.log.lines
    return picture
