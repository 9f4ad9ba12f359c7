// Feeds damaged files to the readers of render images, and has them changed. ./run klimg builds and starts
// it.

#include "imageio/klimg/klimg_files.h"
#include "imageio/klimg/ri_file_mt.h"
#include "imageio/klimg/tests/klimg_helpers.h"
#include "sdk/threads/thread_manager.h"

#include <cstdlib>
#include <fstream>
#include <unistd.h>

// Writes three files to start from: a whole image, its first 900 bytes with the eight bytes from
// offset 12 set to zero, and one with two tiles of 4 * 4 * 3 = 48 floats.
static void writeSeeds(const std::string& folder) {
    const std::string image = makeTestImage();
    std::ofstream(folder + "/own.klimg", std::ios::binary) << image;
    std::ofstream(folder + "/cut.klimg", std::ios::binary) << image.substr(0, 900).replace(12, 8, 8, '\0');
    LimitedFile tiles;
    RIFile file;
    file.Create("", &tiles);
    file.WriteHeader(0);
    file.WTResolution(4, 4, 1);
    for (int alias : {126, 125})
        file.WT3Float(std::vector<float>(48, 0.5f).data(), alias, 0, 0, 4, 4, 0, 0, 0);
    file.Close();
    std::ofstream(folder + "/tiles.klimg", std::ios::binary) << tiles.contents;
}

extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    for (int i = 1; i < *count; i++)
        if (std::string argument = (*arguments)[i]; argument.starts_with("--seeds=")) {
            writeSeeds(argument.substr(8));
            std::exit(0);
        }
    return 0;
}

// Half a tag at the end makes room for new ones.
static bool endsInWholeTag(const std::string& bytes) {
    // Goes from tag to tag by the sizes they state. A tag at 100 that claims 50 bytes in a file of
    // 120 takes position to 150, so the answer is false.
    size_t position = sizeof(KLImgHeader);
    for (KLImgTagHeader tag; position + sizeof tag <= bytes.size(); position += size_t(tag.size))
        std::memcpy(&tag, &bytes[position], sizeof tag);
    return position <= bytes.size();
}

// Reads the same bytes in several ways that have to agree, and aborts when they do not, which the
// fuzzer reports as a crash.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    LimitedFile stream(bytes);
    Recorder recorder;
    RIFile file;
    file.Open("", &stream);
    const bool readable = !file.ReadTags(recorder);
    if (!file.ReadInfoTags())
        for (int i = 0; i < file.getNumTags(); i++)
            if (int64_t length = file.getTagDataSize(i); length >= 0)
                file.readTagData(i, std::vector<char>(size_t(length)).data());
    file.Close();

    static KUtils::ThreadManager* const manager = newDefaultThreadManager();
    // Static, so that the threads are not started anew for each input.
    static RIFileMT threaded(manager, 2);
    LimitedFile again(bytes);
    Recorder other;
    threaded.Open("", &again);
    // Compared only when both readers accept the bytes, and by the number of recorded lines, not
    // by their contents.
    if (threaded.ReadTags(other) == 0 && readable && other.lines.size() != recorder.lines.size())
        std::abort();
    threaded.Close();

    // A new note takes nothing away.
    LimitedFile changed(bytes);
    // The replacement comes first in the condition, so it is tried on unreadable bytes too.
    // endsInWholeTag trusts the stated sizes and is asked only after ReadTags accepted them.
    if (replaceKLImgNote(changed, "note", nullptr) && readable && endsInWholeTag(bytes)) {
        Recorder after;
        changed.open();
        file.Open("", &changed);
        if (file.ReadTags(after) || after.lines.size() < recorder.lines.size()) std::abort();
        file.Close();
    }

    static const std::string name = "/dev/shm/kelo_fuzz_" + std::to_string(getpid()) + ".klimg";
    // A static is initialized once, so the handler is registered once. As name was made before it,
    // name still exists when the handler runs at exit.
    static const int atEnd = std::atexit([] { std::remove(name.c_str()); });
    // The temporary stream closes at the end of the statement, so the preview reads a complete
    // file.
    std::ofstream(name, std::ios::binary) << bytes;
    uint8_t rgb[7 * 5 * 3];
    getKLImgPreview(name.c_str(), 7, 5, rgb, nullptr, true, atEnd);
    return 0;
}
