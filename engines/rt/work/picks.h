#pragma once

// The host's question what lies under a point of the image. It goes out with a bundle and comes back with its
// result.

#include "engines/rt/work/bundle.h"

#include <array>
#include <mutex>

namespace KUtils {

class Picks {
public:
    void request(const PickRequest&, RTPickCallback*); // in the place of one that is not answered yet
    std::optional<PickRequest> send();                 // the one that waits
    void answer(const ResultBlock::Pick&);

    // A row is a kind of hit, 1 to 5. The entries stay the host's, sorted by their keys.
    void setLookupTable(uint32_t row, std::span<const RTLookupEntry>);
    // The record of the last entry whose key is not above this one; null: none.
    const int* findPickRecord(int row, int64_t key);

private:
    enum State { none, pending, sent };

    std::mutex mutex;
    State state = none;
    PickRequest wanted{};
    RTPickCallback* callback = nullptr;
    std::array<std::span<const RTLookupEntry>, 5> tables;
};

} // namespace KUtils
