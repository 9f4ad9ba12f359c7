// The render server's side: takes the scene of one workstation at a time and renders the buckets that it asks
// for.

#include "bitmaps/manager/asset_search.h"
#include "core/network/message_link.h"
#include "core/network/remote_work.h"
#include "core/network/scene_files.h"
#include "core/render/guard.h"
#include "core/renderer_state.h"
#include "imageio/region/region_data.h"
#include "platform/file.h"
#include "platform/host.h"
#include "sdk/files/replacement_file.h"
#include "sdk/files/stream.h"
#include "sdk/progress/simplified_progress.h"

#include <kelo/core.h>

#include <condition_variable>
#include <deque>
#include <list>
#include <optional>
#include <set>
#include <thread>

namespace KUtils {

namespace {

using namespace std::chrono_literals;

struct Host {
    KeloRenderer* renderer;
    KeloDistributedRenderer* callbacks;
    ProgressCallback* progress;
};

// Hands messages from the thread that reads them to those that need them.
template<class T> class Inbox {
public:
    // Waits while the inbox is full.
    void push(T item) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return closed || items.size() < mostItems; });
        items.push_back(std::move(item));
        changed.notify_all();
    }
    // Waits for the first item and takes it. Empty: keep wants it to stay, or the inbox is closed.
    template<class Keep> std::optional<T> pop(Keep keep) {
        std::unique_lock lock(mutex);
        changed.wait(lock, [&] { return closed || !items.empty(); });
        if (items.empty() || keep(items.front())) return {};
        std::optional<T> item(std::move(items.front()));
        items.pop_front();
        changed.notify_all();
        return item;
    }
    std::optional<T> pop() {
        return pop([](const T&) { return false; });
    }
    bool startsWith(const T& item) {
        std::lock_guard lock(mutex);
        return closed || (!items.empty() && items.front() == item);
    }
    void close() {
        std::lock_guard lock(mutex);
        closed = true;
        changed.notify_all();
    }

private:
    static constexpr size_t mostItems = 4096;
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<T> items;
    bool closed = false;
};

struct BucketOrder {
    int x0, y0, x1, y1, width, height;
    bool operator==(const BucketOrder&) const = default;
};
constexpr BucketOrder imageIsOver{-1, -1, -1, -1, -1, -1};

// Passes progress and messages on to the host. The workstation gets the errors and, while an image is
// rendered, the warnings, too: it has met those of the scene and its edits itself, but not what is wrong in
// this server's part of the image.
class Relay final : public SimplifiedProgressCallback {
public:
    Relay(ProgressCallback* host, MessageLink& link) : host(host), link(link) {}

    int GetAbort() override { return host ? host->GetAbort() : SimplifiedProgressCallback::GetAbort(); }
    void SetAbort(int value) override {
        host ? host->SetAbort(value) : SimplifiedProgressCallback::SetAbort(value);
    }
    void WriteLine(const char* text) override { WriteMessage(messageInfo, text); }
    void WriteMessage(int level, const char* text) override {
        if (host) host->DumpMsg(0, level, "%s", text);
        if (level <= (rendersImage ? messageWarning : messageError))
            link.send(MessageType::text, level, text, std::strlen(text));
    }

    std::atomic<bool> rendersImage = false;

private:
    ProgressCallback* const host;
    MessageLink& link;
};

// One workstation, from its greeting to its end.
class Session final : public RemoteWork {
public:
    Session(const Host& host, platform::Socket socket, FileCopies& copies)
        : host(host), link(std::move(socket)), copies(copies) {}
    void run(std::timed_mutex& turn); // whoever holds the turn has the renderer
    bool isServed() const { return served; }
    void close() { link.close(); }

    void beginBuckets(const Table<RegionChannelCallback*>&, const std::vector<Bucket>&, Deliver) override {}
    bool take(Bucket&) override;
    void finish(const Bucket&, KLRegionData*) override;
    int getRenderData(int dataIndex, int frame, void** bundle, int* size) override;
    int sendResult(int samples, int frame, const void* block, int size) override;
    void beginEdits() override { progress.rendersImage = false; }

private:
    void read();
    void closeInboxes();
    void abort() {
        abortWanted = true;
        progress.SetAbort(1);
    }
    bool handle(const Message&);
    bool takeScene(const Message& info);
    bool renderFrame(const Message& info);
    void endScene();
    std::string fetchFile(const std::string& name, const std::string& own);
    std::string receiveFile(const std::string& name, const FileState&);
    template<class File> int store(File&, std::string_view bytes);
    FilePart askForFile(const std::string& name, int64_t offset);

    const Host host;
    MessageLink link;
    Relay progress{host.progress, link};
    std::atomic<bool> served = false;
    Inbox<Message> orders, data, files;
    Inbox<BucketOrder> buckets;
    int64_t mostPixels = 0;                // of a bucket, for which this machine has the memory
    std::atomic<bool> abortWanted = false; // by the workstation
    std::mutex asking, fetching;
    FileCopies& copies;          // the server's; only the session that has the renderer uses them
    std::set<std::string> given; // the paths that the scene's files got: they may be looked up once more
    PStream* stream = nullptr;
    bool hasScene = false;
    KeloSequenceData* sequence = nullptr;    // once the scene is set up
    ProgressCallback* ownProgress = nullptr; // the sequence's progress callback before
};

// A workstation gets the renderer with its first message, not when it connects: an idle connection blocks
// nobody.
void Session::run(std::timed_mutex& turn) {
    Message first;
    if (!link.greet() || !link.receive(first, MessageLink::scenePart)) return;
    // Waits a little, as the scene before this one may be ending. By the system's clock: the thread sanitizer
    // does not know of waits by the steady one.
    const std::unique_lock lock(turn, std::chrono::system_clock::now() + link.longestSilence / 4);
    if (!lock) return progress.ErrorMsg("The server is busy with the scene of another workstation\n");
    served = true;
    orders.push(std::move(first));
    std::thread reader([this] { read(); });
    guarded(&progress, "render server", [&] {
        for (std::optional<Message> order; (order = orders.pop()) && handle(*order);) {
        }
    });
    link.close();
    closeInboxes(); // the reader may be waiting for room
    reader.join();
    guarded(&progress, "render server", [&] { endScene(); });
}

void Session::closeInboxes() {
    buckets.close();
    data.close();
    files.close();
    orders.close();
}

// Never waits for the render, so that an abort gets through.
void Session::read() {
    guarded(&progress, "render server", [&] {
        for (Message message; link.receive(message);) {
            BucketOrder bucket;
            if (message.type == MessageType::bucket && message.read(bucket))
                buckets.push(bucket);
            else if (message.type == MessageType::frameEnd)
                buckets.push(imageIsOver);
            else if (message.type == MessageType::data)
                data.push(std::move(message));
            else if (message.type == MessageType::file)
                files.push(std::move(message));
            else if (message.type == MessageType::abort)
                abort();
            else
                orders.push(std::move(message));
        }
    });
    abort();
    closeInboxes();
}

bool Session::handle(const Message& order) {
    switch (order.type) {
    case MessageType::sceneBytes: {
        if (!stream) stream = host.callbacks->newSceneStream(0);
        if (!stream || (!stream->isOpen() && stream->open())) return false;
        if (const int error = store(*stream, order.bytes))
            throw std::runtime_error("Cannot keep the scene: " + std::string(std::strerror(error)));
        return true;
    }
    case MessageType::sceneEnd:
        return takeScene(order);
    case MessageType::frame:
        return renderFrame(order);
    case MessageType::sequenceEnd:
        endScene();
        return true;
    default:
        return false;
    }
}

bool Session::takeScene(const Message& info) {
    if (!stream || sequence || int(info.bytes.size()) < host.callbacks->getSequenceInfo(nullptr))
        return false;
    stream->flush();
    hasScene = true;
    host.callbacks->setScene(stream);
    host.callbacks->deleteSceneStream(std::exchange(stream, nullptr), 0);
    std::string record = info.bytes;
    sequence = host.callbacks->getSequenceData(record.data());
    if (!sequence) return false;
    if (abortWanted) abort(); // came while the scene was on its way: the host has just forgotten it
    sequence->isServer = 1;
    ownProgress = std::exchange(sequence->progress, &progress);
    if (!getFolderForCopies().empty())
        setAssetSource(
            [this](const std::string& name, const std::string& own) { return fetchFile(name, own); });
    host.renderer->getState()->remoteWork = std::shared_ptr<RemoteWork>(this, [](RemoteWork*) {});
    return host.renderer->beginSequence(sequence);
}

bool Session::renderFrame(const Message& info) {
    if (!sequence || int(info.bytes.size()) < host.callbacks->getFrameInfo(nullptr)) return false;
    std::string record = info.bytes;
    KeloFrameData* frame = host.callbacks->getFrameData(record.data());
    if (!frame || !host.renderer->beginFrame(frame)) return false;
    constexpr uint64_t pixelSize = 200;     // about what a pixel takes while its bucket is rendered
    constexpr uint64_t megapixel = 1 << 20; // is taken in any case: some systems tell no memory
    mostPixels = int64_t(std::max(platform::memory().available / pixelSize, megapixel));
    KeloImageData* image = host.callbacks->getImageData();
    host.renderer->renderImage(image ? *image : KeloImageData());
    progress.rendersImage = false;
    host.renderer->endFrame();
    if (isAborted(host.progress) && !abortWanted)
        return false; // the workstation gives the work to others when the connection ends
    while (std::optional<BucketOrder> left = buckets.pop())
        if (*left == imageIsOver) return true;
    return false;
}

void Session::endScene() {
    if (stream) host.callbacks->deleteSceneStream(std::exchange(stream, nullptr), 0);
    if (sequence) {
        host.renderer->endSequence();
        sequence->progress = ownProgress;
        std::exchange(sequence, nullptr)->isServer = 0;
        setAssetSource(nullptr);
        given.clear();
        copies.endScene();
    }
    if (std::exchange(hasScene, false)) host.callbacks->doneScene();
}

bool Session::take(Bucket& bucket) {
    std::optional<BucketOrder> order =
        buckets.pop([](const BucketOrder& next) { return next == imageIsOver; });
    if (!order || progress.GetAbort()) return false;
    const KeloFrameData& frame = *host.renderer->getFrameData();
    const bool inside = order->x0 >= 0 && order->y0 >= 0 && order->x0 < order->x1 && order->y0 < order->y1 &&
                        order->x1 <= frame.bmp_width && order->y1 <= frame.bmp_height;
    const bool fits = inside && int64_t(order->x1 - order->x0) * (order->y1 - order->y0) <= mostPixels;
    bucket = {order->x0, order->y0, order->x1, order->y1};
    if (!fits) link.close();
    progress.rendersImage = true;
    return fits;
}

// After a bucket that failed the connection ends, and other machines render it.
void Session::finish(const Bucket&, KLRegionData* region) {
    if (!region && !abortWanted) link.close();
    if (!region) return;
    std::string pixels(size_t(region->getBuffer(nullptr, 0)), 0);
    if (region->getBuffer(reinterpret_cast<uint8_t*>(pixels.data()), int(pixels.size())))
        link.send(MessageType::bucketResult, pixels.data(), pixels.size());
}

// One request at a time: answers carry nothing that says what was asked.
int Session::getRenderData(int dataIndex, int frame, void** bundle, int* size) {
    std::lock_guard lock(asking);
    const int request[] = {dataIndex, frame};
    if (buckets.startsWith(imageIsOver) || !link.send(MessageType::dataRequest, request))
        return noMoreBundles;
    std::optional<Message> answer = data.pop();
    int status = noMoreBundles;
    if (!answer || !answer->read(status)) return noMoreBundles;
    const size_t length = answer->bytes.size() - sizeof status;
    if (status != bundleGiven || length == 0) return status == bundleGiven ? noBundleNow : status;
    *bundle = std::malloc(length);
    if (!*bundle) return noMoreBundles;
    std::memcpy(*bundle, answer->bytes.data() + sizeof status, length);
    *size = int(length);
    progress.rendersImage = true; // if the bundle holds edits, beginEdits takes this back
    return bundleGiven;
}

int Session::sendResult(int samples, int frame, const void* block, int size) {
    const int head[] = {samples, frame};
    return link.send(MessageType::samples, head, block, size_t(std::max(size, 0))) ? 0 : 1;
}

// --- files of the workstation

// Returns the path of this server's own file if it has the same contents as the workstation's, or else of a
// copy, or an empty one where the workstation lacks the file too: any other file, such as an old one of the
// same name, would make this server's buckets differ from the others. If the workstation has the file but
// sends none, the own one has to do; without it the render ends here.
std::string Session::fetchFile(const std::string& name, const std::string& own) {
    std::lock_guard lock(fetching); // one request at a time: an answer does not say to which it belongs
    if (!own.empty() && given.contains(name)) return name;
    std::string path;
    guarded(&progress, "render server", [&] {
        const FileState state = askForFile(name, FileRequest::stateOnly).state;
        if (state.size == FileState::missing || progress.GetAbort()) return;
        if (state.size < 0 && own.empty()) throw std::runtime_error("Missing asset \"" + name + "\"");
        const auto isWanted = [this] { return !progress.GetAbort(); };
        path = state.size < 0 || copies.isSame(own, state, isWanted) ? own : copies.find(name, state);
        if (path.empty()) path = receiveFile(name, state);
        given.insert(path);
    });
    if (path.empty() && progress.GetAbort()) return own; // a render that ends misses no file
    return path;
}

// Old copies make room on a full disk. Gives 0 or the system's error number.
template<class File> int Session::store(File& file, std::string_view bytes) {
    while (!bytes.empty()) {
        unsigned written = 0;
        const int error = file.write(bytes.data(), unsigned(bytes.size()), written);
        bytes.remove_prefix(written);
        const bool isFull = error == ENOSPC || error == EDQUOT;
        if (isFull && copies.dropOldest()) continue;
        if (error || !written) return error ? error : EIO;
    }
    return 0;
}

std::string Session::receiveFile(const std::string& name, const FileState& state) {
    const std::string path = copies.newPath(name);
    ReplacementFile place;
    platform::File file;
    int error = place.create(path.c_str());
    if (!error) error = file.open(place.path(), false, true, platform::File::existing);
    for (int64_t offset = 0; !error && offset < state.size;) {
        const FilePart part = askForFile(name, offset);
        if (progress.GetAbort()) return {};
        if (part.state != state || part.bytes.empty() || int64_t(part.bytes.size()) > state.size - offset)
            throw std::runtime_error("\"" + name + "\" has changed while it was sent");
        error = store(file, part.bytes);
        offset += int64_t(part.bytes.size());
    }
    if (!error) error = file.close();
    if (!error) error = place.replace();
    if (error) throw std::runtime_error("Cannot keep \"" + name + "\": " + std::strerror(error));
    copies.add(name, state, path);
    return path;
}

FilePart Session::askForFile(const std::string& name, int64_t offset) {
    FilePart part;
    std::optional<Message> answer;
    if (link.send(MessageType::fileRequest, FileRequest{offset}, name.data(), name.size()))
        answer = files.pop();
    if (answer && answer->read(part.state)) part.bytes = answer->bytes.substr(sizeof part.state);
    return part;
}

// Gives each workstation that calls a thread. One of them at a time has the renderer.
class Server {
public:
    Server(const Host& host, platform::Listener&& opened)
        : host(host), listener(std::move(opened)), thread([this] { run(); }) {}
    ~Server() {
        listener.close();
        thread.join();
        for (Caller& caller : callers) caller.session.close();
    }

private:
    struct Caller {
        Caller(const Host& host, platform::Socket socket, FileCopies& copies, std::timed_mutex& turn)
            : session(host, std::move(socket), copies), thread([this, &turn] { run(turn); }) {}
        void run(std::timed_mutex& turn) {
            guarded(nullptr, "render server", [&] { session.run(turn); });
            session.close();
            isGone = true;
        }

        Session session;
        std::atomic<bool> isGone = false;
        std::jthread thread;
    };

    void run() {
        while (platform::Socket socket = listener.accept()) {
            callers.remove_if([](const Caller& caller) { return caller.isGone.load(); });
            makeRoom();
            guarded(nullptr, "render server",
                    [&] { callers.emplace_back(host, std::move(socket), copies, turn); });
        }
    }

    // Closes the oldest connection that has not been served yet.
    void makeRoom() {
        constexpr size_t mostCallers = 64;
        if (callers.size() < mostCallers) return;
        const auto oldest =
            std::ranges::find_if(callers, [](const Caller& c) { return !c.session.isServed(); });
        if (oldest == callers.end()) return;
        oldest->session.close();
        callers.erase(oldest);
    }

    const Host host;
    platform::Listener listener;
    FileCopies copies;
    std::timed_mutex turn; // held by the session that uses the renderer and the copies
    std::list<Caller> callers;
    std::thread thread;
};

std::mutex serverMutex;
std::unique_ptr<Server> server;

} // namespace

ErrorCode initServer(KeloRenderer* renderer, KeloDistributedRenderer* host, int port,
                     ProgressCallback* progress) {
    std::lock_guard lock(serverMutex);
    if (!renderer || !host) return ErrorCode("initServer", 1, "No renderer to serve with");
    if (server) return ErrorCode("initServer", 1, "This process is a render server already");
    platform::Listener listener;
    std::string error;
    if (!listener.open(port, error)) return ErrorCode("initServer", 2, "Port %d: %s", port, error.c_str());
    server = std::make_unique<Server>(Host{renderer, host, progress}, std::move(listener));
    return {};
}

void doneServer() {
    std::unique_ptr<Server> ending;
    std::lock_guard lock(serverMutex);
    ending = std::move(server);
}

} // namespace KUtils
