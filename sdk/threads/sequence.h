#pragma once

// Storage that grows by blocks and never moves an element once it has been handed out.

#include "sdk/threads/thread_manager.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

template<class T> class Sequence {
public:
    explicit Sequence(int perBlock = 100) : perBlock(perBlock) {}

    T* newElement() {
        if (blocks.empty() || count_ == int64_t(blocks.size()) * perBlock) blocks.push_back(newBlock());
        return &(*this)[count_++];
    }
    // Appends n elements in a row. Several threads make them and call write(element, i), i counting from 0.
    template<class Write> void append(int64_t n, KUtils::ThreadManager* threadManager, const Write& write) {
        const int64_t first = count_, end = first + n;
        const size_t oldBlocks = blocks.size();
        blocks.resize(size_t((end + perBlock - 1) / perBlock));
        try {
            const auto firstBlock = size_t(first / perBlock);
            KUtils::parallelFor(threadManager, int(blocks.size() - firstBlock), [&](int i) {
                const size_t block = firstBlock + size_t(i);
                if (block >= oldBlocks) blocks[block] = newBlock();
                const int64_t start = int64_t(block) * perBlock;
                for (int64_t k = std::max(first, start); k < std::min(end, start + perBlock); k++)
                    write((*this)[k], int(k - first));
            });
        } catch (...) {
            blocks.resize(oldBlocks);
            throw;
        }
        count_ = end;
    }
    int64_t count() const { return count_; }
    T& operator[](int64_t i) { return blocks[size_t(i / perBlock)][i % perBlock]; }
    const T& operator[](int64_t i) const { return blocks[size_t(i / perBlock)][i % perBlock]; }
    int64_t getMemUsage() const { return int64_t(blocks.size()) * perBlock * int64_t(sizeof(T)); }
    void freeMem() {
        blocks.clear();
        count_ = 0;
    }

private:
    std::unique_ptr<T[]> newBlock() const {
        std::unique_ptr<T[]> block(new (std::nothrow) T[size_t(perBlock)]());
        if (!block) throw "[_SequenceBlock] Could not allocate memory";
        return block;
    }

    std::vector<std::unique_ptr<T[]>> blocks;
    int64_t count_ = 0;
    int perBlock;
};

// A sequence that several threads append to at once. Each may use the elements it made at any time; only when
// nobody appends may one go through all by index.
template<class T> class LockedSequence : public Sequence<T> {
public:
    using Sequence<T>::Sequence;
    T* newElement() {
        std::lock_guard lock(mutex);
        return Sequence<T>::newElement();
    }
    template<class Write> void append(int64_t n, KUtils::ThreadManager* threadManager, const Write& write) {
        std::lock_guard lock(mutex);
        Sequence<T>::append(n, threadManager, write);
    }

private:
    std::mutex mutex;
};
