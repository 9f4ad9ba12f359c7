#pragma once

// What a workstation and its render servers tell each other: "KLDR", u32 type, u32 length, bytes;
// little-endian. Both sides say every second that they are alive, so a long bucket is no silence. One that is
// silent for 20 seconds, or as many as KELO_DR_TIMEOUT says, counts as gone.

#include "platform/socket.h"

#include <cstdint>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>

namespace KUtils {

enum class MessageType : uint32_t {
    hello = 1,    // u32 version, u32 threads
    sceneBytes,   // up to a megabyte each
    sceneEnd,     // the host's sequence info
    frame,        // the host's frame info
    bucket,       // int x0, y0, x1, y1, width, height
    bucketResult, // its pixels
    frameEnd,     //
    sequenceEnd,  //
    abort,        //
    dataRequest,  // int data index, int frame
    data,         // int status, then the engine's work
    samples,      // int count, int frame, then the engine's result
    text,         // int level, then the text
    alive,        //
    fileRequest,  // FileRequest, then the name
    file,         // FileState, then a part of the file
};

struct Message {
    MessageType type{};
    std::string bytes;

    // The beginning of the bytes; false when there are fewer.
    template<class T> bool read(T& value, size_t offset = 0) const {
        if (bytes.size() < offset + sizeof value) return false;
        std::memcpy(&value, bytes.data() + offset, sizeof value);
        return true;
    }
};

class MessageLink {
public:
    using Clock = platform::Socket::Clock;
    static constexpr uint32_t longestMessage = 1 << 30, scenePart = 1 << 20;

    explicit MessageLink(platform::Socket);
    ~MessageLink();

    // Exchanges greetings. The other side's number of threads; 0: it is silent, or speaks another protocol or
    // version.
    int greet();

    // Any thread may send. False: the connection has ended.
    bool send(MessageType, const void* head = nullptr, size_t headSize = 0, const void* body = nullptr,
              size_t bodySize = 0);
    template<class T>
    bool send(MessageType type, const T& head, const void* body = nullptr, size_t bodySize = 0) {
        return send(type, &head, sizeof head, body, bodySize);
    }
    // One thread receives. Silence, and bytes that are no message, end the connection.
    bool receive(Message&, uint32_t longest = longestMessage);
    void close() { socket.shutDown(); }

    const Clock::duration longestSilence;

private:
    bool receiveAny(Message&, uint32_t longest, Clock::time_point deadline);
    void beat(std::stop_token);

    platform::Socket socket;
    std::mutex sending;
    std::jthread heart;
};

// False: it was asked to stop.
bool sleepFor(MessageLink::Clock::duration, std::stop_token);

} // namespace KUtils
