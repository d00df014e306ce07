/*
 * Runs the HTTP client against a test server whose answers depend only on the start of the
 * request. Await pumps the main thread until a task is complete, then hands out its result. The
 * transport is shared by the tests: the first two set it to null to reach the server, while the
 * last puts functions in its place and sets it back to null.
 */
#include "engine/async/MainThread.h"
#include "engine/base/Exceptions.h"
#include "engine/platform/Http.h"
#include "engine/platform/TestServer.h"
#include <doctest/doctest.h>

// Prefixes are compared with the method included, so a POST or HEAD matches none of them and gets
// the last answer.
static std::string AnswerByPath(const std::string& request) {
    if (request.starts_with("GET /old"))
        return "HTTP/1.1 302 Found\r\nDate: yesterday\r\nLocation: /new\r\nConnection: close\r\n\r\n";
    if (request.starts_with("GET /file"))
        return "HTTP/1.1 302 Found\r\nLocation: file:///etc/hostname\r\nConnection: close\r\n\r\n";
    if (request.starts_with("GET /none")) return "HTTP/1.1 404 Not Found\r\nConnection: close\r\n\r\ngone";
    if (request.starts_with("GET /slow")) return "";
    if (request.starts_with("GET /large"))
        return "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(Http::LargestAnswer, '.');
    // The request comes back as the body, which lets a test see what was really sent.
    return "HTTP/1.1 200 OK\r\nDate: today\r\nConnection: close\r\n\r\n" + request;
}

static HttpResponse Await(const Task<HttpResponse>& task) {
    // If pumping gives up, REQUIRE ends the test before a result is asked of an unfinished task.
    REQUIRE(MainThread::PumpUntil([&task] { return task.IsCompleted(); }));
    return task.Result();
}

TEST_CASE("a request reaches its server and tells what came back") {
    Http::SetTransport(nullptr);
    const TestServer server(&AnswerByPath);
    const HttpResponse posted = Await(Http::Post(server.address + "/save", "{\"a\":1}"));
    CHECK(posted.IsSuccess());
    CHECK(posted.body.find("POST /save") == 0);
    CHECK(posted.body.find("Content-Type: application/json") != std::string::npos);
    CHECK(posted.body.ends_with("{\"a\":1}"));

    const HttpResponse redirected = Await(Http::Get(server.address + "/old"));
    CHECK(redirected.status == 200);
    CHECK(redirected.address == server.address + "/new");
    // The redirect itself was dated "yesterday", so this also shows that the headers are those of
    // the last answer. The name is found in whatever case it is written.
    CHECK(redirected.Header("dAtE") == "today");

    CHECK(Await(Http::Head(server.address)).Header("Date") == "today");
    CHECK(Await(Http::Get(server.address + "/none")).status == 404);
    CHECK(Await(Http::Get(server.address + "/none")).body == "gone");
    // The line break would smuggle in a second header. Nothing is awaited here, so the exception
    // must come out of the call itself.
    CHECK_THROWS_AS(
        Http::Send({.address = server.address, .headers = {{"a", "1\r\nb: 2"}}}).Forget(), ArgumentException);
}

TEST_CASE("a request without an answer ends all the same") {
    Http::SetTransport(nullptr);
    const TestServer server(&AnswerByPath);
    const HttpResponse late = Await(Http::Send({.address = server.address + "/slow", .timeout = 0.05}));
    CHECK(late.status == 0);
    CHECK(late.hasTimedOut);
    CHECK_FALSE(late.error.empty());
    CHECK(Await(Http::Get(server.address + "/file")).status == 0);  // redirects stay on the web
    CHECK(Await(Http::Get("http://127.0.0.1:1/")).status == 0);
    const HttpResponse large = Await(Http::Get(server.address + "/large"));
    CHECK(large.status == 0);
    CHECK(large.error == "The answer is too large.");

    const CancellationSource source;
    const Task<HttpResponse> task = Http::Get(server.address + "/slow", source.Token());
    source.Cancel();
    // Nothing is pumped after Cancel, so the task must be cancelled by the time that call returns.
    CHECK(task.IsCancelled());
    CHECK(Await(Http::Get(server.address)).status == 200);  // the server is free again
}

TEST_CASE("a test answers in place of the network") {
    Http::SetTransport([](HttpRequest request, CancellationToken) {
        return Task<HttpResponse>::FromResult(HttpResponse{.status = 204, .body = request.method});
    });
    CHECK(Await(Http::Head("https://example.com")).body == "HEAD");
    Http::SetTransport(&Http::Offline);
    CHECK_FALSE(Await(Http::Get("https://example.com")).IsSuccess());
    // The transport outlives the test case, so it is put back for whatever runs next.
    Http::SetTransport(nullptr);
}
