#pragma once
#include "engine/async/Task.h"
#include "engine/base/Callback.h"
#include <string>
#include <string_view>
#include <vector>

struct HttpHeader {
    std::string name, value;
};

struct HttpRequest {
    std::string method = "GET";
    std::string address;
    std::string body;
    std::vector<HttpHeader> headers;
    double timeout = 30;                        // seconds for all of it
    std::string proxy;                          // none: as the device is set up
};

// What came back, after all redirects. A failed connection is no exception: its status is 0.
struct HttpResponse {
    int status = 0;
    std::string address;                        // that answered in the end
    std::string body;
    std::vector<HttpHeader> headers;
    std::string error;                          // why no answer came
    bool hasTimedOut = false;
    bool IsSuccess() const { return status >= 200 && status < 300; }
    const std::string& Header(std::string_view name) const;         // in any letter case; empty when missing
};

// How requests leave the game. Tests and scripted runs put their own in place, which may also answer late.
using HttpTransport = Callback<Task<HttpResponse>(HttpRequest request, CancellationToken token)>;

// Requests to web servers, with certificates checked. From any thread.
//     auto answer = Http::Get("https://…"); co_await answer; if (answer.Result().IsSuccess()) …
class Http {
public:
    static constexpr size_t LargestAnswer = 16 << 20;               // bytes, headers included; a larger one fails

    static Task<HttpResponse> Send(HttpRequest request, CancellationToken token = CancellationToken());
    static Task<HttpResponse> Get(std::string address, CancellationToken token = CancellationToken());
    static Task<HttpResponse> Head(std::string address, CancellationToken token = CancellationToken());
    static Task<HttpResponse> Post(std::string address, std::string body, std::string contentType = "application/json",
        CancellationToken token = CancellationToken());

    static void SetTransport(HttpTransport transport);              // none: the real network
    static Task<HttpResponse> Offline(HttpRequest request, CancellationToken token);  // a transport without a network
};
