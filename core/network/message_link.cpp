/*
 * Carries typed messages over one socket. Both ends first swap a hello in greet(), which then
 * starts the heartbeat thread, so nothing precedes the hello. After that any thread may send, one
 * mutex keeping messages whole, while a single thread loops in receive(). A failed receive() shuts
 * the socket down, which also makes the heartbeat's next send fail and its thread end.
 */
#include "core/network/message_link.h"

#include "platform/environment.h"
#include "sdk/threads/thread_manager.h"

#include <kelo/engine.h>

#include <algorithm>
#include <condition_variable>

namespace KUtils {

namespace {

using namespace std::chrono_literals;
using Clock = MessageLink::Clock;

constexpr uint32_t magic = 0x52444C4B; // "KLDR"
constexpr size_t step = 1 << 20;

struct Header {
    uint32_t magic, type, length;
};

} // namespace

std::chrono::seconds getServerTimeout() {
    constexpr int usual = 20, day = 86400;
    // Unset, unreadable or negative values fall back to 20 seconds; 100000 becomes 86400.
    const int seconds = std::atoi(platform::getEnvironment("KELO_DR_TIMEOUT").value_or("").c_str());
    return std::chrono::seconds(seconds > 0 ? std::min(seconds, day) : usual);
}

bool sleepFor(Clock::duration time, std::stop_token stop) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, stop, time, [] { return false; });
    return !stop.stop_requested();
}

MessageLink::MessageLink(platform::Socket socket)
    : longestSilence(getServerTimeout()), socket(std::move(socket)) {}

MessageLink::~MessageLink() { close(); } // the heartbeat's thread may be blocked in send()

int MessageLink::greet() {
    constexpr uint32_t version = 4, longestHello = 64, mostThreads = 1024;
    struct Hello {
        uint32_t version, threads;
    } other, own{version, uint32_t(getDefaultNumThreads())};
    Message answer;
    if (!send(MessageType::hello, own) ||
        !receiveAny(answer, longestHello, Clock::now() + longestSilence / 2) ||
        answer.type != MessageType::hello || !answer.read(other) || other.version != version)
        return 0;
    heart = std::jthread([this](std::stop_token stop) { beat(stop); });
    // A peer that reports 0 threads counts as 1, since 0 means failure to the caller; 5000 becomes
    // 1024.
    return int(std::clamp(other.threads, 1u, mostThreads));
}

void MessageLink::beat(std::stop_token stop) {
    // With a limit of 20 seconds this is 1 second, with 4 seconds it is half a second, so several
    // beats fit into the silence allowed.
    const Clock::duration pause = std::min<Clock::duration>(1s, longestSilence / 8);
    while (sleepFor(pause, stop) && send(MessageType::alive)) {
    }
}

bool MessageLink::send(MessageType type, const void* head, size_t headSize, const void* body,
                       size_t bodySize) {
    // Checked before the sum is narrowed to 32 bits. Here false leaves the connection open.
    if (headSize + bodySize > longestMessage) return false;
    const Header header{magic, uint32_t(type), uint32_t(headSize + bodySize)};
    std::lock_guard lock(sending);
    return socket.send(&header, sizeof header) && socket.send(head, headSize) && socket.send(body, bodySize);
}

bool MessageLink::receive(Message& message, uint32_t longest) {
    // Heartbeats are swallowed here, so callers see only real messages.
    while (receiveAny(message, longest, Clock::time_point::max()))
        if (message.type != MessageType::alive) return true;
    close();
    return false;
}

bool MessageLink::receiveAny(Message& message, uint32_t longest, Clock::time_point deadline) {
    Header header;
    // The type must lie between the first and last enumerators, so one added after file must
    // become the upper bound here.
    const bool known = socket.receive(&header, sizeof header, longestSilence, deadline) &&
                       header.magic == magic && header.length <= longest &&
                       header.type >= uint32_t(MessageType::hello) &&
                       header.type <= uint32_t(MessageType::file);
    if (!known) return false;
    message.type = MessageType(header.type);
    message.bytes.clear();
    while (message.bytes.size() < header.length) { // takes memory only for bytes that have come
        // A length of 2.5 MiB is read as 1, 1 and 0.5 MiB.
        const size_t done = message.bytes.size(), part = std::min(step, header.length - done);
        message.bytes.resize(done + part);
        if (!socket.receive(message.bytes.data() + done, part, longestSilence, deadline)) return false;
    }
    return true;
}

} // namespace KUtils
