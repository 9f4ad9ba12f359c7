"""Which devices render, and all that may fail on them: the picture is right whoever makes it."""
import ctypes
import gc
import glob
import os
import tempfile
import time
import unittest
from unittest import mock

import devices
import pictures
import scenes
from devices import Case, driver, in_fresh_process, work_of_devices
from pictures import BUCKETS, CUDA, OPENCL, OPENCL_MULTI_KERNEL

runtime = ctypes.CDLL(f"{devices.BUILD}/libtest_runtime.so", ctypes.RTLD_GLOBAL)

ALWAYS = 10 ** 9
OUT_OF_MEMORY, NO_DEVICE, INVALID_PTX, LAUNCH_FAILED = 2, 100, 218, 719  # of CUDA
OUT_OF_RESOURCES, BUILD_FAILURE = -5, -11  # of OpenCL
NO_SET_UP = "initDevices() failed."
NO_BUILD = "Failed to compile OpenCL kernels, falling back to CPU code."
LOST = "A device was lost: the processor renders the image anew."


class Failing(Case):
    def tearDown(self):
        for layer in driver, runtime:
            layer.planFailure(b"", 0, 0, 0)
        gc.collect()

    def expect_all_given_back(self):
        gc.collect()
        self.assertEqual([driver.countObjects(), runtime.countObjects()], [0, 0])

    def fail_each_once(self, layer, engine, calls, status, places=3):
        """Each of the calls at so many places, from its first to nearly its last: workers make some of them."""
        reference = pictures.render(self.scene, BUCKETS)
        for call in calls:
            layer.planFailure(call.encode(), 0, 0, 0)
            devices.start(self.scene, engine).finish()
            last = layer.countPlannedCalls() - 1
            self.assertGreaterEqual(last, 0, call)
            for after in sorted({last * i // (places - 1) for i in range(places)}):
                with self.subTest(call=call, after=after):
                    gc.collect()
                    layer.planFailure(call.encode(), after, 1, status)
                    run = devices.start(self.scene, engine)
                    pictures.wait_for(run.renderer.is_render_finished)
                    self.assertEqual(pictures.disagreements(run.picture(), reference), [])
                    self.assertEqual(bool(run.log.problems), layer.countPlannedCalls() > after)
                    del run
                    self.expect_all_given_back()


class OnCUDA(Failing):
    def use_cards(self, *capabilities):
        driver.setDevices((ctypes.c_int * len(capabilities))(*capabilities), len(capabilities))
        self.addCleanup(driver.setDevices, (ctypes.c_int * 1)(75), 1)

    def test_the_processor_displaces_what_devices_would_not(self):
        self.scene = scenes.build("displaced mesh")
        for call, after, message in ("cuInit", 0, NO_SET_UP), ("cuLaunchKernel", 3, LOST):
            with self.subTest(call):
                driver.planFailure(call.encode(), after, ALWAYS, LAUNCH_FAILED)
                self.render(CUDA, message)
                self.expect_all_given_back()

    def test_the_user_is_told_what_has_failed(self):
        for call, after, status, message in (
                ("cuInit", 0, NO_DEVICE, NO_SET_UP),
                ("cuModuleLoadData", 0, INVALID_PTX, NO_SET_UP),
                ("cuMemAlloc_v2", 3, OUT_OF_MEMORY, "Error 2 setting up device 0"),
                ("cuArray3DCreate_v2", 4, OUT_OF_MEMORY, "Error 2 transferring bitmaps to device 0"),
                ("cuLaunchKernel", 3, LAUNCH_FAILED, "Error 719 rendering on device 0"),
                ("cuMemcpyDtoHAsync_v2", 1, LAUNCH_FAILED, LOST),
                ("cuMemHostAlloc", 0, OUT_OF_MEMORY, None)):  # plain memory does too
            with self.subTest(call=call):
                driver.planFailure(call.encode(), after, ALWAYS, status)
                self.render(CUDA, message)
                self.expect_all_given_back()

    def test_any_call_may_fail(self):
        self.fail_each_once(driver, CUDA, (
            "cuCtxCreate_v2", "cuModuleGetFunction", "cuStreamCreate", "cuStreamSynchronize", "cuMemAlloc_v2",
            "cuMemHostAlloc", "cuMemcpyHtoDAsync_v2", "cuMemcpy3D_v2", "cuTexObjectCreate", "cuLaunchKernel"), LAUNCH_FAILED)

    def test_the_next_render_has_a_lost_device_again(self):
        driver.planFailure(b"cuLaunchKernel", 2, 1, LAUNCH_FAILED)
        _keeps_the_engine = self.render(CUDA, LOST)
        self.assertGreater(work_of_devices(self.render(CUDA))[0], 0)

    def test_all_cards_work_that_are_new_enough(self):
        self.use_cards(13, 30, 75)
        run = self.render(CUDA, "WARNING - not using device Card 0 since it does not support a minimum of 2_0 architecture")
        self.assertIn("Number of CUDA devices: 2", run.log.lines)

    def test_without_a_card_that_is_new_enough(self):
        for cards, message in ((), NO_SET_UP), ((13,), "There is no device supporting at least CUDA 2.0."):
            self.use_cards(*cards)
            self.render(CUDA, message)

    def test_a_card_that_cannot_be_set_up_leaves_the_work_to_the_other(self):
        self.use_cards(75, 75)
        for call in b"cuCtxCreate_v2", b"cuModuleLoadData", b"cuStreamCreate", b"cuMemAlloc_v2":
            with self.subTest(call=call):
                driver.planFailure(call, 0, 1, OUT_OF_MEMORY)
                run = self.render(CUDA, "Error 2 setting up device 0")
                self.assertNotIn(LOST, run.log.problems)
                self.assertGreater(work_of_devices(run)[0], 0)
                del run
                self.expect_all_given_back()


class OnOpenCL(Failing):
    def test_any_call_may_fail(self):
        self.fail_each_once(runtime, OPENCL, (
            "clCreateContext", "clCreateCommandQueue", "clCreateKernel", "clSetKernelArg", "clCreateBuffer",
            "clEnqueueWriteBuffer", "clEnqueueNDRangeKernel", "clEnqueueReadBuffer"), OUT_OF_RESOURCES, places=2)

    def test_a_command_that_was_accepted_may_fail(self):
        self.fail_each_once(runtime, OPENCL, ["command"], OUT_OF_RESOURCES, places=4)

    def test_little_memory_takes_more_launches_and_too_little_none(self):
        self.addCleanup(runtime.setLargestAllocation, 0)
        runtime.setLargestAllocation(300_000)  # for 256 paths
        runtime.planFailure(b"clEnqueueNDRangeKernel", 0, 0, 0)
        samples = work_of_devices(self.render(OPENCL))[0]
        self.assertGreaterEqual(runtime.countPlannedCalls() * 256, samples)
        self.assertGreater(samples, 0)
        gc.collect()
        runtime.setLargestAllocation(30_000)
        self.render(OPENCL, NO_SET_UP)

    @in_fresh_process(KELO_OPENCL_MIXED_MODE="2")
    def test_the_processor_traces_the_rays_that_a_device_has_lost(self):
        runtime.planFailure(b"command", 40, 1, OUT_OF_RESOURCES)
        self.render(OPENCL, "Error -5 tracing rays on device 0")

    @in_fresh_process(OCL_ICD_VENDORS="/nonexistent")
    def test_without_a_platform(self):
        self.render(OPENCL, NO_SET_UP)

    @in_fresh_process(POCL_DEVICES="pthread pthread")
    def test_two_devices_share_the_work_unless_the_user_chooses(self):
        def count_working(run):
            return sum(line.startswith("Device") and line.endswith("statistics:") for line in run.log.lines)
        self.assertEqual(count_working(self.render(OPENCL)), 2)
        gc.collect()
        os.environ["KELO_OPENCL_PLATFORMS_x86"] = "{Portable Computing Language,CPU,0,1};"
        self.assertEqual(count_working(self.render(OPENCL)), 1)

    @in_fresh_process(KELO_NUM_THREADS="1")
    def test_a_processor_is_divided_or_else_used_whole(self):
        runtime.offerFission(True)
        for failures, units in (1, 0), (0, 1):
            runtime.planFailure(b"clCreateSubDevicesEXT", 0, failures, OUT_OF_RESOURCES)
            self.assertGreater(work_of_devices(self.render(OPENCL))[0], 0)
            self.assertEqual(runtime.getDividedUnits(), units)
            self.expect_all_given_back()


class Builds(Failing):
    def setUp(self):
        super().setUp()
        self.folder = self.enterContext(tempfile.TemporaryDirectory())
        self.enterContext(mock.patch.dict(os.environ, TMPDIR=self.folder))
        self.addCleanup(runtime.spoilSourcesWith, b"")

    def count_compiled(self):
        runtime.planFailure(b"clCreateProgramWithSource", 0, 0, 0)
        self.assertGreater(work_of_devices(self.render(OPENCL))[0], 0)
        gc.collect()
        return runtime.countPlannedCalls()

    def test_the_cache_serves_the_next_render_unless_it_is_cut_or_refused(self):
        self.assertEqual([self.count_compiled(), self.count_compiled()], [1, 0])
        [cached] = glob.glob(self.folder + "/misc_prog_2014_03_04_15_50*_x86_ubt_moblur_lt_cp_lm_*.clbin")
        os.truncate(cached, 100)
        self.assertEqual([self.count_compiled(), self.count_compiled()], [1, 0])
        runtime.planFailure(b"clBuildProgram", 0, 1, BUILD_FAILURE)
        self.assertGreater(work_of_devices(self.render(OPENCL))[0], 0)

    def test_without_a_folder_for_the_cache(self):
        os.environ["TMPDIR"] = self.folder + "/missing"
        self.assertEqual(self.count_compiled(), 1)

    def test_code_that_does_not_compile(self):
        for engine, word in ((OPENCL, b"simpleRaytraceKernel"), (OPENCL_MULTI_KERNEL, b"lightHitShade("),
                             (OPENCL_MULTI_KERNEL, b"skyHitShade("), (OPENCL_MULTI_KERNEL, b"void brdfKernel")):
            with self.subTest(word=word):
                runtime.spoilSourcesWith(word)
                self.assertEqual(work_of_devices(self.render(engine, NO_BUILD))[0], 0)
                self.expect_all_given_back()

    def test_names_are_no_part_of_a_program(self):
        name, stage = "<coatlayer_end>??/", scenes.Stage()
        paint = stage.add("BRDFKeloMtl", "/paint" + name, diffuse=scenes.RED)
        stage.floor(stage.single(paint))
        self.scene = stage.complete()
        self.render(OPENCL_MULTI_KERNEL)
        stage.ball(stage.add("MtlOrlith", "/layers" + name, brdfs=[stage.coat(), paint]), transform=scenes.place(x=1, z=0.75))
        self.render(CUDA)

    def test_a_cancel_does_not_wait_for_the_compiler(self):
        runtime.planFailure(b"clBuildProgram", 0, 0, 0)
        runtime.holdBuilds(True)
        self.addCleanup(runtime.holdBuilds, False)
        run = devices.start(self.scene, OPENCL)
        pictures.wait_for(runtime.countPlannedCalls)
        run.renderer.cancel_render(False)
        pictures.wait_for(run.renderer.is_render_finished, 30)
        self.assertEqual(run.log.problems, [])
        del run
        gc.collect()
        runtime.holdBuilds(False)
        pictures.wait_for(lambda: runtime.countObjects() == 0)
        self.assertEqual(self.count_compiled(), 0)  # its work has not been in vain

    @in_fresh_process(POCL_KERNEL_CACHE="0")
    def test_the_process_may_end_while_the_compiler_works_on(self):
        runtime.planFailure(b"clBuildProgram", 0, 0, 0)
        run = devices.start(self.scene, OPENCL)
        pictures.wait_for(runtime.countPlannedCalls)
        run.renderer.cancel_render(True)
        time.sleep(1)


if __name__ == "__main__":
    unittest.main()
