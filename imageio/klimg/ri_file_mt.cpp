/*
 * Spreads the unpacking of pixels over the workers of a JobQueue while the calling thread goes on
 * reading. readTags() handles the other tags itself; submitChannelData() loads a pixel tag into
 * the record of a free slot, and decodeJob() unpacks it on a worker and calls the callback. A
 * worker's failure lands in abortCode, which ends the reading loop and lets jobs not yet begun
 * return at once. With one thread, or when no worker starts, RIFile::ReadTags() does the work.
 */
#include "imageio/klimg/ri_file_mt.h"

#include "imageio/klimg/job_queue.h"

class RIFileMT::RIFileJobManager final : public JobQueue {
    void processJob(int worker, int slot, void* userData) override {
        auto& file = *static_cast<RIFileMT*>(userData);
        if (file.abortCode) return;
        try {
            file.fail(file.decodeJob(worker, slot));
        } catch (...) { // no memory, or the callback's
            file.fail(-105);
        }
    }
};

RIFileMT::RIFileMT(KUtils::ThreadManager* manager, int count)
    : threadCount(count > 0 ? count : getDefaultNumThreads()) {
    if (threadCount == 1) return;
    jobs = std::make_unique<RIFileJobManager>();
    jobs->setThreadManager(manager);
}

RIFileMT::~RIFileMT() = default;

void RIFileMT::fail(int code) {
    int none = 0;
    // Replaces nothing but 0, so later failures do not hide the first.
    if (code) abortCode.compare_exchange_strong(none, code);
}

int RIFileMT::ReadTags(RIFileCallback& callback) {
    if (!jobs) return RIFile::ReadTags(callback);
    if (!stream || !stream->isOpen()) return -106;
    struct Workers {
        explicit Workers(RIFileJobManager& jobs, int count) : jobs(jobs) { jobs.start(count, count + 1); }
        // Also runs when an exception leaves ReadTags(), so that each start() is matched by a
        // finish().
        ~Workers() { jobs.finish(); }
        RIFileJobManager& jobs;
    } workers(*jobs, threadCount);
    const int count = jobs->getWorkerCount();
    if (!count) return RIFile::ReadTags(callback);

    buffers.resize(size_t(count));
    // Slot numbers index this list, so it has as many entries as start() was given for its
    // capacity.
    records.resize(size_t(threadCount) + 1);
    abortCode = 0;
    current = &callback;
    int result;
    try {
        result = readTags(callback);
    } catch (...) {
        // Workers may still be using the callback, which the caller could destroy once the
        // exception reaches it.
        jobs->waitGroup();
        throw;
    }
    jobs->waitGroup();
    // Read after the wait, because the last jobs can fail when the reading is already over.
    return result ? result : abortCode.load();
}

int RIFileMT::readTags(RIFileCallback& callback) {
    if (int error = readHeader(-107, -108)) return error;
    KLImgTagHeader tag = {};
    bool waiting = false; // for submitted jobs
    while (!abortCode && read(&tag, sizeof tag)) {
        const int64_t start = stream->tell();
        if (tag.getDataSize() < 0) return -107;
        if (tag.isChannelData()) {
            if (int error = submitChannelData(tag, callback)) return error;
            waiting = true;
        } else {
            if (std::exchange(waiting, false)) jobs->waitGroup();
            if (abortCode) break;
            if (int error = processTag(tag, callback)) return error;
        }
        if (int error = stream->seek(start + tag.getDataSize())) return error;
    }
    // 0 after an abort is not success: ReadTags() then returns the worker's code.
    return abortCode || stream->eof() ? 0 : -107;
}

int RIFileMT::submitChannelData(const KLImgTagHeader& tag, RIFileCallback& callback) {
    const int answer = callback.acceptTag(tag);
    if (answer == RIFileCallback::stop) return -101;
    if (answer == RIFileCallback::skip) return 0;
    const int64_t size = tag.getDataSize();
    // Checked before the buffer grows, so a damaged size cannot ask for more memory than the file
    // has bytes.
    if (size > getRemaining()) return -107;

    // Blocks while all slots are taken, which bounds the memory in use. From here on the slot must
    // be submitted or released, or it is lost to the queue.
    const int slot = jobs->acquireSlot();
    Record& record = records[size_t(slot)];
    record.tag = tag;
    try {
        if (record.data.size() < size_t(size)) record.data.resize(size_t(size));
    } catch (...) {
        jobs->releaseSlot(slot);
        throw;
    }
    if (!read(record.data.data(), size)) {
        jobs->releaseSlot(slot);
        return -107;
    }
    jobs->submit(nullptr, slot, this);
    return 0;
}

int RIFileMT::decodeJob(int worker, int slot) {
    const KLImgTagHeader& tag = records[size_t(slot)].tag;
    // The buffer only grows and may hold the rest of a longer, earlier tag, hence the cut to this
    // one's size.
    const auto data = std::span<const std::byte>(records[size_t(slot)].data).first(size_t(tag.getDataSize()));
    std::span<const std::byte> elements;
    auto error = getElements(tag, header.isCompressed(), data, buffers[size_t(worker)], elements);
    if (error != ElementError::none) return error == ElementError::damaged ? -102 : -103;
    const auto& p = tag.p;
    return current->channelData(elements, p[3] * p[4], p[7], p[1], p[2], p[3], p[4], p[5], p[6]) ? 0 : -105;
}
