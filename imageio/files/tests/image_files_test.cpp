#include "imageio/files/codec_io.h"
#include "imageio/files/tests/test_images.h"

#include <gtest/gtest.h>

TEST(ImageFiles, TypeByName) { EXPECT_EQ(findImageFileType("a.jp"), 5); }
