/*
 * Keeps one handle per key made of a file name and options, and counts its users. Getting a handle
 * reads nothing; the caller then loads it, takes its buffer and at last gives the handle back. An
 * image with a colour curve also holds a handle to the same image without one, and borrows its
 * pixels where the buffer can share them. Under the manager's lock a handle's lock may be taken,
 * but a thread that has only a handle's lock must not wait for the manager's.
 */
#include "bitmaps/manager/bitmap_manager.h"

#include "bitmaps/buffers/buffer_kinds.h"
#include "bitmaps/buffers/color_curve.h"
#include "bitmaps/buffers/klimg_buffer.h"
#include "bitmaps/buffers/sat_buffer.h"
#include "bitmaps/manager/asset_search.h"
#include "bitmaps/manager/multi_buffer.h"
#include "bitmaps/manager/tile_names.h"
#include "imageio/codec/image_error.h"
#include "imageio/files/image_files.h"
#include "sdk/progress/abort.h"
#include "sdk/progress/progress_callback.h"
#include "sdk/text/format.h"

#include <atomic>
#include <map>
#include <mutex>
#include <string>

namespace KUtils {

class BitmapHandle {
public:
    BitmapHandle(const BitmapLoadParams& p, BitmapHandle* source)
        : source(source),
          tileKind(getTileNameKind(p.fileName, nullptr)),
          fileName(p.fileName),
          layer(p.layer ? p.layer : ""),
          alpha(p.alpha ? p.alpha : ""),
          bufferKind(p.bufferKind),
          filterType(p.filterType),
          useWindows(p.useWindows),
          useLuminanceAlpha(p.useLuminanceAlpha),
          curve(p.colorSpace, p.gamma) {}

    // The first caller works under the lock; others wait for it and leave without an error. An
    // attempt counts even if it fails or is aborted, so only unload() allows another one.
    ErrorCode load(ResourceManager* resources, ThreadManager* threads, ProgressCallback* progress,
                   BmpManager& manager, AssetResolver* resolver) {
        if (loadAttempted.load(std::memory_order_acquire)) return {};
        std::lock_guard guard(lock);
        if (loadAttempted) return {};
        ErrorCode result;
        const bool aborted = progress && progress->GetAbort();
        if (!aborted) {
            buffer = newBuffer(resources, threads, progress, manager, resolver);
            // The source reads the file and reports its errors. Its lock is taken inside this one,
            // which cannot end in a circle, as a source has no source itself. A buffer that cannot
            // share reads the file on its own.
            if (source && buffer->canShare()) {
                result = source->load(resources, threads, progress, manager, resolver);
                shareBuffer();
                loadAttempted.store(true, std::memory_order_release);
                return result;
            }
            result = loadBuffer(progress);
            const bool noCopy = result.getErrorCode() == int(ImgErrorCode::write);
            if (noCopy && bufferKind == bufferTileCache && !(progress && progress->GetAbort())) {
                if (progress)
                    progress->WarningMsg("Cannot write a tiled copy of \"%s\"; it is read into memory.",
                                         fileName.c_str());
                buffer = newMipMap(resources, threads);
                result = loadBuffer(progress);
            }
            // the user's abort is no failure of the file
            if (result.error() && progress && progress->GetAbort()) {
                buffer.reset();
                result = {};
            } else {
                finishLoading(result, progress);
            }
        }
        // Release order, so that getBuffer(), which takes no lock, sees the finished buffer once
        // it sees true.
        loadAttempted.store(true, std::memory_order_release);
        return result;
    }

    void unload() {
        // destroyed without `lock`, as tiles need the resource manager's lock to go
        std::unique_ptr<BmpFloatBuf> unloaded;
        // Comes after `unloaded`, so at the end of the scope the lock is given up first and the
        // pixels go second.
        std::lock_guard guard(lock);
        if (buffer) debugPrintf("Bitmap file \"%s\" unloaded.\n", fileName.c_str());
        loadAttempted = false;
        unloaded = std::move(buffer);
    }

    BmpFloatBuf* getBuffer() const {
        return loadAttempted.load(std::memory_order_acquire) ? buffer.get() : nullptr;
    }
    void setFilterType(int type) {
        std::lock_guard guard(lock);
        if (auto* mipMap = dynamic_cast<MipMapBmpFloatBuf*>(buffer.get())) mipMap->setFilterType(type);
    }

    // The set itself stays, and loads its tiles again when lookups need them.
    void releaseTiles() {
        std::lock_guard guard(lock);
        if (buffer && tileKind) buffer->freeMem();
    }

    int references = 1; // counted by the BmpManager, under its lock
    // The same image without a curve, which lends its pixels. Null if this one has no curve.
    BitmapHandle* const source;
    const int tileKind;

private:
    std::unique_ptr<BmpFloatBuf> newBuffer(ResourceManager* resources, ThreadManager* threads,
                                           ProgressCallback* progress, BmpManager& manager,
                                           AssetResolver* resolver) {
        // A tiled name is a pattern and no file to look for, so it goes before the check; the set
        // checks each tile when it loads it.
        if (tileKind) return newMultiBuffer(fileName, resources, threads, manager, resolver);
        reportMissingAsset(fileName, progress, resolver, manager.getAbortOnMissingAsset());
        if (!mayReadAsset(fileName)) fileName.clear();
        // no other buffer reads render images
        if (bufferKind == bufferTileCache || isKLImgFileName(fileName.c_str()))
            return newKLImgBmpBuffer(resources, threads);
        if (bufferKind == bufferSummedArea) return newSATBmpFloatBuf(fileName.c_str());
        return newMipMap(resources, threads);
    }
    std::unique_ptr<BmpFloatBuf> newMipMap(ResourceManager* resources, ThreadManager* threads) {
        auto mipMap = createTextureBuffer(resources, threads, fileName.c_str());
        mipMap->setFilterType(filterType);
        return mipMap;
    }

    // A source without a buffer, as after an abort, leaves this handle without one too. The curve
    // is passed without asking whether it is linear, since only a curved image has a source.
    void shareBuffer() {
        BmpFloatBuf* whole = source->getBuffer();
        if (!whole) return buffer.reset();
        buffer->setCurve(&curve);
        buffer->share(*whole);
        buffer->initFiltering(bufferKind > 0);
    }
    ErrorCode loadBuffer(ProgressCallback* progress) {
        buffer->setCurve(curve.isLinear() ? nullptr : &curve);
        return buffer->load(fileName.c_str(), layer.empty() ? nullptr : layer.c_str(),
                            alpha.empty() ? nullptr : alpha.c_str(), progress, useWindows);
    }

    void finishLoading(const ErrorCode& result, ProgressCallback* progress) {
        // The failed buffer is kept without filtering, so a caller may get a buffer whose file
        // could not be read.
        if (result.error()) {
            char text[512];
            result.getErrorString(text, sizeof text);
            if (progress)
                progress->WarningMsg("Bitmap file \"%s\" failed to load: %s", fileName.c_str(), text);
            // A good file whose texture would be missing, perhaps in the buckets of one machine only.
            if (progress && result.getErrorCode() == int(ImgErrorCode::memory)) {
                progress->ErrorMsg("Not enough memory for \"%s\"; aborting render", fileName.c_str());
                progress->SetAbort(abortFailed);
            }
            return;
        }
        // A layer or alpha that was asked for goes before the luminance.
        if (useLuminanceAlpha && layer.empty() && alpha.empty()) buffer->alphaFromLuminance();
        buffer->initFiltering(bufferKind > 0);
        if (progress) progress->InfoMsg("Bitmap file \"%s\" loaded.", fileName.c_str());
    }

    std::mutex lock;
    std::atomic<bool> loadAttempted = false;
    std::unique_ptr<BmpFloatBuf> buffer;
    std::string fileName, layer, alpha;
    int bufferKind, filterType, useWindows, useLuminanceAlpha;
    const ColorCurve curve;
};

namespace {

// The default options turn "a.png" into "a.png_f1_i0_d1_m0_c" followed by the curve's id.
std::string makeBitmapKey(const BitmapLoadParams& p) {
    char options[128];
    safeSprintf(options, sizeof options, "_f%i_i%i_d%i_m%i_c%i", p.bufferKind, p.filterType, p.useWindows,
                p.useLuminanceAlpha, ColorCurve(p.colorSpace, p.gamma).getId());
    return std::string(p.fileName) + options;
}

class DefaultBmpManager final : public BmpManager {
public:
    DefaultBmpManager(bool keepLoaded, AssetResolver* resolver)
        : keepLoaded(keepLoaded), resolver(resolver) {}
    ~DefaultBmpManager() override { unloadAll(1); }

    BitmapHandle* getBitmapHandle(const BitmapLoadParams* params) override {
        if (!params || !params->fileName) return nullptr;
        std::lock_guard guard(lock);
        BitmapHandle* source = nullptr;
        // The plain image gets a reference at every request, as every release gives one back: two
        // requests for a curved image add 2 to both counts. The inner call goes no deeper, because
        // its curve is linear.
        if (!ColorCurve(params->colorSpace, params->gamma).isLinear()) {
            BitmapLoadParams plain = *params;
            plain.colorSpace = ColorCurve::linear;
            source = getBitmapHandle(&plain);
        }
        // A new key gives a null pointer here. A handle that nobody uses is still in the map, and
        // its count goes from 0 to 1 again.
        auto& handle = handles[makeBitmapKey(*params)];
        if (handle)
            handle->references++;
        else
            handle = std::make_unique<BitmapHandle>(*params, source);
        return handle.get();
    }
    void releaseBitmapHandle(BitmapHandle* handle) override {
        if (!handle) return;
        std::lock_guard guard(lock);
        // A set of tiles releases its tiles as it goes, which leads back here on the same thread.
        if (--handle->references == 0 && !keepLoaded) handle->unload();
        releaseBitmapHandle(handle->source);
    }
    BmpFloatBuf* getBitmapBuffer(BitmapHandle* handle) override {
        return handle ? handle->getBuffer() : nullptr;
    }

    void unloadAll(int destroyHandles) override {
        std::lock_guard guard(lock);
        // All are unloaded before any is destroyed, since a set of tiles releases handles of this
        // same map. Releasing erases no entry, so the loop is not disturbed.
        for (auto& [key, handle] : handles) handle->unload();
        if (destroyHandles) handles.clear();
    }

    ErrorCode loadBitmap(BitmapHandle* handle, ResourceManager* resources, ThreadManager* threads,
                         ProgressCallback* progress) override {
        if (!handle) return ErrorCode("DefaultBmpManager::loadBitmap", -1, "Invalid handle");
        // Runs without the manager's lock, so that different images load side by side.
        return handle->load(resources, threads, progress, *this, resolver);
    }
    void unloadBitmap(BitmapHandle* handle) override {
        if (handle) handle->unload();
    }
    void setFilterType(BitmapHandle* handle, int type) override {
        if (handle) handle->setFilterType(type);
    }
    int getTileKind(BitmapHandle* handle) override { return handle ? handle->tileKind : 0; }
    void setAbortOnMissingAsset(int on) override { abortOnMissing = on; }
    int getAbortOnMissingAsset() override { return abortOnMissing; }
    void releaseTiles() override {
        std::lock_guard guard(lock);
        for (auto& [key, handle] : handles) handle->releaseTiles();
    }

private:
    std::recursive_mutex lock;
    std::map<std::string, std::unique_ptr<BitmapHandle>> handles;
    const bool keepLoaded;
    AssetResolver* const resolver;
    // Atomic instead of guarded: a load reads it under a handle's lock, for which another thread
    // may be waiting with the manager's lock in hand.
    std::atomic<int> abortOnMissing = 0;
};

} // namespace

BmpManager* newDefaultBmpManager(AssetResolver* resolver) { return new DefaultBmpManager(false, resolver); }
BmpManager* newDefaultBmpManager(int keepLoaded, AssetResolver* resolver) {
    return new DefaultBmpManager(keepLoaded, resolver);
}
void deleteDefaultBmpManager(BmpManager* manager) { delete manager; }

} // namespace KUtils
