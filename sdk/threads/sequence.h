#pragma once

// Storage that grows by blocks and never moves an element once it has been handed out.

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

template<class T>
class Sequence {
public:
    explicit Sequence(int perBlock = 100) : perBlock(perBlock) {}

    T* newElement() {
        if (blocks.empty() || count_ == int64_t(blocks.size()) * perBlock) addBlock();
        return &(*this)[count_++];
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
    void addBlock() {
        T* block = new (std::nothrow) T[size_t(perBlock)]();
        if (!block) throw "[_SequenceBlock] Could not allocate memory";
        blocks.emplace_back(block);
    }

    std::vector<std::unique_ptr<T[]>> blocks;
    int64_t count_ = 0;
    int perBlock;
};

// Hands elements out to several threads at once. Each may use its own at any time; going through all of them
// by index is for when nobody adds.
template<class T>
class LockedSequence : public Sequence<T> {
public:
    using Sequence<T>::Sequence;
    T* newElement() {
        std::lock_guard lock(mutex);
        return Sequence<T>::newElement();
    }

private:
    std::mutex mutex;
};
