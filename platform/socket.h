#pragma once

// Connections over TCP. Any thread may shut one down: whoever waits in it gets false then.

#include <chrono>
#include <cstddef>
#include <string>
#include <utility>

namespace platform {

class Socket {
public:
    Socket() = default;
    explicit Socket(int handle) : handle(handle) {}
    Socket(Socket&& other) noexcept : handle(std::exchange(other.handle, -1)) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(handle, other.handle);
        return *this;
    }
    ~Socket();

    // Without connection after some seconds the socket is empty and the error says why.
    static Socket connect(const std::string& host, int port, std::string& error);

    explicit operator bool() const { return handle >= 0; }
    // False unless all bytes were sent.
    bool send(const void* data, size_t size);
    // False when not all bytes came by the deadline, or none for the longest silence.
    using Clock = std::chrono::steady_clock;
    bool receive(void* data, size_t size, Clock::duration longestSilence = std::chrono::hours(24),
                 Clock::time_point deadline = Clock::time_point::max());
    void shutDown();

private:
    friend class Listener;
    int handle = -1;
};

class Listener {
public:
    // Port 0 takes any free one. False: the port is taken, or the system refuses, as the error text says.
    bool open(int port, std::string& error);
    int getPort() const;
    Socket accept(); // empty after close
    void close() { socket.shutDown(); }

private:
    Socket socket;
};

} // namespace platform
