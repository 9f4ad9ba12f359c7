// The workstation's side: sends its scene to the render servers, shares its buckets with them, and answers
// their engines.

#include "core/network/message_link.h"
#include "core/network/remote_work.h"
#include "core/network/scene_files.h"
#include "core/render/guard.h"
#include "core/renderer_state.h"
#include "imageio/region/region_data.h"
#include "platform/environment.h"
#include "sdk/files/path_lists.h"
#include "sdk/files/stream.h"

#include <kelo/core.h>
#include <kelo/engine.h>

#include <condition_variable>
#include <deque>
#include <future>
#include <thread>

namespace KUtils {

namespace {

using namespace std::chrono_literals;
using Clock = MessageLink::Clock;

using Client = KeloRendererState::RenderClient;

struct Server {
    Server(std::string name, platform::Socket socket) : name(std::move(name)), link(std::move(socket)) {}
    bool isFit() const { return alive && givenUp.empty(); }

    const std::string name;
    MessageLink link;
    uint32_t number = 0; // from 1 on
    int threads = 1;
    bool alive = true;
    std::vector<Bucket> taken; // sent and not yet back
    int returned = 0;          // buckets of this image
    // Buckets that the server still owes and that are rendered here, too. It gets no others until it has
    // answered these.
    std::vector<Bucket> givenUp;
    Clock::time_point lastResult;
    bool isReported = false; // as one that hangs
    // When the part of the scene or of a file that is being sent must have arrived.
    std::atomic<Clock::time_point> partDeadline = Clock::time_point::max();
    std::thread reader, feeder;
};

// "host" or "host:port". Throws when nobody is there.
std::unique_ptr<Server> callServer(const std::string& address, int port) {
    std::string host = address, error;
    if (size_t colon = host.find(':');
        colon != std::string::npos && host.find(':', colon + 1) == std::string::npos) {
        port = std::atoi(host.c_str() + colon + 1);
        host.resize(colon);
    }
    platform::Socket socket = platform::Socket::connect(host, port, error);
    if (!socket) throw std::runtime_error("No render server at " + address + ": " + error);
    auto server = std::make_unique<Server>(address, std::move(socket));
    server->threads = server->link.greet();
    if (server->threads == 0)
        throw std::runtime_error(address + " does not answer, or is no render server of this version");
    return server;
}

std::string newInfo(int (KeloDistributedRenderer::*get)(void*), KeloDistributedRenderer& host) {
    std::string info(size_t(std::max((host.*get)(nullptr), 0)), 0);
    if (!info.empty()) (host.*get)(info.data());
    return info;
}

// A stranger's text on its way to a terminal.
std::string toPrintable(std::string text) {
    constexpr size_t longest = 400;
    text.resize(std::min(text.find_last_not_of('\n') + 1, longest));
    std::ranges::replace_if(
        text, [](unsigned char c) { return std::iscntrl(c); }, ' ');
    return text;
}

class Workstation : public RemoteWork {
public:
    explicit Workstation(KeloRenderer& renderer)
        : renderer(renderer),
          client(renderer.getState()->client),
          progress(renderer.getSequenceData()->progress),
          files(renderer) {
        auto* local = queryInterface<SequenceDataDRUseLocalhost>(renderer.getSequenceData());
        threadsHere = !local || local->useLocalhost ? renderer.getSequenceData()->numThreads : 0;
    }
    ~Workstation() override;

    void connect(const std::string& hosts);
    bool sendScene(); // false: there is nobody or nothing to send

    void beginImage() override;
    void endImage() override;
    void beginBuckets(const Table<RegionChannelCallback*>&, const std::vector<Bucket>&, Deliver) override;
    bool take(Bucket& bucket) override { return take(nullptr, bucket); }
    void finish(const Bucket&, KLRegionData*) override;
    void endBuckets() override;

private:
    void watch(std::stop_token);
    void hangUp();
    bool take(Server*, Bucket&);
    bool isHanging(const Server&) const;
    void warnIfHanging(Server&);
    Server* findLate() const;
    // 1: a thread of this machine begins a bucket; -1: it ends one.
    void countHere(int change) {
        renderedHere += change;
        workHere -= change * (Clock::now() - bucketsBegan);
    }
    bool isFinished() const;
    bool hasServers() const {
        return std::ranges::any_of(servers, [](const auto& server) { return server->isFit(); });
    }
    void sendToAll(MessageType type, const std::string& bytes = {}) {
        for (auto& server : servers) server->link.send(type, bytes.data(), bytes.size());
    }
    void read(Server&);
    void tellEngineOfLoss(const Server&);
    void feed(Server&);
    void handle(Server&, const Message&);
    void takeResult(Server&, const Message&);
    void answer(Server&, const Message&);
    void sendFile(Server&, const Message&);
    void sendPart(Server&, MessageType, std::string_view head, std::string_view body);
    // Runs the action while the image lasts. deactivate waits for those that run, so that none outlives the
    // image.
    template<class Action> void whileActive(bool Workstation::*active, Action action) {
        std::unique_lock lock(mutex);
        if (!(this->*active)) return;
        calling++;
        lock.unlock();
        guarded(progress, "render server", action);
        lock.lock();
        calling--;
        changed.notify_all();
    }
    void deactivate(bool Workstation::*active) {
        std::unique_lock lock(mutex);
        this->*active = false;
        changed.notify_all();
        changed.wait(lock, [&] { return calling == 0; });
    }
    template<class... Args> void tell(MessageLevel level, const char* format, Args... args) {
        if (ProgressCallback* listener = client.progress ? client.progress : progress)
            listener->DumpMsg(0, level, format, args...);
    }

    KeloRenderer& renderer;
    const Client client;
    ProgressCallback* const progress; // of the render
    OfferedFiles files;
    int threadsHere; // 0: this machine is to be spared while there are servers
    std::vector<std::unique_ptr<Server>> servers;
    std::atomic<bool> isHangingUp = false;

    std::mutex mutex; // of everything below and of the servers' buckets
    std::condition_variable changed;
    std::deque<Bucket> waiting;
    Clock::time_point bucketsBegan;
    int renderedHere = 0, finishedHere = 0; // by local threads
    Clock::duration workHere{}; // the time of these buckets, less the end of each that is being rendered
    int calling = 0;
    bool imageActive = false, bucketsActive = false;
    const Table<RegionChannelCallback*>* channels = nullptr;
    Deliver deliver;

    std::jthread watchdog; // ends before the rest goes
};

// --- connections

// Calls all servers at once, since one that is switched off takes seconds to fail. When the render is aborted
// meanwhile, the calls end by themselves.
void Workstation::connect(const std::string& hosts) {
    struct Answer {
        std::unique_ptr<Server> server;
        std::string failure;
    };
    std::vector<std::future<Answer>> calls;
    for (const std::string& entry : splitPaths(hosts)) {
        std::packaged_task call([name = entry, port = client.port]() -> Answer {
            try {
                return {callServer(name, port), ""};
            } catch (const std::runtime_error& error) {
                return {nullptr, error.what()};
            }
        });
        calls.push_back(call.get_future());
        std::thread(std::move(call)).detach();
    }
    if (calls.empty()) tell(messageWarning, "KELO_DR_HOSTS names no render server\n");
    for (auto& called : calls) {
        while (!isAborted(progress) && called.wait_for(50ms) != std::future_status::ready) {
        }
        if (isAborted(progress)) break;
        auto [server, failure] = called.get();
        if (!server) {
            tell(messageWarning, "%s\n", failure.c_str());
            continue;
        }
        tell(messageInfo, "Render server %s has %d threads\n", server->name.c_str(), server->threads);
        servers.push_back(std::move(server));
    }
    for (uint32_t i = 0; i < servers.size(); i++) servers[i]->number = i + 1;
    for (auto& server : servers) server->reader = std::thread([this, &server = *server] { read(server); });
    watchdog = std::jthread([this](std::stop_token stop) { watch(stop); });
}

// Closes connections that would block a thread in send(): those that do not take a part of the scene or of a
// file in time, and all after an abort.
void Workstation::watch(std::stop_token stop) {
    constexpr int patience = 5; // rounds; by then servers that listen have been told of the abort
    int rounds = 0;
    while (rounds < patience) {
        if (!sleepFor(100ms, stop)) return;
        rounds = isAborted(progress) ? rounds + 1 : 0;
        for (auto& server : servers) {
            if (Clock::now() > server->partDeadline.load()) server->link.close();
            warnIfHanging(*server);
        }
    }
    hangUp();
}

void Workstation::hangUp() {
    isHangingUp = true;
    for (auto& server : servers) server->link.close();
    files.close();
}

bool Workstation::sendScene() {
    PStream* stream = servers.empty() ? nullptr : client.host->newSceneStream(1);
    if (!stream) return false;
    if (!stream->isOpen()) stream->open();
    std::string part(MessageLink::scenePart, 0);
    for (unsigned count = 0; stream->read(part.data(), unsigned(part.size()), count) == 0 && count > 0;) {
        for (auto& server : servers)
            sendPart(*server, MessageType::sceneBytes, {}, std::string_view(part).substr(0, count));
        if (count < part.size()) break;
    }
    client.host->deleteSceneStream(stream, 1);
    sendToAll(MessageType::sceneEnd, newInfo(&KeloDistributedRenderer::getSequenceInfo, *client.host));
    return true;
}

void Workstation::sendPart(Server& server, MessageType type, std::string_view head, std::string_view body) {
    server.partDeadline = Clock::now() + 2 * server.link.longestSilence;
    server.link.send(type, head.data(), head.size(), body.data(), body.size());
    server.partDeadline = Clock::time_point::max();
}

Workstation::~Workstation() {
    isHangingUp = true;
    sendToAll(MessageType::sequenceEnd);
    hangUp();
    for (auto& server : servers) server->reader.join();
    if (renderer.getState()->client.host == client.host) client.host->doneScene();
}

void Workstation::read(Server& server) {
    try {
        for (Message message; server.link.receive(message);) handle(server, message);
    } catch (const std::exception& error) {
        tell(messageWarning, "Render server %s: %s\n", server.name.c_str(), error.what());
    }
    server.link.close();
    if (!isHangingUp && !isAborted(progress))
        tell(messageWarning, "Render server %s is lost: the render goes on without it\n",
             server.name.c_str());
    {
        std::lock_guard lock(mutex);
        server.alive = false;
        waiting.insert(waiting.begin(), server.taken.begin(), server.taken.end()); // for other machines
        server.taken.clear();
        changed.notify_all();
    }
    whileActive(&Workstation::imageActive, [&] { tellEngineOfLoss(server); });
}

void Workstation::tellEngineOfLoss(const Server& server) {
    const DRRequest from{{server.number}};
    if (DRTask* task = renderer.getState()->engineTask) task->requesterLost(&from);
}

void Workstation::handle(Server& server, const Message& message) {
    switch (message.type) {
    case MessageType::bucketResult:
        return takeResult(server, message);
    case MessageType::dataRequest:
        return answer(server, message);
    case MessageType::fileRequest:
        return sendFile(server, message);
    case MessageType::samples: {
        struct {
            int count, frame;
        } head;
        constexpr size_t blockHeader = 16, sampleSize = 20;
        if (!message.read(head) || head.count < 0) break;
        const size_t size = message.bytes.size() - sizeof head;
        if (size < blockHeader + sampleSize * size_t(head.count)) break;
        whileActive(&Workstation::imageActive, [&] {
            if (DRTask* task = renderer.getState()->engineTask)
                task->receiveResult(int(server.number), head.count, 0, head.frame,
                                    message.bytes.data() + sizeof head, int(size));
        });
        return;
    }
    case MessageType::text:
        if (message.bytes.size() > sizeof(int))
            tell(messageWarning, "Render server %s: %s\n", server.name.c_str(),
                 toPrintable(message.bytes.substr(sizeof(int))).c_str());
        return;
    default:
        break;
    }
    server.link.close(); // it has sent what no server sends
}

// --- images

// The image is active before a server knows of it: one that asks for the image's work must not hear that
// there is no more. A server that was lost earlier, with its scene or after the last image, is news to the
// engine.
void Workstation::beginImage() {
    std::vector<const Server*> lost;
    {
        std::lock_guard lock(mutex);
        imageActive = true;
        for (const auto& server : servers)
            if (!server->alive) lost.push_back(server.get());
    }
    for (const Server* server : lost) tellEngineOfLoss(*server);
    sendToAll(MessageType::frame, newInfo(&KeloDistributedRenderer::getFrameInfo, *client.host));
}

void Workstation::endImage() {
    deactivate(&Workstation::imageActive);
    if (isAborted(progress)) sendToAll(MessageType::abort);
    sendToAll(MessageType::frameEnd);
}

void Workstation::beginBuckets(const Table<RegionChannelCallback*>& table, const std::vector<Bucket>& buckets,
                               Deliver function) {
    std::lock_guard lock(mutex);
    channels = &table;
    deliver = std::move(function);
    waiting.assign(buckets.begin(), buckets.end());
    renderedHere = finishedHere = 0;
    workHere = {};
    bucketsActive = true;
    bucketsBegan = Clock::now();
    for (auto& server : servers) {
        server->returned = 0;
        if (server->givenUp.empty()) server->lastResult = bucketsBegan;
    }
    for (auto& server : servers) server->feeder = std::thread([this, &server = *server] { feed(server); });
}

void Workstation::endBuckets() {
    deactivate(&Workstation::bucketsActive);
    for (auto& server : servers) server->feeder.join();
    std::lock_guard lock(mutex);
    for (auto& server : servers) {
        server->taken.clear();
        for (const Bucket& late : server->givenUp) late.claim(); // after an abort: no other image wants it
    }
}

void Workstation::feed(Server& server) {
    for (Bucket b; take(&server, b);) {
        const int rectangle[] = {b.x0, b.y0, b.x1, b.y1, b.x1 - b.x0, b.y1 - b.y0};
        server.link.send(MessageType::bucket, rectangle); // read() notices when the server is lost
    }
}

bool Workstation::isFinished() const {
    return waiting.empty() && renderedHere == 0 &&
           std::ranges::all_of(servers, [](const auto& server) { return server->taken.empty(); });
}

// Heartbeats don't tell a long bucket from one that never comes. A server hangs when it has returned nothing
// for half of the image's time, and for some time-outs at least: many if it may just be slow, as it has
// returned nothing yet, or if this machine is to be spared.
bool Workstation::isHanging(const Server& server) const {
    const int timeOuts = threadsHere > 0 && server.returned > 0 ? 2 : 30;
    const Clock::duration least = timeOuts * server.link.longestSilence;
    const Clock::time_point now = Clock::now();
    return now - server.lastResult > std::max(least, (now - bucketsBegan) / 2);
}

void Workstation::warnIfHanging(Server& server) {
    {
        std::lock_guard lock(mutex);
        if (!server.alive || server.givenUp.empty() || server.isReported || !isHanging(server)) return;
        server.isReported = true;
    }
    tell(messageWarning, "Render server %s returns no buckets: they are rendered here\n",
         server.name.c_str());
}

// A server whose buckets idle threads of this machine are to render. No image may take much longer than
// without the server. So they wait for the time that it has saved, and for that of two buckets each, as some
// buckets are longer than others.
Server* Workstation::findLate() const {
    const Clock::duration time = Clock::now() - bucketsBegan;
    const Clock::duration work = workHere + renderedHere * time, idleness = threadsHere * time - work;
    for (const auto& server : servers) {
        const bool isSlow =
            finishedHere > 0 && idleness > work / finishedHere * (server->returned + 2 * threadsHere);
        if (!server->taken.empty() && (isSlow || isHanging(*server))) return server.get();
    }
    return nullptr;
}

// Takes a bucket for a server, or for a thread of this machine. Where none is left it waits, as the buckets
// of a server that gets lost must be rendered again.
bool Workstation::take(Server* server, Bucket& bucket) {
    std::unique_lock lock(mutex);
    auto mayTake = [&] {
        if (waiting.empty()) return false;
        if (!server) return threadsHere > 0 || !hasServers();
        // Servers with many threads would take all of a small image, and nothing here could tell if they are
        // slow.
        const bool isKeptHere = threadsHere > 0 && waiting.size() == 1 && renderedHere + finishedHere == 0;
        return !isKeptHere && server->isFit() && server->taken.size() < 2 * size_t(server->threads);
    };
    while (!mayTake()) {
        if (!bucketsActive || isFinished() || (server && !server->alive)) return false;
        if (Server* late = server ? nullptr : findLate()) {
            late->taken.back().claimed = std::make_shared<std::atomic<bool>>(false);
            bucket = late->givenUp.emplace_back(late->taken.back());
            late->taken.pop_back();
            countHere(1);
            lock.unlock();
            warnIfHanging(*late);
            return true;
        }
        changed.wait_for(lock, 50ms);
        lock.unlock();
        const bool aborted = isAborted(progress);
        lock.lock();
        if (aborted) return false;
    }
    if (!bucketsActive || (server && !server->alive)) return false;
    bucket = waiting.front();
    waiting.pop_front();
    if (server)
        server->taken.push_back(bucket);
    else
        countHere(1);
    return true;
}

void Workstation::finish(const Bucket& bucket, KLRegionData* region) {
    std::lock_guard lock(mutex);
    countHere(-1);
    if (region)
        finishedHere++;
    else if (!bucket.isClaimed())
        bucketsActive = false;
    changed.notify_all();
}

void Workstation::takeResult(Server& server, const Message& message) {
    KLRegionData::FlatHeader header;
    if (!message.read(header)) return server.link.close();
    auto isThis = [&](const Bucket& b) {
        return b.x0 == header.region[0] && b.y0 == header.region[1] && b.x1 == header.region[2] &&
               b.y1 == header.region[3];
    };
    {
        std::lock_guard lock(mutex);
        server.lastResult = Clock::now();
        // Rendered here meanwhile. The answer may even be of an earlier image.
        if (std::erase_if(server.givenUp, [&](const Bucket& b) { return isThis(b) && b.isClaimed(); }))
            return;
        if (bucketsActive && std::ranges::none_of(server.taken, isThis) &&
            std::ranges::none_of(server.givenUp, isThis))
            return server.link.close();
    }
    whileActive(&Workstation::bucketsActive, [&] {
        KLRegionData region;
        region.setChannels(*channels);
        region.setRegion(header.region);
        region.allocBuffers();
        const int size = int(message.bytes.size());
        if (header.channelCount < channels->count() || size != region.getBuffer(nullptr, 0) ||
            !region.setBuffer(reinterpret_cast<const uint8_t*>(message.bytes.data()), size))
            return server.link.close();
        {
            // Before deliver, which may take long: nobody is to find this bucket late meanwhile.
            std::lock_guard lock(mutex);
            const auto late = std::ranges::find_if(server.givenUp, isThis);
            const bool isFirst =
                late == server.givenUp.end() ? std::erase_if(server.taken, isThis) > 0 : late->claim();
            std::erase_if(server.givenUp, isThis);
            if (!isFirst) return;
            server.returned++;
            changed.notify_all();
        }
        deliver(region);
    });
    std::lock_guard lock(mutex);
    std::erase_if(server.givenUp, isThis); // the server has answered, even if the image has ended meanwhile
}

void Workstation::answer(Server& server, const Message& message) {
    struct {
        int dataIndex, frame;
    } request;
    if (!message.read(request)) return server.link.close();
    int status = noMoreBundles; // stays so unless an image is being rendered
    void* bundle = nullptr;
    int size = 0;
    whileActive(&Workstation::imageActive, [&] {
        const DRRequest from{{server.number}};
        DRTask* task = renderer.getState()->engineTask;
        status = task ? task->getRenderData(&from, request.dataIndex, 0, request.frame, &bundle, &size)
                      : noBundleNow;
    });
    const bool isSent = server.link.send(MessageType::data, status, bundle, size_t(std::max(size, 0)));
    std::free(bundle);
    if (!isSent) server.link.close(); // edits can be too long for a message: the server would wait for ever
}

void Workstation::sendFile(Server& server, const Message& message) {
    constexpr size_t longestName = 4096;
    FileRequest request;
    if (!message.read(request) || message.bytes.size() > sizeof request + longestName)
        return server.link.close();
    const std::string name = message.bytes.substr(sizeof request);
    const FilePart part = files.read(name, request.offset);
    if (request.offset == 0)
        tell(messageInfo, "Render server %s is sent \"%s\"\n", server.name.c_str(), name.c_str());
    sendPart(server, MessageType::file, {reinterpret_cast<const char*>(&part.state), sizeof part.state},
             part.bytes);
}

} // namespace

std::shared_ptr<RemoteWork> connectServers(KeloRenderer& renderer) {
    if (!renderer.getState()->client.host || renderer.getSequenceData()->isServer) return nullptr;
    auto workstation = std::make_shared<Workstation>(renderer);
    workstation->connect(platform::getEnvironment("KELO_DR_HOSTS").value_or(""));
    if (workstation->sendScene()) return workstation;
    renderer.getSequenceData()->distributedRenderer = nullptr; // an engine would wait for servers
    return nullptr;
}

ErrorCode initClient(KeloRenderer* renderer, KeloDistributedRenderer* host, int port,
                     ProgressCallback* progress) {
    if (!renderer || !host) return ErrorCode("initClient", 1, "No renderer to share");
    Client& client = renderer->getState()->client;
    if (client.host) return ErrorCode("initClient", 1, "The renderer shares its work already");
    client = {host, progress, port};
    return {};
}

void doneClient(KeloRenderer* renderer) {
    if (renderer) renderer->getState()->client = {};
}

} // namespace KUtils
