/*
 * Makes TCP connections in both directions and moves whole blocks of bytes over them.
 * Socket::connect tries the addresses of a host in turn, Listener::accept takes callers from the
 * port that open has bound, and both pass the new handle through setUp. A Socket owns its handle
 * and closes it in its destructor. shutDown only ends the traffic, so a waiting thread wakes while
 * the number cannot yet be given to another file.
 */
#include "platform/socket.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <thread>
#include <unistd.h>

namespace platform {

namespace {

constexpr int secondsToConnect = 5;

void setOption(int handle, int level, int option, int value) {
    setsockopt(handle, level, option, &value, sizeof value);
}

// Zero seconds means no limit, which is how connect lifts its own again.
void setTimeLimit(int handle, int option, int seconds) {
    timeval limit{seconds, 0};
    setsockopt(handle, SOL_SOCKET, option, &limit, sizeof limit);
}

// Messages leave at once, and a machine that is gone is noticed within half a minute.
void setUp(int handle) {
    setOption(handle, IPPROTO_TCP, TCP_NODELAY, 1);
    setOption(handle, SOL_SOCKET, SO_KEEPALIVE, 1);
    // A silent peer is probed after 10 seconds and then every 5; three probes without answer end
    // the connection after about 10 + 3 * 5 = 25 seconds. TCP_USER_TIMEOUT, in milliseconds,
    // covers sent data that nobody confirms.
    setOption(handle, IPPROTO_TCP, TCP_KEEPIDLE, 10);
    setOption(handle, IPPROTO_TCP, TCP_KEEPINTVL, 5);
    setOption(handle, IPPROTO_TCP, TCP_KEEPCNT, 3);
    setOption(handle, IPPROTO_TCP, TCP_USER_TIMEOUT, 30000);
}

// Waits for input or for the end of the connection. False: neither came in time.
bool waitForInput(int handle, Socket::Clock::time_point end) {
    while (true) {
        // Rounded up, so that a remainder of 0.4 ms still waits and does not count as over. After
        // an interrupted poll the time left is worked out anew.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Socket::Clock::now()).count();
        if (handle < 0 || left <= 0) return false;
        pollfd wanted{handle, POLLIN, 0};
        if (const int ready = ::poll(&wanted, 1, int(left)); ready >= 0 || errno != EINTR) return ready > 0;
    }
}

} // namespace

Socket::~Socket() {
    if (handle >= 0) ::close(handle);
}

bool Socket::send(const void* data, size_t size) {
    for (size_t done = 0; done < size;) {
        // MSG_NOSIGNAL turns a broken connection into an error; otherwise SIGPIPE could end the
        // process.
        ssize_t sent = ::send(handle, static_cast<const char*>(data) + done, size - done, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent <= 0) return false;
        done += size_t(sent);
    }
    return true;
}

bool Socket::receive(void* data, size_t size, Clock::duration longestSilence, Clock::time_point deadline) {
    for (size_t done = 0; done < size;) {
        // The silence starts afresh with each piece that arrives, the deadline does not: with 2
        // seconds of silence allowed and a deadline in 5, a byte every second keeps this going for
        // 5 seconds at most.
        if (!waitForInput(handle, std::min(Clock::now() + longestSilence, deadline))) return false;
        ssize_t got = ::recv(handle, static_cast<char*>(data) + done, size - done, 0);
        if (got < 0 && errno == EINTR) continue;
        // Zero means that the other side has closed before all bytes came.
        if (got <= 0) return false;
        done += size_t(got);
    }
    return true;
}

void Socket::shutDown() {
    if (handle >= 0) ::shutdown(handle, SHUT_RDWR);
}

Socket Socket::connect(const std::string& host, int port, std::string& error) {
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_socktype = SOCK_STREAM;
    if (int code = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found)) {
        error = gai_strerror(code);
        return {};
    }
    std::unique_ptr<addrinfo, void (*)(addrinfo*)> addresses(found, freeaddrinfo);
    for (const addrinfo* address = found; address; address = address->ai_next) {
        Socket socket(
            ::socket(address->ai_family, address->ai_socktype | SOCK_CLOEXEC, address->ai_protocol));
        if (!socket) continue;
        // On Linux the send limit also bounds a blocking connect. It holds for each address, so
        // two silent ones can take 10 seconds.
        setTimeLimit(socket.handle, SO_SNDTIMEO, secondsToConnect);
        if (::connect(socket.handle, address->ai_addr, address->ai_addrlen) == 0) {
            setTimeLimit(socket.handle, SO_SNDTIMEO, 0);
            setUp(socket.handle);
            return socket;
        }
    }
    error = std::strerror(errno);
    return {};
}

bool Listener::open(int port, std::string& error) {
    Socket listening(::socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in6 everywhere{};
    everywhere.sin6_family = AF_INET6;
    everywhere.sin6_port = htons(uint16_t(port));
    sockaddr_in everywhere4{};
    everywhere4.sin_family = AF_INET;
    everywhere4.sin_port = htons(uint16_t(port));
    auto* address = reinterpret_cast<sockaddr*>(&everywhere);
    socklen_t length = sizeof everywhere;
    if (listening) {
        // With this off, the one socket takes IPv4 callers too.
        setOption(listening.handle, IPPROTO_IPV6, IPV6_V6ONLY, 0);
    } else { // a system without IPv6
        listening = Socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        address = reinterpret_cast<sockaddr*>(&everywhere4);
        length = sizeof everywhere4;
    }
    // Lets a restarted server bind its port while old connections on it are still timing out.
    if (listening) setOption(listening.handle, SOL_SOCKET, SO_REUSEADDR, 1);
    if (!listening || ::bind(listening.handle, address, length) < 0 || ::listen(listening.handle, 8) < 0) {
        error = std::strerror(errno);
        return false;
    }
    // The move swaps handles, so a socket that was open before is closed when listening goes out
    // of scope.
    socket = std::move(listening);
    return true;
}

int Listener::getPort() const {
    sockaddr_in6 address{};
    socklen_t length = sizeof address;
    getsockname(socket.handle, reinterpret_cast<sockaddr*>(&address), &length);
    return ntohs(address.sin6_port); // at the same place in both kinds of address
}

// Only a closed listener ends accept: callers that have gone again and a moment without free file handles do
// not.
Socket Listener::accept() {
    while (true) {
        const int handle = ::accept4(socket.handle, nullptr, nullptr, SOCK_CLOEXEC);
        if (handle >= 0) {
            setUp(handle);
            return Socket(handle);
        }
        // A listening socket that was shut down reports EINVAL, one that was never opened EBADF.
        // Other errors are tried again, with a pause so that a lack of file handles does not keep
        // a processor busy.
        if (errno == EINVAL || errno == EBADF) return {};
        std::this_thread::sleep_for(std::chrono::milliseconds(errno == EINTR ? 0 : 20));
    }
}

} // namespace platform
