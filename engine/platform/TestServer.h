/*
 * Listens on a free port of the loopback address and hands each whole request to a callback, whose
 * text goes back as it is. The callback runs on the server's thread, so what it shares with the
 * test needs care.
 */
#pragma once
#include "engine/base/Callback.h"
#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

// For tests: a web server on this machine that answers one request after the other, on a thread of its own.
// Request and answer are whole HTTP texts; an empty answer is silence until the caller gives up.
class TestServer {
public:
    explicit TestServer(Callback<std::string(const std::string& request)> answerOf)
        : listener(socket(AF_INET, SOCK_STREAM, 0)), answerOf(std::move(answerOf)) {
        // Port 0 lets the system choose a free one; getsockname then reads it back for the
        // address.
        sockaddr_in place{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
        socklen_t size = sizeof place;
        REQUIRE(bind(listener, reinterpret_cast<sockaddr*>(&place), size) == 0);
        REQUIRE(listen(listener, 5) == 0);
        getsockname(listener, reinterpret_cast<sockaddr*>(&place), &size);
        address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        thread = std::thread([this] { Serve(); });
    }
    ~TestServer() {
        // Wakes the waiting accept, which then fails and ends the loop. The socket is closed only
        // after the join, as the thread uses it until then.
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(listener);
    }
    std::string address;

private:
    // Without a Content-Length in the head, the blank line ends the request; npos counts as beyond
    // the head. With the blank line at 40 and a length of 5, it takes 49 bytes.
    static bool IsWhole(const std::string& request) {
        const size_t head = request.find("\r\n\r\n"), length = request.find("Content-Length: ");
        return head != request.npos &&
               (length > head || request.size() >= head + 4 + std::stoul(request.substr(length + 16)));
    }
    void Serve() const {
        for (int client; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) {
            std::string request;
            char part[4096];
            for (ssize_t size; !IsWhole(request) && (size = read(client, part, sizeof part)) > 0;)
                request.append(part, size_t(size));
            const std::string answer = answerOf(request);
            // Waits until the caller closes or sends more. Below, MSG_NOSIGNAL keeps a caller who
            // has left from ending the test program by signal.
            if (answer.empty()) (void)!read(client, part, 1);
            else send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
        }
    }
    int listener;
    Callback<std::string(const std::string&)> answerOf;
    std::thread thread;
};
