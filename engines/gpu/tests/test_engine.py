"""What surrounds a picture: the memory of devices, and their share of the work."""
import gc
import os
import shutil
import subprocess
import threading
import unittest

import devices
import pictures
import scenes
from devices import Case, driver, in_fresh_process
from pictures import CUDA, OPENCL


class OnCUDA(Case):
    def test_a_second_render_keeps_the_device_and_all_memory_is_given_back(self):
        first = self.render(CUDA)
        self.assertEqual(driver.countObjects(), 3)  # its context, module and stream
        second = self.render(CUDA)
        self.assertNotIn("Querying for CUDA devices...", second.log.lines)
        self.assertGreater(devices.work_of_devices(second)[0], 0)
        del first, second
        gc.collect()
        self.assertEqual(driver.countObjects(), 0)

    @unittest.skipUnless(shutil.which("ptxas"), "there is no CUDA toolkit")
    def test_the_image_assembles(self):
        subprocess.run(["ptxas", "-O0", "-arch", "sm_75", f"{devices.BUILD}/mega_kernel.ptx", "-o", os.devnull], check=True)


class OnOpenCL(Case):
    @in_fresh_process()
    def test_the_first_two_renders_of_a_process_may_begin_together(self):
        runs = [pictures.Render(self.scene, OPENCL) for _ in range(2)]
        threads = [threading.Thread(target=run.renderer.render) for run in runs]
        for thread in threads:
            thread.start()
        for thread, run in zip(threads, runs):
            thread.join()
            run.finish()
            self.assertGreater(devices.work_of_devices(run)[0], 0)

    @in_fresh_process(KELO_OPENCL_MIXED_MODE="2")
    def test_devices_trace_for_the_processor(self):
        """The processor shades, so what has no form for devices shows too."""
        for name in ("bitmap", "glass", "toon", "sphere light", "linked light", "object without shadow", "mesh on demand",
                     "instances, one mirrored", "smoothed mesh", "displaced mesh", "map of heights", "far from the origin"):
            with self.subTest(name):
                self.scene = scenes.build(name)
                run = self.render(OPENCL)
                self.assertGreater(devices.work_of_devices(run)[1], scenes.WIDTH * scenes.HEIGHT)


if __name__ == "__main__":
    unittest.main()
