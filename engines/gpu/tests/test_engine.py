"""What surrounds a picture: edits, the memory of devices, and all that may fail on them."""
import ctypes
import gc
import glob
import os
import shutil
import subprocess
import sys
import unittest

import devices
import pictures
import scenes
from devices import driver
from pictures import BUCKETS, CUDA, OPENCL, OPENCL_MULTI_KERNEL

sys.path.append(os.path.join(os.path.dirname(__file__), "../../rt/tests"))
from test_scripts import Editor

OUT_OF_MEMORY, LAUNCH_FAILED = 2, 719


def in_fresh_process(**environment):
    """For what a process reads or loads only once."""
    def run(self):
        result = subprocess.run([sys.executable, __file__, self.id().removeprefix("__main__.")], text=True,
                                capture_output=True, env={**os.environ, **environment, "KELO_FRESH": "1"})
        self.assertEqual(result.returncode, 0, result.stderr)
    return lambda test: test if os.environ.get("KELO_FRESH") else run


class Case(unittest.TestCase):
    def setUp(self):
        self.scene = scenes.build("bitmap")
        self.addCleanup(driver.driverFail, b"", 0, 0)

    def render(self, engine, message=None):
        """The right picture, whoever has made it."""
        run = devices.start(self.scene, engine)
        pictures.wait_for(run.renderer.is_render_finished)
        self.assertEqual(pictures.disagreements(run.picture(), pictures.render(self.scene, BUCKETS)), [])
        self.assertIn(message, run.log.problems) if message else self.assertEqual(run.log.problems, [])
        return run


class OnCUDA(Case):
    def test_edits_give_the_picture_of_a_fresh_start(self):
        editor = Editor(self, CUDA)
        editor.edit_everything()
        self.assertEqual(editor.run.log.problems, [])
        editor.renderer.cancel_render(True)
        self.assertGreater(devices.work_of_devices(editor.run)[0], 0)

    def test_a_second_render_keeps_the_device_and_all_memory_is_given_back(self):
        first = self.render(CUDA)
        self.assertEqual(driver.driverCountObjects(), 3)  # its context, module and stream
        second = self.render(CUDA)
        self.assertNotIn("Querying for CUDA devices...", second.log.lines)
        self.assertGreater(devices.work_of_devices(second)[0], 0)
        del first, second
        gc.collect()
        self.assertEqual(driver.driverCountObjects(), 0)

    def test_the_processor_takes_over_from_whatever_fails(self):
        lost = "A device was lost: the processor renders the image anew."
        for call, after, result, message in (
                ("cuInit", 0, 100, "initDevices() failed."),
                ("cuModuleLoadData", 0, 218, "initDevices() failed."),
                ("cuMemAlloc_v2", 3, OUT_OF_MEMORY, "Error 2 setting up device 0"),
                ("cuMemAlloc_v2", 90, OUT_OF_MEMORY, lost),
                ("cuArray3DCreate_v2", 4, OUT_OF_MEMORY, "Error 2 transferring bitmaps to device 0"),
                ("cuLaunchKernel", 3, LAUNCH_FAILED, "Error 719 rendering on device 0"),
                ("cuMemcpyDtoHAsync_v2", 1, LAUNCH_FAILED, lost),
                ("cuMemHostAlloc", 0, OUT_OF_MEMORY, None)):  # plain memory does too
            with self.subTest(call=call, after=after):
                driver.driverFail(call.encode(), after, result)
                self.render(CUDA, message)
                gc.collect()
                self.assertEqual(driver.driverCountObjects(), 0)

    def test_all_devices_work_that_are_new_enough(self):
        driver.driverSetDevices((ctypes.c_int * 3)(13, 30, 75), 3)
        self.addCleanup(driver.driverSetDevices, (ctypes.c_int * 1)(75), 1)
        run = self.render(CUDA, "WARNING - not using device Card 0 since it does not support a minimum of 2_0 architecture")
        self.assertIn("Number of CUDA devices: 2", run.log.lines)

    @unittest.skipUnless(shutil.which("ptxas"), "there is no CUDA toolkit")
    def test_the_image_assembles(self):
        subprocess.run(["ptxas", "-O0", "-arch", "sm_75", f"{devices.BUILD}/mega_kernel.ptx", "-o", os.devnull], check=True)


class OnOpenCL(Case):
    def test_a_cut_cache_file_is_replaced(self):
        self.render(OPENCL)
        gc.collect()
        [cached] = glob.glob(os.environ["TMPDIR"] + "/misc_prog_2014_03_04_15_50*_x86_ubt_moblur_lt_cp_lm_*.clbin")
        os.truncate(cached, 100)
        self.assertGreater(devices.work_of_devices(self.render(OPENCL))[0], 0)
        self.assertGreater(os.path.getsize(cached), 100)

    @in_fresh_process(POCL_EXTRA_BUILD_FLAGS="-Dfloat4=")
    def test_code_that_does_not_compile(self):
        os.environ["TMPDIR"] = pictures.folder.name  # where no program is cached
        for engine in OPENCL, OPENCL_MULTI_KERNEL:
            self.render(engine, "Failed to compile OpenCL kernels, falling back to CPU code.")

    @in_fresh_process(OCL_ICD_VENDORS="/nonexistent")
    def test_without_a_platform(self):
        self.render(OPENCL, "initDevices() failed.")

    @in_fresh_process(KELO_OPENCL_MIXED_MODE="2")
    def test_devices_trace_for_the_processor(self):
        run = self.render(OPENCL)
        self.assertGreater(devices.work_of_devices(run)[1], scenes.WIDTH * scenes.HEIGHT)


if __name__ == "__main__":
    unittest.main()
