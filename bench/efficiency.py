#!/usr/bin/python3
"""How soon pictures become clean: 1 / (relative squared error x processor seconds), against a converged picture.

    bench/efficiency.py [--against OTHER_STAGE] [SCENE...]

Scenes: box (diffuse, one rectangle light), room (the example), lights (256 small ones), open (a dome). With
another stage, such as a copy of an older build/stage, it says how many times more efficient this build is, and
how bright its picture is beside the other's. Converged pictures are kept in build/efficiency: delete them
after a change to what is rendered.
"""
import argparse
import json
import os
import random
import statistics
import struct
import subprocess
import sys
import time

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
EXAMPLES, FOLDER = os.path.join(ROOT, "examples"), os.path.join(ROOT, "build", "efficiency")
sys.dont_write_bytecode = True
sys.path.insert(0, EXAMPLES)
from scenekit import Scene, box, look, place, quad

SUBDIVS, CONVERGED_SUBDIVS = 4, 32
ROUNDS = 5
DARK = 0.01  # added to the square of the converged value, as is usual: black pixels must not decide
LARGEST = 2  # limits each value's error: one rare sample that meets a lamp's glint must not decide


# --- scenes

def begin(eye, target, fov, bounces):
    s = Scene()
    s.add("CameraDefault", "/camera")
    s.add("RenderView", "/view", transform=look(eye, target), fov=fov)
    s.add("SettingsGI", "/gi", on=True, primary_engine=2, secondary_engine=2)
    s.add("SettingsDMCGI", "/gi/samples", subdivs=1, depth=bounces)
    return s


def make_box():
    s = begin((0, -3.6, 1), (0, 0, 1), 0.72, 7)
    white, red, green = (s.material(f"/mtl/{i}", diffuse=color + [1])
                         for i, color in enumerate(([0.73, 0.73, 0.73], [0.65, 0.05, 0.05], [0.12, 0.45, 0.15])))
    s.mesh("/floor", quad((-1, -1, 0), (2, 0, 0), (0, 2, 0)), white)
    s.mesh("/ceiling", quad((-1, 1, 2), (2, 0, 0), (0, -2, 0)), white)
    s.mesh("/back", quad((-1, 1, 0), (2, 0, 0), (0, 0, 2)), white)
    s.mesh("/left", quad((-1, -1, 0), (0, 2, 0), (0, 0, 2)), red)
    s.mesh("/right", quad((1, 1, 0), (0, -2, 0), (0, 0, 2)), green)
    s.mesh("/tall", box(0.6, 0.6, 1.2), white, place(-0.35, 0.3, 0, 17))
    s.mesh("/short", box(0.6, 0.6, 0.6), white, place(0.35, -0.3, 0, -17))
    s.add("LightRectangle", "/light", transform=place(0, 0, 1.99), u_size=0.25, v_size=0.25, intensity=25, subdivs=1,
          invisible=True)
    return s.plugins


def yard(bounces):
    """Blocks on a floor."""
    s = begin((0, -9, 6), (0, -0.5, 0), 0.8, bounces)
    grey = s.material("/mtl/grey", diffuse=[0.6, 0.6, 0.6, 1])
    s.mesh("/floor", quad((-8, -8, 0), (16, 0, 0), (0, 16, 0)), grey)
    block = s.shape("/block", box(0.7, 0.7, 0.9))
    for i in range(25): s.mesh(f"/block{i}", block, grey, place(1.8 * (i % 5 - 2), 1.8 * (i // 5 - 2), 0, 23 * i))
    return s


def make_lights():
    s, chance = yard(3), random.Random(1)
    for i in range(256):
        s.add("LightRectangle", f"/light{i}", transform=place(0.75 * (i % 16 - 7.5), 0.75 * (i // 16 - 7.5), 1.6),
              u_size=0.04, v_size=0.04, color=[chance.uniform(0.3, 1) for _ in range(3)],
              intensity=chance.uniform(40, 160), subdivs=1, invisible=True)
    return s.plugins


def make_open():
    s = yard(3)
    s.add("LightDome", "/sky", subdivs=1)
    return s.plugins


def make_room():
    """Without its filter and colour mapping, which would hide errors."""
    with open(os.path.join(EXAMPLES, "room.klscene")) as file:
        plugins = json.load(file)["plugins"]
    for plugin in plugins:
        if plugin["type"] == "SettingsDMCGI": plugin["params"]["subdivs"] = 1
        if plugin["type"] == "LightRectangle": plugin["params"]["subdivs"] = 1
    left_out = ("SettingsOutput", "SettingsImageSampler", "SettingsImageFilter", "SettingsColorMapping")
    return [plugin for plugin in plugins if plugin["type"] not in left_out]


SCENES = {"box": (make_box, (96, 96)), "room": (make_room, (128, 80)), "lights": (make_lights, (96, 64)),
          "open": (make_open, (96, 64))}


def write_scene(name, subdivs, frame=0, size=None):
    """Each frame draws random numbers of its own."""
    make, usual_size = SCENES[name]
    s = Scene()
    s.settings(*(size or usual_size))
    s.add("SettingsImageSampler", "/sampler", type=0, fixed_subdivs=subdivs)
    s.add("SettingsDMCSampler", "/numbers", time_dependent=True)
    s.plugins[0]["params"].update(frame_start=frame)
    s.plugins += make()
    path = os.path.join(FOLDER, f"{name}-{subdivs}.klscene")
    s.write(path)
    return path


# --- rendering

def render_here(stage, scene, image):
    """Prints the processor seconds."""
    sys.path.insert(0, os.path.join(stage, "python"))
    import PyKelo
    PyKelo.init_kelo("")
    renderer = PyKelo.BasicKeloRenderer()
    renderer.setup_kfb(None)
    renderer.load_library(f"{stage}/keloplugins/kelo_*.so")
    if not renderer.readKLScene(scene): sys.exit(f"cannot read {scene}")
    start = time.process_time()
    renderer.render()
    while not renderer.is_render_finished(): time.sleep(0.02)
    print(time.process_time() - start)
    if not renderer.save_kfb_image(image): sys.exit(f"cannot write {image}")


def render(stage, scene, image):
    environment = dict(os.environ, QT_QPA_PLATFORM="offscreen", QT_LOGGING_RULES="default.warning=false",
                       KELO_TRACE=os.path.join(FOLDER, "render.log"))
    command = [sys.executable, os.path.abspath(__file__), "--render", stage, scene, image]
    return float(subprocess.check_output(command, cwd=EXAMPLES, env=environment))


def read_hdr(path):
    """Red, green and blue of all pixels of a Radiance file as the renderer writes it: not compressed."""
    with open(path, "rb") as file:
        while file.readline().strip(): pass
        file.readline()  # the size
        pixels = struct.iter_unpack("4B", file.read())
    return [(c + 0.5) * 2.0 ** (exponent - 136) if exponent else 0 for *color, exponent in pixels for c in color]


def compare(image, converged):
    """Relative squared error, and brightness beside the converged picture."""
    picture = read_hdr(image)
    error = sum(min((a - b) ** 2 / (b * b + DARK), LARGEST) for a, b in zip(picture, converged)) / len(picture)
    return error, sum(picture) / sum(converged)


def measure(name, stages):
    """The efficiency of each stage. They take turns, so that a busy machine slows them alike. What a picture of
    a few pixels takes is loading, and does not count."""
    converged = os.path.join(FOLDER, f"{name}-converged.hdr")
    if not os.path.exists(converged): render(stages["this"], write_scene(name, CONVERGED_SUBDIVS), converged)
    reference, image = read_hdr(converged), os.path.join(FOLDER, f"{name}.hdr")
    times, errors, brightnesses = ({label: [] for label in stages} for _ in range(3))
    for frame in range(1, ROUNDS + 1):
        for label, stage in stages.items():
            loading = render(stage, write_scene(name, 1, size=(2, 2)), image)
            times[label].append(render(stage, write_scene(name, SUBDIVS, frame), image) - loading)
            error, brightness = compare(image, reference)
            errors[label].append(error)
            brightnesses[label].append(brightness)
    efficiency = {}
    for label in stages:
        seconds, error, brightness = (statistics.median(times[label]), statistics.mean(errors[label]),
                                      statistics.mean(brightnesses[label]))
        efficiency[label] = 1 / (error * seconds)
        print(f"{name:7} {label:6} {seconds:7.3f} s  error {error:.5f}  efficiency {efficiency[label]:7.1f}"
              f"  brightness {brightness:.4f}", flush=True)
    return efficiency


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--against", metavar="OTHER_STAGE", type=os.path.abspath)
    parser.add_argument("--render", nargs=3, help=argparse.SUPPRESS)
    parser.add_argument("scenes", nargs="*", metavar="SCENE", default=list(SCENES))
    arguments = parser.parse_args()
    if arguments.render: return render_here(*arguments.render)

    os.makedirs(FOLDER, exist_ok=True)
    stages = {"this": os.path.join(ROOT, "build", "stage")}
    if arguments.against: stages["other"] = arguments.against
    for name in arguments.scenes:
        efficiency = measure(name, stages)
        if arguments.against: print(f"{name:7} {efficiency['this'] / efficiency['other']:.2f} times as efficient")


if __name__ == "__main__":
    main()
