#pragma once

// What the render loop asks while other machines take part, on the workstation and on a render server alike.
// No lock is held while the host is called.

#include "core/render/bucket.h"

#include <kelo/engine.h>

#include <functional>
#include <memory>
#include <vector>

namespace KUtils {

class RemoteWork {
public:
    virtual ~RemoteWork() = default;

    // Around renderImage.
    virtual void beginImage() {}
    virtual void endImage() {}

    // The buckets of an image are shared. Those that other machines have rendered go to deliver, on any
    // thread.
    using Deliver = std::function<void(KLRegionData&)>;
    virtual void beginBuckets(const Table<RegionChannelCallback*>& channels, const std::vector<Bucket>&,
                              Deliver) = 0;
    // Waits for a bucket to render here. False: there are no more, or the render was aborted.
    virtual bool take(Bucket&) = 0;
    virtual void finish(const Bucket&, KLRegionData*) = 0; // null: it was not rendered here
    virtual void endBuckets() {}

    // The work of a progressive engine whose task is on another machine.
    virtual int getRenderData(int dataIndex, int frame, void** bundle, int* size) { return noMoreBundles; }
    virtual int sendResult(int samples, int frame, const void* block, int size) { return 1; }
    virtual void beginEdits() {} // of the scene; they end before more work is asked for
};

// Sends the scene to the servers that are there. Null: the workstation renders alone.
std::shared_ptr<RemoteWork> connectServers(KeloRenderer&);

} // namespace KUtils
