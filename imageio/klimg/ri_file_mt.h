#pragma once

// For programs that link this library; the renderer does not use it.
//
// Reads render image files with the pixels unpacked on several threads: the callback's channelData() is
// called from all of them at the same time, the other operations from the reading thread, all but acceptTag()
// while no channelData() runs.

#include "imageio/klimg/ri_file.h"

#include <atomic>

class RIFileMT : public RIFile {
public:
    explicit RIFileMT(KUtils::ThreadManager* = nullptr, int threadCount = 0); // 0: the default number
    ~RIFileMT() override;

    int ReadTags(RIFileCallback&) override;

private:
    class RIFileJobManager;
    struct Record {
        KLImgTagHeader tag;
        std::vector<std::byte> data;
    };

    int readTags(RIFileCallback&);
    int submitChannelData(const KLImgTagHeader&, RIFileCallback&);
    int decodeJob(int worker, int slot);
    void fail(int code);

    int threadCount;
    std::unique_ptr<RIFileJobManager> jobs;      // null: one thread
    std::vector<std::vector<std::byte>> buffers; // one a worker
    std::vector<Record> records;                 // one a slot
    std::atomic<int> abortCode = 0;              // the first failure of a worker
    RIFileCallback* current = nullptr;
};
