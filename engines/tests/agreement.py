"""The test of an engine against the table of scenes. KELO_SCENES=glass,dome chooses rows by parts of their names."""
import os
import unittest

import pictures
import scenes


def agreement_test(engine, left_out=(), render=pictures.render):
    """left_out: the rows that the engine is not meant to render."""
    class Agreement(unittest.TestCase):
        def test_scenes(self):
            wanted = os.environ.get("KELO_SCENES", "").split(",")
            for name in scenes.SCENES:
                if name not in left_out and any(part in name for part in wanted):
                    with self.subTest(name):
                        self.check(scenes.build(name))

        def check(self, scene):
            picture = render(scene, engine)
            self.assertEqual(pictures.disagreements(picture, pictures.render(scene, pictures.BUCKETS)), [])
            if scene.expected:
                known = [[(*scene.expected, 1)] * scenes.WIDTH] * scenes.HEIGHT
                self.assertEqual(pictures.disagreements(picture, known), [])

    return Agreement
