#pragma once

// A folder of its own for each test that writes files, and the installed image tools as a second opinion.
// Commands run in the folder and name files without it.

#include "imageio/files/tests/byte_builder.h"
#include "imageio/files/tests/test_images.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

inline Bytes readBytes(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void writeBytes(const std::string& path, const Bytes& bytes) {
    std::filesystem::remove(path); // writing over a file waits for the disk
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes.data()), std::streamsize(bytes.size()));
}

class FileTest : public testing::Test {
protected:
    FileTest() {
        char name[] = "/tmp/kelo_images_XXXXXX";
        if (mkdtemp(name)) folder = std::string(name) + "/";
    }
    ~FileTest() override { std::filesystem::remove_all(folder); }

    std::string path(const std::string& name) const { return folder + name; }

    void run(const std::string& command) const {
        // The images are small, the waiting of the tools' threads is not.
        const std::string line = "cd " + folder + " && export OMP_NUM_THREADS=1 && " + command;
        ASSERT_EQ(std::system(line.c_str()), 0) << command;
    }
    void convert(const std::string& arguments) const { run("convert " + arguments); }
    // Four bytes a pixel, as the tools see the file.
    Bytes pixelsByTools(const std::string& name) const {
        convert(name + " -depth 8 RGBA:pixels.raw");
        return readBytes(path("pixels.raw"));
    }

private:
    std::string folder;
};

inline Bytes toBytes(const std::vector<AColor>& pixels) {
    Bytes bytes;
    for (const AColor& p : pixels)
        for (float v : {p.color.r, p.color.g, p.color.b, p.alpha})
            bytes.push_back(uint8_t(std::lround(std::clamp(v, 0.0f, 1.0f) * 255)));
    return bytes;
}

inline void expectNear(const Bytes& actual, const Bytes& expected, int tolerance) {
    ASSERT_EQ(actual.size(), expected.size());
    size_t wrong = 0;
    for (size_t i = 0; i < actual.size(); i++)
        if (std::abs(actual[i] - expected[i]) > tolerance && !wrong++)
            ADD_FAILURE() << "component " << i % 4 << " of pixel " << i / 4 << " is " << int(actual[i])
                          << ", not " << int(expected[i]);
    EXPECT_EQ(wrong, 0u);
}
