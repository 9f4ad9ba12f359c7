/*
 * Tests distributed rendering with both ends in one process, joined by a port of localhost. The
 * fixture Network sets up the workstation as a client; a test then either calls startServer or
 * listens at the port itself and speaks the protocol through a Peer. The picture has to equal one
 * that is rendered alone, whatever the other end does. Replaced light functions hold threads back
 * until a flag or a told message shows that the other side has got far enough. Such lights refer
 * to locals of the test, so that the server has to be done before those go.
 */
#include "core/render/tests/test_render.h"
#include "core/renderer_state.h"
#include "platform/environment.h"
#include "platform/socket.h"
#include "sdk/files/memory_stream.h"
#include "sdk/params/def_params.h"
#include "sdk/text/format.h"

#include <kelo/core.h>
#include <kelo/engine.h>
#include <kelo/output.h>
#include <kelo/scene.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <thread>

using namespace KUtils;
using testing::HasSubstr;
using namespace std::chrono_literals;

namespace {

// The colours depend on the ray and on getDMCValue, so that an exact comparison finds a bucket
// that is misplaced or was sampled differently on the other machine.
void makePicture(TestRender& render) {
    render.width = 200;
    render.height = 130;
    render.renderer.light = [](KeloContext& ctx) {
        return Color(ctx.getDMCValue(), std::abs(ctx.rayDir.x), float(ctx.rayOrigin.y));
    };
}

// Port 0 lets the system choose. The listener is gone on return, so that the test can listen at
// that port itself.
int freePort() {
    platform::Listener listener;
    std::string error;
    EXPECT_TRUE(listener.open(0, error)) << error;
    return listener.getPort();
}

// Both ends of a host: the scene is a text.
struct TestHost : KeloDistributedRenderer {
    explicit TestHost(TestRender& render) : render(render) {}
    // For a client the stream holds the scene and stands at its start; otherwise it is empty, to
    // be filled with what arrives. The host keeps owning it until deleteSceneStream. Each call
    // leaves a word in calls, by which the tests check the order.
    PStream* newSceneStream(int client) override {
        calls += "new ";
        stream.reset(new PMemStream(1000));
        if (client) {
            unsigned written;
            stream->open();
            stream->write(scene.data(), unsigned(scene.size()), written);
            stream->seek(0);
        }
        return stream.get();
    }
    void deleteSceneStream(PStream*, int) override {
        calls += "delete ";
        stream.reset();
    }
    void setScene(PStream* received) override {
        calls += "set ";
        scene.resize(size_t(received->getSize()));
        unsigned count;
        // Reads from the start, wherever the writing has left the position.
        received->seek(0);
        received->read(scene.data(), unsigned(scene.size()), count);
    }
    void doneScene() override {
        calls += "done ";
        scenes++;
    }
    // The info is what getSequenceInfo wrote at the other end. An abort that is left from an
    // earlier scene is cleared here.
    KeloSequenceData* getSequenceData(void* info) override {
        sequenceInfo = *static_cast<int*>(info);
        render.progress.SetAbort(0);
        return &render.sequence;
    }
    KeloFrameData* getFrameData(void* info) override {
        render.frame = std::make_unique<KeloFrameData>();
        render.frame->currentFrame = *static_cast<int*>(info);
        // Copies twelve neighbouring fields at once, which relies on their staying together in
        // KeloFrameData, as getFrameInfo does.
        std::memcpy(&render.frame->rgn_left, static_cast<int*>(info) + 1, regionSize);
        return render.frame.get();
    }
    KeloImageData* getImageData() override { return &image; }
    // Without a record it tells only the size, so that the caller can make room first.
    int getSequenceInfo(void* record) override {
        if (record) *static_cast<int*>(record) = 42;
        return 4;
    }
    int getFrameInfo(void* record) override {
        if (record) {
            *static_cast<int*>(record) = render.frame->currentFrame;
            std::memcpy(static_cast<int*>(record) + 1, &render.frame->rgn_left, regionSize);
        }
        return frameInfoSize;
    }

    // With the frame number before it the record has 4 + 12 * 4 = 52 bytes, the length of the
    // frames that the tests send by hand.
    static constexpr size_t regionSize = 12 * sizeof(int); // rgn_left to r_height
    // Not a constant, as a test enlarges it to make sending a frame take long; getFrameInfo still
    // fills only the first 52 bytes.
    int frameInfoSize = int(sizeof(int) + regionSize);
    TestRender& render;
    std::unique_ptr<PMemStream> stream;
    std::string scene, calls;
    std::atomic<int> sequenceInfo = 0;
    std::atomic<int> scenes = 0;
    KeloImageData image;
};

// The client is ready before the test begins, but no server is. A test may still change the
// environment before it renders.
struct Network : testing::Test {
    Network() {
        makePicture(server);
        makePicture(workstation);
        // The scene ends unlike it goes on, so that a lost or misplaced tail shows when both
        // hosts' scenes are compared.
        clientHost.scene = std::string(2500000, 'x') + "end";
        workstation.sequence.addInterface(&local, false);
        platform::setEnvironment("KELO_DR_HOSTS", ("localhost:" + std::to_string(port)).c_str());
        EXPECT_FALSE(initClient(&workstation.renderer, &clientHost, 1, &workstation.progress).error());
    }
    ~Network() override {
        // Many tests have already called doneServer, and some never had a server; it has to bear
        // both. The environment is reset since it would reach the tests that follow in this
        // process.
        doneClient(&workstation.renderer);
        doneServer();
        platform::setEnvironment("KELO_DR_HOSTS", nullptr);
        platform::setEnvironment("KELO_DR_TIMEOUT", nullptr);
    }
    void startServer() {
        EXPECT_FALSE(initServer(&server.renderer, &serverHost, port, &server.progress).error());
    }
    // Lets the workstation render nothing until the server has done its part: the small picture would be
    // ready before.
    void waitForServer() {
        // Wraps the light that is set at this moment. A light assigned later has to call this one,
        // or the wait is gone.
        workstation.renderer.light = [this, light = workstation.renderer.light](KeloContext& ctx) {
            waitUntil([this] { return hasServerActed.load(); });
            return light(ctx);
        };
    }
    // After a minute the test may fail, but does not hang.
    void waitUntil(const std::function<bool()>& condition) const {
        while (!condition() && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(1ms);
    }
    bool isTold(const std::string& text) {
        // Threads of the network add to the text while it is searched.
        std::lock_guard lock(workstation.progress.mutex);
        return workstation.progress.text.find(text) != std::string::npos;
    }
    // The measure for the other pictures: rendered with the same settings, but without a client or
    // server.
    static std::vector<Color> picture() {
        TestRender alone;
        makePicture(alone);
        return alone.renderColors();
    }

    // One deadline for the whole test, not one for each wait: if the first wait uses up the
    // minute, the later ones return at once.
    const std::chrono::steady_clock::time_point end = std::chrono::steady_clock::now() + 1min;
    const int port = freePort();
    std::atomic<bool> hasServerActed = false;
    struct : SequenceDataDRUseLocalhost {
        PluginBase* getPlugin() override { return nullptr; }
    } local;
    TestRender server, workstation;
    // The hosts keep references to the renders, which therefore have to be declared before them.
    TestHost serverHost{server}, clientHost{workstation};
};

// The protocol spoken by hand.
struct Peer {
    explicit Peer(platform::Socket connected) : socket(std::move(connected)) {}
    // Three words go ahead: a fixed number, the type and the count of bytes. A bucket of six ints
    // is thus sent as 12 + 24 bytes.
    bool send(uint32_t type, const std::string& bytes = {}) {
        const uint32_t header[] = {0x52444C4B, type, uint32_t(bytes.size())};
        return socket.send(header, sizeof header) && socket.send(bytes.data(), bytes.size());
    }
    // A connection that ends within a message gives 0 as well, so that callers never take half a
    // message for a whole one.
    uint32_t receive(std::string& bytes) { // the type; 0 at the end
        uint32_t header[3];
        if (!socket.receive(header, sizeof header)) return 0;
        bytes.resize(header[2]);
        return socket.receive(bytes.data(), bytes.size()) ? header[1] : 0;
    }
    // Skips what comes before that type. False: the connection has ended.
    bool waitFor(uint32_t wanted, std::string& bytes) {
        // The loop ends either at the wanted type or at 0, which is why the last type serves as
        // the answer. The bytes are then those of the wanted message.
        uint32_t type;
        while ((type = receive(bytes)) && type != wanted) {
        }
        return type;
    }
    bool greet() {
        std::string answer;
        // The length is given because the text contains zeros, at the first of which the string
        // would otherwise end.
        return send(1, std::string("\4\0\0\0\1\0\0\0", 8)) && receive(answer) == 1;
    }
    platform::Socket socket;
};

} // namespace

// Three pictures: one that both machines share, one that comes from the server alone, and one
// without a server.
TEST_F(Network, MachinesShareAnImage) {
    startServer();
    const std::vector<Color> expected = picture();
    std::atomic<int> here = 0;
    workstation.renderer.light = [&, light = workstation.renderer.light](KeloContext& ctx) {
        here++;
        return light(ctx);
    };
    server.renderer.light = [&, light = server.renderer.light](KeloContext& ctx) {
        hasServerActed = true;
        return light(ctx);
    };
    // Called after the counting light is set, so that the wait is around it and the workstation
    // counts nothing until the server has rendered a sample.
    waitForServer();
    EXPECT_TRUE(workstation.renderColors() == expected);
    EXPECT_TRUE(hasServerActed) << workstation.progress.text << server.progress.text;

    here = 0;
    // The workstation now may not render itself. That here stays 0 proves that each pixel of the
    // second picture came over the network.
    local.useLocalhost = 0;
    workstation.sequence.threadManager = nullptr;
    EXPECT_TRUE(workstation.renderColors() == expected);
    EXPECT_EQ(here, 0);
    // Ends the server's threads first; only then can the host's plain strings be read without a
    // lock.
    doneServer();
    EXPECT_EQ(serverHost.scenes, 2);
    EXPECT_TRUE(serverHost.scene == clientHost.scene);
    // The server gives the stream back as soon as the host has taken the scene, before the
    // rendering is done.
    EXPECT_THAT(serverHost.calls, testing::StartsWith("new set delete done "));
    EXPECT_EQ(clientHost.calls, "new delete done new delete done ");
    EXPECT_EQ(serverHost.sequenceInfo, 42);
    EXPECT_EQ(server.sequence.isServer, 0);

    // Localhost is still excluded here, yet with nobody to ask the workstation has to render after
    // all.
    EXPECT_TRUE(workstation.renderColors() == expected) << "alone, when no server answers";
}

TEST_F(Network, WarningsOfAServersBucketsReachTheWorkstation) {
    startServer();
    server.renderer.light = [&](KeloContext&) {
        if (!hasServerActed) server.sequence.progress->WarningMsg("a strange colour");
        // Holds the bucket until the workstation has the warning. It therefore has to travel ahead
        // of the bucket; were it sent along with the result, this would wait for the rest of the
        // minute.
        waitUntil([&] { return isTold("a strange colour"); });
        hasServerActed = true;
        return Color();
    };
    waitForServer();
    workstation.renderColors();
    EXPECT_THAT(workstation.progress.text, HasSubstr(": a strange colour"));
}

TEST_F(Network, BucketsOfBrokenServersAreRenderedAgain) {
    const std::vector<Color> expected = picture();
    platform::Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error));
    // One server that hangs up without an answer, and three whose answers are no proper bucket:
    // too short a text, 56 zeros and 100000 bytes of another value.
    const std::string answers[] = {"", "nonsense", std::string(56, 0), std::string(100000, 1)};
    waitForServer();
    for (const std::string& answer : answers) {
        hasServerActed = false;
        // Otherwise the loss of the previous server would be taken for that of this one, and the
        // workstation would go on too early.
        workstation.progress.text.clear();
        std::thread broken([&] {
            {
                // The inner block closes the connection before the wait for the loss. For an empty
                // answer this is what breaks the server.
                Peer peer(listener.accept());
                peer.greet();
                std::string bytes;
                peer.waitFor(5, bytes); // a bucket
                if (!answer.empty()) peer.send(6, answer);
                // Keeps the connection open after a bad answer, so that it is the workstation that
                // has to reject it and hang up.
                while (!answer.empty() && peer.receive(bytes)) {
                }
            }
            waitUntil([&] { return isTold("is lost"); });
            hasServerActed = true;
        });
        EXPECT_TRUE(workstation.renderColors() == expected);
        broken.join();
        EXPECT_THAT(workstation.progress.text, HasSubstr("is lost"));
    }
}

TEST_F(Network, AMuteServerIsLostButALongBucketIsNot) {
    platform::setEnvironment("KELO_DR_TIMEOUT", "2");
    const std::vector<Color> expected = picture();
    {
        // The block ends before startServer is called below, as the real server needs the same
        // port. The thread is declared after the listener and thus joined before that closes.
        platform::Listener listener;
        std::string error;
        ASSERT_TRUE(listener.open(port, error));
        std::jthread mute([&] {
            Peer peer(listener.accept());
            peer.greet();
            // Takes whatever it is sent and says nothing more, so that only the timeout can reveal
            // it.
            for (std::string bytes; peer.receive(bytes);) {
            }
            waitUntil([&] { return isTold(std::to_string(port) + " is lost"); });
            hasServerActed = true;
        });
        waitForServer();
        EXPECT_TRUE(workstation.renderColors() == expected);
        EXPECT_TRUE(isTold("is lost"));
    }
    workstation.progress.text.clear();
    std::once_flag once;
    // The wait from the first part is still around the workstation's light and works again once
    // this is false.
    hasServerActed = false;
    server.renderer.light = [&, light = server.renderer.light](KeloContext& ctx) {
        // The other threads of the server wait in call_once, too, so that no bucket comes back for
        // three seconds, longer than the timeout of 2. Only other signs of life can keep the
        // connection.
        std::call_once(once, [this] {
            std::this_thread::sleep_for(3s);
            hasServerActed = true;
        });
        return light(ctx);
    };
    startServer();
    EXPECT_TRUE(workstation.renderColors() == expected);
    EXPECT_THAT(workstation.progress.text, testing::Not(HasSubstr("is lost")));
    doneServer();
}

TEST_F(Network, ABusyServerHoldsNobodyUpAndIsNoNews) {
    std::atomic<bool> mayGoOn = false;
    // Its colour differs from the picture's, so that a bucket of this server would show if it were
    // taken.
    server.renderer.light = [&](KeloContext&) {
        hasServerActed = true;
        waitUntil([&] { return mayGoOn.load(); });
        return Color();
    };
    waitForServer();
    startServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_FALSE(isTold("returns no buckets") || isTold("is lost")) << workstation.progress.text;
    // Has to come before doneServer, which would otherwise wait for lights that are stuck until
    // the minute is over.
    mayGoOn = true;
    doneServer();
}

// It returns the upper buckets, and hangs in the others.
TEST_F(Network, AServerThatHangsIsNamed) {
    platform::setEnvironment("KELO_DR_TIMEOUT", "2");
    std::atomic<bool> mayGoOn = false;
    // The height of the ray at which the server first hangs. 0 stands for none yet, which no ray
    // below the horizon can have.
    std::atomic<float> place = 0;
    server.renderer.light = [&, light = server.renderer.light](KeloContext& ctx) {
        if (float nowhere = 0; ctx.rayDir.y < 0) {
            // Only the first thread to get here replaces the 0. A failed exchange changes nowhere,
            // but that is new in each call.
            place.compare_exchange_strong(nowhere, float(ctx.rayDir.y));
            hasServerActed = true;
            waitUntil([&] { return mayGoOn.load(); });
        }
        return light(ctx);
    };
    workstation.renderer.light = [&, light = workstation.renderer.light](KeloContext& ctx) {
        // The workstation reaches this height when it renders a bucket that the server hangs in.
        // It stays there until the warning is out, or the picture could be ready before.
        if (float(ctx.rayDir.y) == place) waitUntil([&] { return isTold("returns no buckets"); });
        return light(ctx);
    };
    waitForServer();
    startServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_TRUE(isTold(std::to_string(port) + " returns no buckets"));
    mayGoOn = true;
    doneServer();
}

// One thread of the server keeps its first bucket long after all others are there.
TEST_F(Network, ALongBucketOfAQuickServerIsNotRenderedTwice) {
    const auto waitForAllBut = [&](int buckets) {
        auto& progress = workstation.progress;
        waitUntil([&] {
            // Before the buckets are counted, progress and total may both be 0, and 0 >= 0 - 1
            // would already end the wait; hence the first condition.
            return progress.GetProgress() > 0 && progress.GetProgress() >= progress.GetTotal() - buckets;
        });
    };
    std::atomic<int> samples = 0;
    std::once_flag once;
    std::chrono::steady_clock::time_point start;
    server.renderer.light = [&, light = server.renderer.light](KeloContext& ctx) {
        // Only the first sample finds false. Its thread waits until its own bucket is the last
        // one, and then for longer than the others have taken.
        if (!hasServerActed.exchange(true)) {
            waitForAllBut(1);
            std::this_thread::sleep_for(900ms);
        }
        samples++;
        return light(ctx);
    };
    workstation.renderer.light = [&, light = workstation.renderer.light](KeloContext& ctx) {
        std::call_once(once, [&] { start = std::chrono::steady_clock::now(); });
        // What may still lack is the server's long bucket and one in each thread of the
        // workstation. These then finish 300 ms after the start at the earliest, so that the
        // server does not look slow when its bucket stays out.
        waitForAllBut(1 + workstation.threads);
        std::this_thread::sleep_until(start + 300ms);
        samples++;
        return light(ctx);
    };
    startServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    doneServer();
    // One sample for each pixel, 200 * 130 = 26000. A bucket that is rendered a second time raises
    // the number, even if its result is thrown away.
    EXPECT_EQ(samples, workstation.width * workstation.height);
}

// The server returns its first bucket only when that is being rendered here, too.
TEST_F(Network, TheFirstToFinishABucketCounts) {
    // Tells pixels apart by one number, as the picture is less than 1000 wide: x = 17 and y = 40
    // give 40017. The initial -1 fits none.
    const auto getPlace = [](const KeloContext& ctx) { return int(ctx.imageY) * 1000 + int(ctx.imageX); };
    std::atomic<int> place = -1;
    std::atomic<bool> isRenderedTwice = false, isComplete = false;
    server.renderer.light = [&, light = server.renderer.light](KeloContext& ctx) {
        if (!hasServerActed.exchange(true)) {
            place = getPlace(ctx);
            // Keeps the bucket until the workstation has begun the same pixel, which it does once
            // it has nothing else to do.
            waitUntil([&] { return isRenderedTwice.load(); });
        }
        return light(ctx);
    };
    waitForServer();
    workstation.renderer.light = [&, light = workstation.renderer.light](KeloContext& ctx) {
        if (getPlace(ctx) == place && !isRenderedTwice.exchange(true)) {
            auto& progress = workstation.progress;
            // The assignment is meant: it stores the last comparison for the check below and ends
            // the wait when true. The progress can only become complete here if the server's
            // result ends the bucket.
            waitUntil([&] { return isComplete = progress.GetProgress() == progress.GetTotal(); });
        }
        return light(ctx);
    };
    startServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_TRUE(isComplete) << "the server's bucket counts while it is still being rendered here";
}

// Showing a bucket takes long if a window or a script is busy.
TEST_F(Network, ABucketThatIsBeingShownIsNotRenderedAgain) {
    // Marks the threads of the workstation that render. A bucket shown by a thread without the
    // mark has come from the server.
    static thread_local bool isRendering = false;
    struct : RegionDoneCallback {
        KLRegionData* getRegionData() override { return nullptr; }
        void fillRegion(const Color&, const Color&, int, int, int, int) override {}
        void setChannels(Table<RegionChannelCallback*>*) override {}
        void updateRegion(KLRegionData*, int) override {
            // Counted before the wait in show, which includes the bucket being shown; otherwise
            // its condition could not come true.
            shown++;
            if (!isRendering) show();
        }
        std::function<void()> show;
        std::atomic<int> shown = 0;
    } window;
    window.show = [&] {
        hasServerActed = true;
        // Once all others are shown, the workstation's threads have nothing left to do. In the
        // half second after that they would take on this bucket, if it counted as open.
        waitUntil([&] { return window.shown >= workstation.progress.GetTotal(); });
        std::this_thread::sleep_for(500ms);
    };
    workstation.sequence.regionDone = &window;
    waitForServer();
    // Set before the inner light waits for the server, so that threads that are still held back
    // carry the mark as well.
    workstation.renderer.light = [light = workstation.renderer.light](KeloContext& ctx) {
        isRendering = true;
        return light(ctx);
    };
    startServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    // A bucket that was rendered again would be shown again and exceed the total.
    EXPECT_EQ(window.shown, workstation.progress.GetTotal());
}

TEST_F(Network, AServerThatTalksButTakesNoSceneIsLost) {
    platform::setEnvironment("KELO_DR_TIMEOUT", "1");
    clientHost.scene = std::string(30 << 20, 'x'); // more than the connection holds
    platform::Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error));
    // Never reads, so that sending the scene gets stuck, while its messages show that it is alive.
    // The timeout therefore has to apply to the sending, too. The loop ends when the workstation
    // hangs up or the test ends and the thread is told to stop.
    std::jthread deaf([&](std::stop_token stop) {
        Peer peer(listener.accept());
        peer.greet();
        while (!stop.stop_requested() && peer.send(14)) std::this_thread::sleep_for(50ms); // alive
    });
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_THAT(workstation.progress.text, HasSubstr(std::to_string(port)));
}

TEST_F(Network, NoServerDefeatsTheAbort) {
    // Far longer than the 15 seconds that are allowed below, so that only the abort can end the
    // rendering in time.
    platform::setEnvironment("KELO_DR_TIMEOUT", "600");
    clientHost.scene = std::string(30 << 20, 'x'); // more than the connection holds
    platform::Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error));
    // Without a greeting the workstation is stuck waiting for one; with it, in sending the scene.
    for (bool greets : {false, true}) {
        workstation.progress.SetAbort(0);
        // Lives outside the thread, so that the connection stays open when that ends. A closed one
        // would free the workstation without the abort.
        std::optional<Peer> peer;
        std::jthread deaf([&] {
            peer.emplace(listener.accept());
            if (greets) peer->greet();
            std::this_thread::sleep_for(200ms);
            workstation.progress.SetAbort(1);
        });
        const auto start = std::chrono::steady_clock::now();
        EXPECT_FALSE(workstation.render());
        EXPECT_LT(std::chrono::steady_clock::now() - start, 15s);
    }
}

TEST_F(Network, AnAbortReachesAServerThatStillPreparesItsScene) {
    struct Host : TestHost {
        using TestHost::TestHost;
        KeloSequenceData* getSequenceData(void* info) override {
            while (!render.progress.GetAbort()) std::this_thread::sleep_for(1ms);
            // The base clears the abort flag. The server therefore has to remember by itself that
            // this scene was aborted.
            return TestHost::getSequenceData(info);
        }
    } host(server);
    ASSERT_FALSE(initServer(&server.renderer, &host, port, &server.progress).error());
    std::string error, bytes;
    Peer peer(platform::Socket::connect("localhost", port, error));
    ASSERT_TRUE(peer.greet() && peer.send(2, "scene") && peer.send(3, std::string(4, 0)));
    // The bucket goes out before the abort and the frame after it, so that a server that forgets
    // the abort has all it needs to render.
    const int bucket[] = {0, 0, 4, 4, 4, 4};
    peer.send(5, std::string(reinterpret_cast<const char*>(bucket), sizeof bucket));
    peer.send(9); // abort
    peer.send(4, std::string(52, 0));
    // Returns false only when the connection has ended, so that the server has to hang up rather
    // than just stay silent.
    EXPECT_FALSE(peer.waitFor(6, bytes)) << "it has rendered";
    doneServer();
}

TEST_F(Network, IdleCallersHoldNobodyUpAndABusyServerSaysSo) {
    startServer();
    std::string error;
    std::vector<Peer> idle;
    for (int i = 0; i < 70; i++) {
        idle.emplace_back(platform::Socket::connect("localhost", port, error));
        // Half of them do not even greet, the others greet and then send no scene. Neither kind
        // may take the place of the workstation.
        if (i % 2) idle.back().greet();
    }
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_THAT(workstation.progress.text, testing::Not(HasSubstr("is lost")));
    EXPECT_THAT(workstation.progress.text, HasSubstr(" threads"));

    Peer first(platform::Socket::connect("localhost", port, error));
    // Occupies the server with a scene of its own. Once the host has got the 7, the server is at
    // work on it, and the workstation is bound to come second.
    ASSERT_TRUE(first.greet() && first.send(2, "scene") && first.send(3, std::string("\7\0\0\0", 4)));
    while (serverHost.sequenceInfo != 7) std::this_thread::sleep_for(1ms);
    platform::setEnvironment("KELO_DR_TIMEOUT", "2");
    local.useLocalhost = 0; // the picture waits for what the server says
    EXPECT_TRUE(workstation.renderColors() == picture());
    EXPECT_THAT(workstation.progress.text, HasSubstr("busy"));
}

namespace {

struct SceneFiles : Network {
    SceneFiles() { std::filesystem::create_directories(folder); }
    ~SceneFiles() override { std::filesystem::remove_all(folder); }

    // The port in the name keeps apart test runs that go on at the same time. It is there already,
    // as the base is constructed first.
    const std::string folder = testing::TempDir() + "kelo_files_" + std::to_string(port) + "/";
};

} // namespace

TEST_F(SceneFiles, AreGivenAndNoOthers) {
    struct : WithInterfaces<PluginBase, CommandQueueInterface, SequenceDataCapabilitiesNotification> {
        CommandQueue* getCommandQueue() override { return &queue; }
        CommandQueue queue;
    } scene;
    // Without this every request would be refused, even for files that the scene names.
    scene.transferAssets = 1;
    workstation.sequence.addInterface(static_cast<CommandQueueInterface*>(&scene), false);
    workstation.sequence.addInterface(static_cast<SequenceDataCapabilitiesNotification*>(&scene), false);
    for (const char* name :
         {"a.txt", "b.<UDIM>.txt", "b./<side>/secret.txt", "c%04i.txt", "gone.txt", "endless.txt"}) {
        DefStringParam file("file", (folder + name).c_str());
        scene.queue.logParamChange(workstation.settings, &file);
    }
    // With this folder the paths through b./.. lead to a file that does exist, so that a refusal
    // is due to the name and not to a missing file.
    std::filesystem::create_directory(folder + "b.");
    for (const char* name : {"a.txt", "b.1002.txt", "b.else.txt", "c0012.txt", "secret.txt"})
        std::ofstream(folder + name) << name;
    std::filesystem::create_symlink("/dev/zero", folder + "endless.txt");

    platform::Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error));
    std::thread curious([&] {
        // The same values as in FileState. Missing is a file that the scene names but that is not
        // there; refused is one that it does not name, whether it exists or not.
        const int64_t missing = -1, refused = -2;
        const struct {
            std::string name;
            int64_t size;
            std::string bytes;
            int64_t offset = 0;
        } files[] = {
            {folder + "a.txt", 5, "a.txt"},
            {folder + "b.1002.txt", 10, "b.1002.txt"},
            {folder + "b.else.txt", refused, ""},
            {folder + "c0012.txt", 9, "c0012.txt"},
            {folder + "c0012.txt", 9, "012.txt", 2},
            {folder + "gone.txt", missing, ""},
            {folder + "endless.txt", 0, ""},
            {folder + "secret.txt", refused, ""},
            {folder + "b./../secret.txt", refused, ""},
            {folder + "b.\\..\\secret.txt", refused, ""},
            {folder + "b.1003.txt" + '\0' + "/secret.txt", refused, ""},
            {"a.txt", refused, ""},
        };
        Peer peer(listener.accept());
        peer.greet();
        std::string answer;
        for (const auto& [name, size, bytes, offset] : files) {
            // The offset of eight bytes goes first, then the name without an end mark, which lets
            // a name contain a zero.
            peer.send(15, std::string(reinterpret_cast<const char*>(&offset), sizeof offset) + name);
            for (uint32_t type; (type = peer.receive(answer)) && type != 16;) {
            }
            // Makes room for size and version, eight bytes each, so that neither the copying nor
            // substr goes beyond a short answer.
            answer.resize(std::max<size_t>(answer.size(), 16));
            int64_t told;
            std::memcpy(&told, answer.data(), sizeof told);
            EXPECT_EQ(told, size) << name;
            EXPECT_EQ(answer.substr(16), bytes);
        }
        // Only now may the workstation render. It would otherwise finish and close the connection
        // amid the questions.
        hasServerActed = true;
    });
    waitForServer();
    EXPECT_TRUE(workstation.renderColors() == picture());
    curious.join();
}

// Each pixel needs a file.
TEST_F(SceneFiles, ReachAllThreadsOfAServer) {
    struct Host : TestHost {
        Host(TestRender& render, std::string folder) : TestHost(render), folder(std::move(folder)) {}
        KeloSequenceData* getSequenceData(void* info) override {
            confineAssets({folder});
            return TestHost::getSequenceData(info);
        }
        const std::string folder;
    } host(server, folder);
    server.width = server.height = 16;
    server.threads = 4;
    std::atomic<int> good = 0, first = 0;
    server.renderer.light = [&](KeloContext&) {
        // Ten names that take turns as good goes up, so that several threads often want the same
        // file at once. They lead out of the folder, which must not matter for where the copies
        // are written.
        const std::string name = "../" + std::to_string(first + good % 10) + ".txt";
        char path[512];
        copyString(path, name.c_str(), sizeof path);
        std::string text;
        if (checkAssetPath(path, sizeof path, &server.progress, false)) std::ifstream(path) >> text;
        // The served contents of a file are its own name, so that a mixed up or incomplete copy is
        // not counted.
        good += text == name;
        return Color(0);
    };
    ASSERT_FALSE(initServer(&server.renderer, &host, port, &server.progress).error());
    std::string error, bytes;
    Peer peer(platform::Socket::connect("localhost", port, error));
    ASSERT_TRUE(peer.greet() && peer.send(2, "scene") && peer.send(3, std::string(4, 0)));
    std::string frame(52, 0);
    // The second byte of an int set to 0x80 gives 0x8000 = 32768, and 32768 * 32768 = 2^30.
    for (size_t i : {20, 24, 28, 32})
        frame[i + 1] = char(0x80); // an image of 2^30 pixels costs a server nothing
    peer.send(4, frame);
    const auto sendBucket = [&](int y) {
        // Strips of 16 by 4 pixels: those at 0, 4, 8 and 12 fill the 16 by 16 pixels.
        const int bucket[] = {0, y, 16, y + 4, 16, 4};
        peer.send(5, std::string(reinterpret_cast<const char*>(bucket), sizeof bucket));
    };
    // Gives the files until some buckets are back or the server hangs up, and returns what it says.
    const auto serve = [&](int buckets, const std::string& surplus) {
        std::string said;
        for (uint32_t type; buckets > 0 && (type = peer.receive(bytes));) {
            buckets -= type == 6;
            if (type == 13) said += bytes;
            if (type != 15) continue;
            int64_t offset;
            std::memcpy(&offset, bytes.data(), sizeof offset);
            const std::string name = bytes.substr(sizeof offset);
            // Announces the length of the name as the size. For ../7.txt this is 8, and as an
            // answer holds three bytes at most, the server has to ask at 0, 3 and 6.
            const int64_t state[] = {int64_t(name.size()), 1};
            peer.send(16, std::string(reinterpret_cast<const char*>(state), sizeof state) +
                              (offset < 0 ? "" : name.substr(size_t(offset), 3) + surplus));
        }
        return said;
    };
    for (int y = 0; y < 16; y += 4) sendBucket(y);
    EXPECT_EQ(serve(4, ""), "");
    first = 10; // other files
    sendBucket(0);
    // The answer to the first part of ../10.txt has 3 + 17 bytes, more than the 9 that were
    // announced.
    EXPECT_THAT(serve(1, "more than it said"), HasSubstr("has changed"));
    peer.socket.shutDown();
    doneServer();
    // The confinement outlasts the server and would hold for the tests that follow.
    confineAssets({});
    EXPECT_GE(good, 16 * 16);
    std::filesystem::recursive_directory_iterator found(folder), end;
    // The files of the second round were never complete and must not leave anything behind.
    EXPECT_EQ(std::distance(found, end), 1 + 10) << "a folder, and one copy of each";
}

TEST_F(Network, AServerOutlivesWhateverItIsSent) {
    startServer();
    // A fixed start makes the same messages in each run, so that a failure can be repeated.
    std::minstd_rand random(3);
    for (int i = 0; i < 60; i++) {
        std::string error;
        Peer peer(platform::Socket::connect("localhost", port, error));
        ASSERT_TRUE(peer.socket) << error;
        // Every eighth caller goes on without having greeted at all.
        if (i % 8 && !peer.greet()) continue;
        peer.send(2, "scene");
        if (i % 2) peer.send(3, std::string("\x2a\0\0\0", 4));
        if (i % 4 == 3)
            peer.send(4, std::string(52, i % 8 == 3 ? 0 : 0x7f)); // the second asks for too large an image
        for (int k = 0; k < 5; k++) {
            std::string bytes(random() % 52, 0);
            // Two thirds of the bytes are zeros, which makes small numbers frequent that get past
            // the first checks of a message.
            for (char& c : bytes) c = char(random() % 3 ? 0 : random());
            peer.send(random() % 16, bytes);
        }
    }
    // After all this the server still has to do its part properly, and the second initServer below
    // has to fail without touching its null arguments.
    EXPECT_TRUE(workstation.renderColors() == picture());
    doneServer();
    EXPECT_GT(serverHost.scenes, 1);
    EXPECT_EQ(initServer(nullptr, nullptr, 0, nullptr).error(), true);
}

namespace {

// Stands for a progressive engine: its threads ask for work and give back what they were given.
struct EngineManager : DefaultGlobalLightManager {
    void renderBegin(KeloRenderer* renderer) override { handle = renderer->registerDRTask(task); }
    void imageBegin(KeloRenderer* renderer) override {
        // The workstation's manager has a task and waits until that is finished. The server's has
        // none and asks for work until there is no more.
        if (task) {
            const auto end = std::chrono::steady_clock::now() + 1min;
            while (!finished && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(1ms);
            return;
        }
        DRRequest request{};
        void* bundle = nullptr;
        int size = 0, status;
        while ((status = renderer->getRenderData(&request, handle, 7, 0, 0, &bundle, &size, 0)) !=
               noMoreBundles) {
            // For the time being there may be no work; the loop then just asks again.
            if (status != bundleGiven) continue;
            renderer->getSequenceData()->progress->WarningMsg("a strange colour");
            uint64_t out;
            // The 2 and the 5 arrive in receiveResult as samples and frame, where they are
            // checked.
            renderer->sendResult(&out, handle, 2, 0, 5, bundle, size);
            // The bundle belongs to the one who asked for it, and comes from malloc.
            std::free(bundle);
        }
    }
    DRTask* task = nullptr;
    void* handle = nullptr;
    std::atomic<bool> finished = false;
};

struct EngineTask : DRTask {
    void stop() override {}
    void start() override {}
    int getRenderData(const DRRequest* request, int dataIndex, int, int, void** bundle, int* size) override {
        // The first call and every other one after it give work; those in between send the engine
        // away, so that it has to ask again.
        if (asked++ % 2) return noBundleNow;
        EXPECT_NE(request->words[0], 0u);
        EXPECT_EQ(dataIndex, 7);
        *size = bundleSize;
        *bundle = std::malloc(size_t(*size));
        // Fills only the 56 bytes of a usual bundle, as a test asks for a size of INT_MAX.
        std::memset(*bundle, 'w', 16 + 2 * 20);
        return bundleGiven;
    }
    int receiveResult(int, int samples, int, int frame, const void* block, int size) override {
        // The server sends back the bundle itself, so that all 56 bytes have to have survived both
        // ways.
        good = good && samples == 2 && frame == 5 &&
               std::string(static_cast<const char*>(block), size_t(size)) == std::string(56, 'w');
        if (++received == 20) manager->finished = true;
        return 0;
    }
    void requesterLost(const DRRequest*) override {
        lost++;
        // Ends the wait in imageBegin, as the lost server will not send the results that are still
        // lacking.
        manager->finished = true;
    }
    EngineManager* manager = nullptr;
    int bundleSize = 16 + 2 * 20;
    std::atomic<int> asked = 0, received = 0, lost = 0;
    std::atomic<bool> good = true;
};

struct Engines : Network {
    Engines() {
        here.task = &task;
        task.manager = &here;
        workstation.sequence.globalLightManager = &here;
        server.sequence.globalLightManager = &there;
        workstation.setup = server.setup = [](KeloSequenceData& s) { s.options.gi_dontRenderImage = 2; };
    }
    // The server's threads use the managers below, which are destroyed before the base's
    // destructor gets to call doneServer.
    ~Engines() override { doneServer(); }
    EngineManager here, there;
    EngineTask task;
};

} // namespace

TEST_F(Engines, OfServersWorkForTheWorkstation) {
    startServer();
    EXPECT_TRUE(workstation.render());
    doneServer();
    EXPECT_GE(task.received, 20);
    EXPECT_TRUE(task.good);
    EXPECT_THAT(workstation.progress.text, HasSubstr(": a strange colour"));
    EXPECT_EQ(serverHost.scenes, 1);
}

TEST_F(Engines, LoseAServerRatherThanHaveItWaitForWorkThatCannotBeSent) {
    // No message can hold this bundle. The server must not wait for it in vain, so the workstation
    // gives it up, and the task hears of it once.
    task.bundleSize = INT_MAX;
    startServer();
    EXPECT_TRUE(workstation.render());
    EXPECT_EQ(task.lost, 1);
}

TEST_F(Engines, GiveWorkToAServerThatIsQuickerThanTheOthers) {
    const int otherPort = freePort();
    const std::string hosts = "localhost:" + std::to_string(port) + ";localhost:" + std::to_string(otherPort);
    platform::setEnvironment("KELO_DR_HOSTS", hosts.c_str());
    // The slow server does not read its frame, so that sending it gets stuck. The quick one must
    // get work nevertheless.
    clientHost.frameInfoSize = 30 << 20; // more than the connection to the slow one holds
    platform::Listener listener, otherListener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error) && otherListener.open(otherPort, error)) << error;
    int status = -1;
    std::thread servers([&] {
        Peer quick(listener.accept()), slow(otherListener.accept());
        std::string bytes;
        for (Peer* peer : {&quick, &slow}) peer->greet();
        for (Peer* peer : {&quick, &slow}) peer->waitFor(3, bytes); // the end of the scene
        quick.waitFor(4, bytes);                                    // a frame
        // Asks for work with the index 7 that the task expects. As this is the first call of the
        // task, it gives a bundle.
        quick.send(10, std::string("\7\0\0\0\0\0\0\0", 8));
        // Both connections close when the thread ends, and their loss lets the workstation finish,
        // since 20 results never come.
        if (quick.waitFor(11, bytes)) std::memcpy(&status, bytes.data(), sizeof status);
    });
    EXPECT_TRUE(workstation.render());
    servers.join();
    EXPECT_EQ(status, bundleGiven);
}

TEST_F(Engines, HearOfAServerThatWasLostBeforeTheImage) {
    platform::Listener listener;
    std::string error;
    ASSERT_TRUE(listener.open(port, error)) << error;
    std::thread failing([&] {
        Peer peer(listener.accept());
        std::string bytes;
        peer.greet();
        peer.waitFor(3, bytes);
    });
    workstation.setupFrame = [&](KeloFrameData&) {
        // Holds the workstation between scene and image until the server has hung up. If the loss
        // were not passed on to the task, imageBegin would wait for a whole minute.
        failing.join();
        std::this_thread::sleep_for(100ms); // the workstation notices
    };
    EXPECT_TRUE(workstation.render());
    EXPECT_EQ(task.lost, 1);
}
