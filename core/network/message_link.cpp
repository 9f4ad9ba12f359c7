#include "message_link.h"

#include "sdk/threads/thread_manager.h"

#include <algorithm>

namespace KUtils {

namespace {

constexpr uint32_t magic = 0x52444C4B; // "KLDR"
constexpr uint32_t longest = 1 << 30;
constexpr size_t step = 1 << 20;

struct Header {
    uint32_t magic, type, length;
};

} // namespace

bool MessageLink::send(MessageType type, const void* head, size_t headSize, const void* body,
                       size_t bodySize) {
    if (headSize + bodySize > longest) return false;
    const Header header{magic, uint32_t(type), uint32_t(headSize + bodySize)};
    std::lock_guard lock(sending);
    return socket.send(&header, sizeof header) && socket.send(head, headSize) && socket.send(body, bodySize);
}

bool MessageLink::receive(Message& message) {
    Header header;
    const bool known = socket.receive(&header, sizeof header) && header.magic == magic &&
                       header.length <= longest && header.type >= uint32_t(MessageType::hello) &&
                       header.type <= uint32_t(MessageType::text);
    if (!known) {
        close();
        return false;
    }
    message.type = MessageType(header.type);
    message.bytes.clear();
    while (message.bytes.size() < header.length) { // memory only for what has come
        const size_t done = message.bytes.size(), part = std::min(step, header.length - done);
        message.bytes.resize(done + part);
        if (!socket.receive(message.bytes.data() + done, part)) {
            close();
            return false;
        }
    }
    return true;
}

int greet(MessageLink& link) {
    constexpr uint32_t version = 1;
    struct Hello {
        uint32_t version, threads;
    } other, own{version, uint32_t(getDefaultNumThreads())};
    Message answer;
    link.limitWaiting(10);
    const bool good = link.send(MessageType::hello, own) && link.receive(answer) &&
                      answer.type == MessageType::hello && answer.read(other) && other.version == version;
    link.limitWaiting(0);
    return good ? int(std::clamp(other.threads, 1u, 1024u)) : 0;
}

} // namespace KUtils
