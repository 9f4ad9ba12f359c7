"""render.py STAGE SCENE IMAGE   renders a scene file into an image file"""
import os
import re
import sys
import time

TRACE = "render.log"  # below the stage's folder: whatever the libraries tell


def fail(reason):
    sys.exit(f"error: {reason}")


def read_trace(path):
    with open(path, errors="replace") as trace:
        return trace.read()


def check_target(image):
    folder = os.path.dirname(image)
    if not os.path.isdir(folder) or not os.access(folder, os.W_OK) or os.path.isdir(image):
        fail(f"cannot write {image}")
    if os.path.exists(image) and not os.access(image, os.W_OK):
        fail(f"cannot write {image}")


def show_progress(callback, start):
    total = callback.GetTotal()
    share = min(callback.GetProgress() / total, 1) if total > 0 else 0
    bar = "#" * round(30 * share)
    print(f"\rrendering [{bar:<30}] {100 * share:3.0f} %  {time.time() - start:.1f} s ", end="", flush=True)


def render(stage, scene, image):
    import PyKelo

    class Log(PyKelo.SimplifiedProgressCallback):
        lines = []

        def WriteLine(self, text):
            self.lines.append(text.strip())

    if not PyKelo.init_kelo(""):
        fail("the renderer does not start")
    log = Log()
    renderer = PyKelo.BasicKeloRenderer()
    renderer.setup_kfb(None)
    renderer.set_progress_callback(log)
    if not renderer.load_library(f"{stage}/keloplugins/kelo_*.so"):
        fail(f"there are no plug-ins in {stage}/keloplugins")

    read = renderer.readKLScene(scene)
    trace = read_trace(os.environ["KELO_TRACE"])
    if not read:
        reason = re.findall(r"\[KeloScene.*?\] *(.*)", trace) or ["it is no scene file"]
        fail(f"cannot read {scene}: {reason[0]}")
    if missing := re.findall(r'Unknown plug-in type "(.*?)"', trace):
        fail(f"{scene} needs plug-ins that are not there: {', '.join(dict.fromkeys(missing))}")

    start = time.time()
    renderer.render()
    try:
        while not renderer.is_render_finished():
            show_progress(log, start)
            time.sleep(0.05)
        show_progress(log, start)
        print()
    except KeyboardInterrupt:
        renderer.cancel_render(True)
        print("\nstopped")
        sys.exit(130)
    if log.GetAbort() or not renderer.save_kfb_image(image):
        fail(f"no image was written to {image}: {log.lines[-1] if log.lines else 'the render failed'}")
    print(image)


if __name__ == "__main__":
    stage, scene, image = sys.argv[1:]
    if not os.path.isfile(scene):
        fail(f"there is no scene {scene}")
    check_target(image)
    os.environ["KELO_TRACE"] = os.path.join(os.path.dirname(os.path.abspath(stage)), TRACE)
    open(os.environ["KELO_TRACE"], "w").close()
    render(os.path.abspath(stage), scene, image)
