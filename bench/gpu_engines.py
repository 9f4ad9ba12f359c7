"""gpu_engines.py [SCENE [SAMPLES]]   samples a second of the GPU engines beside the processor's, and the time to the
first pixel with and without compiled programs. Run it with /usr/bin/python3 after ./render has built the stage."""
import os
import re
import resource
import subprocess
import sys
import tempfile
import time

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
STAGE = f"{ROOT}/build/stage"
WIDTH, HEIGHT = 160, 120


def processor_seconds():
    usage = resource.getrusage(resource.RUSAGE_CHILDREN)
    return usage.ru_utime + usage.ru_stime


def render(scene, engine, samples, folder):
    """Seconds on the clock and of the processor; nothing where no device has rendered."""
    environment = {**os.environ, "KELO_ENGINE": engine, "KELO_SAMPLES": str(samples), "KELO_NOISE": "0", "TMPDIR": folder,
                   "POCL_CACHE_DIR": folder, "PYTHONPATH": f"{STAGE}/python", "QT_QPA_PLATFORM": "offscreen"}
    start, used = time.time(), processor_seconds()
    run = subprocess.run([sys.executable, f"{ROOT}/python/render.py", STAGE, scene, f"{folder}/image.png"], env=environment,
                         capture_output=True, text=True, check=True)
    return None if "the processor" in run.stderr else (time.time() - start, processor_seconds() - used)


def make_small(scene, folder):
    with open(scene) as file:
        text = re.sub(r'("\w+_width": ?)\d+', rf"\g<1>{WIDTH}", re.sub(r'("\w+_height": ?)\d+', rf"\g<1>{HEIGHT}", file.read()))
    for name in os.listdir(os.path.dirname(scene)):  # the files that the scene names lie beside it
        os.symlink(os.path.join(os.path.dirname(scene), name), f"{folder}/{name}")
    with open(f"{folder}/measured.klscene", "w") as file:
        file.write(text)
    return file.name


def main(scene=f"{ROOT}/examples/room.klscene", samples="33"):
    print(f"{'':12} {'first pass, cold':>18} {'with the cache':>18} {'samples a second':>18} {'a core-second':>14}")
    for engine in "progressive", "opencl", "cuda":
        with tempfile.TemporaryDirectory() as folder:
            small = make_small(os.path.abspath(scene), folder)
            cold = render(small, engine, 1, folder)
            if not cold:
                print(f"{engine:12} has no device")
                continue
            warm, whole = render(small, engine, 1, folder), render(small, engine, int(samples), folder)
            rates = [WIDTH * HEIGHT * (int(samples) - 1) / (a - b) for a, b in zip(whole, warm)]
            firsts = [f"{clock:.1f} s ({used:.1f} cpu)" for clock, used in (cold, warm)]
            print(f"{engine:12} {firsts[0]:>18} {firsts[1]:>18} {rates[0]:18,.0f} {rates[1]:14,.0f}")


if __name__ == "__main__":
    main(*sys.argv[1:])
