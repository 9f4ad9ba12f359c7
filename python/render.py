"""render.py STAGE SCENE IMAGE   renders a scene file into an image file"""
import os
import re
import signal
import sys
import time

TRACE = "render.log"  # beside the stage: whatever the libraries tell
FORMATS = "png jpg jpeg exr hdr tif tiff bmp tga sgi rgb rgba pic".split()


def fail(reason):
    sys.exit(f"error: {reason}")


def read_trace(path):
    with open(path, errors="replace") as trace:
        return trace.read()


def check_target(image):
    if os.path.splitext(image)[1][1:].lower() not in FORMATS:
        fail(f"cannot write {image}: use one of .{', .'.join(FORMATS)}")
    folder = os.path.dirname(image)
    if not os.path.isdir(folder) or not os.access(folder, os.W_OK) or os.path.isdir(image):
        fail(f"cannot write {image}")
    if os.path.exists(image) and not os.access(image, os.W_OK):
        fail(f"cannot write {image}")


def show_progress(callback, start):
    if not sys.stdout.isatty():
        return
    total = callback.GetTotal()
    share = min(callback.GetProgress() / total, 1) if total > 0 else 0
    print(f"\r[{'#' * round(30 * share):<30}] {100 * share:3.0f} %  {time.time() - start:.0f} s ", end="", flush=True)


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
        reason = re.findall(re.escape(scene) + "(?:, |: )(.*)", trace) or ["it is no scene file"]
        fail(f"cannot read {scene}: {reason[-1]}")
    if missing := re.findall(r'Unknown plug-in type "(.*?)"', trace):
        fail(f"{scene} needs plug-ins that are not there: {', '.join(dict.fromkeys(missing))}")

    signal.signal(signal.SIGINT, lambda *_: renderer.cancel_render(False))
    start = time.time()
    renderer.render()
    while not renderer.is_render_finished():
        show_progress(log, start)
        time.sleep(0.1)
    show_progress(log, start)
    if sys.stdout.isatty():
        print()
    if log.GetAbort():
        fail("stopped")
    if not renderer.save_kfb_image(image):
        fail(f"no image was written to {image}: {log.lines[-1] if log.lines else 'the render failed'}")
    print(f"{image} after {time.time() - start:.1f} s")


if __name__ == "__main__":
    stage, scene, image = sys.argv[1:]
    if not os.path.isfile(scene):
        fail(f"there is no scene {scene}")
    check_target(image)
    os.chdir(os.path.dirname(scene) or ".")  # what a scene names without a folder lies beside it
    os.environ["KELO_TRACE"] = os.path.join(os.path.dirname(os.path.abspath(stage)), TRACE)
    open(os.environ["KELO_TRACE"], "w").close()
    render(os.path.abspath(stage), scene, image)
