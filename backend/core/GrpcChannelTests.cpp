// The channel against answers that no gRPC server gives, but a proxy before one may.
#include "backend/core/Errors.h"
#include "engine/base/Text.h"
#include "tests/backend/OnlineTest.h"
#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <netinet/tcp.h>
#include <thread>
#include <unistd.h>

using namespace Nakama;
using namespace std::string_literals;

namespace {
enum FrameType : char { DataFrame = 0, HeadersFrame = 1, SettingsFrame = 4 };
// The same bit means the end of the stream on data and headers, but an acknowledgement on
// settings.
constexpr char endsStream = 1, acknowledges = 1, endsHeaders = 4;

// An HTTP/2 frame of less than 128 bytes; all but settings belong to the connection's first call.
std::string Frame(FrameType type, char flags, const std::string& payload = "") {
    // Nine bytes of head: three for the length, one each for type and flags, four for the stream.
    // The last is 1 for the call's stream and 0 for settings, which concern the whole connection.
    return std::string{0, 0, char(payload.size()), type, flags, 0, 0, 0, type != SettingsFrame} + payload;
}
std::string Header(const std::string& name, const std::string& value) {
    // A literal header, neither indexed nor compressed: a zero byte, then length and text of the
    // name and of the value. The suffix s is needed, as a plain "\0" would make an empty string.
    return "\0"s + char(name.size()) + name + char(value.size()) + value;
}

// Takes one connection and answers its first call with the given frames.
class RawServer {
public:
    explicit RawServer(std::string answer) : listener(socket(AF_INET, SOCK_STREAM, 0)) {
        // The port is left at 0, so the system picks a free one, which getsockname then reads
        // back.
        sockaddr_in place{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof place;
        auto* anyPlace = reinterpret_cast<sockaddr*>(&place);
        REQUIRE_FALSE(
            (bind(listener, anyPlace, size) || listen(listener, 1) || getsockname(listener, anyPlace, &size)));
        address = "http://127.0.0.1:" + std::to_string(ntohs(place.sin_port));
        thread = std::thread([this, answer] { Serve(answer); });
    }
    ~RawServer() {
        // Wakes an accept that no client has reached, so that join can return. The sockets are
        // closed only after the thread has stopped using them.
        shutdown(listener, SHUT_RDWR);
        thread.join();
        close(connection);
        close(listener);
    }

    std::string address;

private:
    void Serve(const std::string& answer) {
        connection = accept(listener, nullptr, nullptr);
        Send(Frame(SettingsFrame, 0) + Frame(SettingsFrame, acknowledges));
        Receive(24);  // the client's greeting
        for (std::string head; (head = Receive(9)).size() == 9;) {
            // Reads a frame's body only to skip it; its length is taken from the lower two of the
            // three bytes.
            Receive(uint8_t(head[1]) << 8 | uint8_t(head[2]));
            // The request is complete with the data frame that ends its stream, and only then is
            // the answer sent.
            if (head[3] == DataFrame && head[4] & endsStream) return Send(answer);
        }
    }
    void Send(const std::string& bytes) const { send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL); }
    std::string Receive(size_t count) const {
        std::string bytes(count, 0);
        // A connection that closes early gives an empty string, which ends the loop in Serve.
        return count > 0 && recv(connection, bytes.data(), count, MSG_WAITALL) == ssize_t(count) ? bytes : "";
    }

    int listener, connection = -1;
    std::thread thread;
};
}

TEST_CASE("an answer without a status, or with half a message, fails its call and not the game") {
    const std::string start = Header(":status", "200") + Header("content-type", "application/grpc");
    const std::string headers = Frame(HeadersFrame, endsHeaders, start);
    const std::string ok = Frame(HeadersFrame, endsHeaders | endsStream, Header("grpc-status", "0"));
    // Five bytes stand before a gRPC message: a flag and the length, here 3. The "cut off" case
    // keeps six bytes, so one of the three announced.
    const std::string message = "\0\0\0\0\3\n\1x"s;
    const struct {
        std::string name, answer;
        StatusCode expected;
    } cases[] = {
        {"sound", headers + Frame(DataFrame, 0, message) + ok, StatusCode::OK},
        {"headers only", Frame(HeadersFrame, endsHeaders | endsStream, start), StatusCode::Unknown},
        {"no trailers", headers + Frame(DataFrame, endsStream, message), StatusCode::Unknown},
        {"cut off", headers + Frame(DataFrame, 0, message.substr(0, 6)) + ok, StatusCode::Internal},
        {"bad gateway", Frame(HeadersFrame, endsHeaders | endsStream, Header(":status", "502")),
            StatusCode::Unavailable},
    };
    for (const auto& row : cases) {
        CAPTURE(row.name);
        // Declared before the game, so it is destroyed after it and outlasts its client.
        const RawServer proxy(row.answer);
        OnlineTest game;
        ResultOf(game.server->InitializeAsync({proxy.address, "key"}));
        const auto echo = game.Client<INakamaApiClient>()->EchoAsync();
        REQUIRE(Ends(echo));
        const auto* refusal = ErrorAs<RpcException>(echo.Error());
        // No refusal counts as OK, so one check serves the sound row and the failing ones.
        CHECK((refusal ? refusal->Code() : StatusCode::OK) == row.expected);
        CHECK(echo.IsSucceeded() == !refusal);
    }
}

// How long the system waits for the other end to confirm what a connection to this port of this machine has sent.
static int SecondsOfPatience(int port) {
    // gRPC doesn't give out its socket, so the process's file numbers are tried in turn;
    // getpeername fails for those that aren't connected sockets.
    for (int file = 0; file < 1024; file++) {
        sockaddr_storage other{};
        socklen_t size = sizeof other;
        if (getpeername(file, reinterpret_cast<sockaddr*>(&other), &size)) continue;
        const auto& place = reinterpret_cast<const sockaddr_in&>(other);  // both kinds have the port here
        unsigned milliseconds = 0;
        size = sizeof milliseconds;
        if (ntohs(place.sin_port) == port && !getsockopt(file, IPPROTO_TCP, TCP_USER_TIMEOUT, &milliseconds, &size))
            return int(milliseconds / 1000);
    }
    // Not a possible time, so a connection that isn't found fails the check.
    return -1;
}

TEST_CASE("a connection that died unseen is given up within half a minute, not after a quarter of an hour") {
    OnlineTest game;
    REQUIRE(game.Connect());
    // The call makes sure that there is a connection to look at.
    REQUIRE(Ends(game.Client<INakamaApiClient>()->EchoAsync()));
    // The 30 is the channel's keepalive timeout of 30,000 milliseconds, which gRPC passes on to
    // the socket; the port is what follows the address's last colon.
    CHECK(SecondsOfPatience(std::stoi(Split(game.backend.Address(), ":").back())) == 30);
}
