/*
 * Sends web requests through a replaceable transport, by default libcurl on one thread of its own.
 * Send checks the headers and calls the current transport; SendForReal wraps the request in an
 * HttpTransfer and hands it to HttpThread, which from then on owns and deletes it. The thread's
 * loop starts waiting transfers, moves data, completes their tasks and frees what is completed.
 * Cancelling only completes the task and wakes the loop, so that the curl handles are touched by
 * that one thread.
 */
#include "engine/platform/Http.h"

#include "engine/base/Exceptions.h"
#include "engine/base/Text.h"
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <curl/curl.h>
#include <dlfcn.h>
#include <mutex>
#include <openssl/crypto.h>
#include <thread>

const std::string& HttpResponse::Header(std::string_view name) const {
    // Lives on after the call, so that a reference can be returned for a missing header, too. Of
    // several headers with one name the first is returned.
    static const std::string none;
    const auto found = std::find_if(headers.begin(), headers.end(),
        [&](const HttpHeader& header) { return EqualsIgnoringCase(header.name, name); });
    return found == headers.end() ? none : found->value;
}

namespace {
// curl, with thirty libraries of its own, is loaded with the first request and not with the game. Only the thread
// of the requests uses it, so that no frame waits for that.
class Curl {
    // Must stay the first member: the functions below are looked up in it while the object is
    // being built, in the order of declaration.
    void* const library = dlopen("libcurl.so.4", RTLD_NOW);
    template <class Function> Function Find(const char* name) const {
        return library ? reinterpret_cast<Function>(dlsym(library, name)) : nullptr;
    }

public:
    bool IsLoaded() const { return library; }
// Declares a member with the type that curl's header gives the function: easy_init gets the type
// of curl_easy_init and is looked up as "curl_easy_init".
#define CURL_FUNCTION(name) const decltype(&::curl_##name) name = Find<decltype(&::curl_##name)>("curl_" #name)
    CURL_FUNCTION(global_init);
    CURL_FUNCTION(easy_init);
    CURL_FUNCTION(easy_setopt);
    CURL_FUNCTION(easy_getinfo);
    CURL_FUNCTION(easy_strerror);
    CURL_FUNCTION(easy_cleanup);
    CURL_FUNCTION(slist_append);
    CURL_FUNCTION(slist_free_all);
    CURL_FUNCTION(multi_init);
    CURL_FUNCTION(multi_add_handle);
    CURL_FUNCTION(multi_remove_handle);
    CURL_FUNCTION(multi_perform);
    CURL_FUNCTION(multi_info_read);
    CURL_FUNCTION(multi_poll);
    CURL_FUNCTION(multi_wakeup);
};

// One request on its way through the real network.
struct HttpTransfer {
    HttpTransfer(HttpRequest newRequest) : request(std::move(newRequest)) {}

    // curl keeps pointers to the body, the error buffer and this object instead of copies, so the
    // transfer must neither move nor go until its handle is cleaned up.
    void Prepare(const Curl& curl) {
        handle = curl.easy_init();
        curl.easy_setopt(handle, CURLOPT_URL, request.address.c_str());
        curl.easy_setopt(handle, CURLOPT_PROTOCOLS_STR, "http,https");
        if (StartsWithIgnoringCase(request.address, "https:"))  // and no redirect sends it on in the clear
            curl.easy_setopt(handle, CURLOPT_REDIR_PROTOCOLS_STR, "https");
        curl.easy_setopt(handle, CURLOPT_FOLLOWLOCATION, 1L);
        curl.easy_setopt(handle, CURLOPT_MAXREDIRS, 10L);
        // Otherwise curl may use signals for its timeouts, which doesn't suit a process with
        // several threads.
        curl.easy_setopt(handle, CURLOPT_NOSIGNAL, 1L);
        // Seconds become whole milliseconds: 30 gives 30000. curl takes 0 as no limit.
        curl.easy_setopt(handle, CURLOPT_TIMEOUT_MS, long(request.timeout * 1000));
        curl.easy_setopt(handle, CURLOPT_ACCEPT_ENCODING, "");
        curl.easy_setopt(handle, CURLOPT_USERAGENT, "Zubrik");
        curl.easy_setopt(handle, CURLOPT_ERRORBUFFER, error);
        if (!request.proxy.empty()) curl.easy_setopt(handle, CURLOPT_PROXY, request.proxy.c_str());
        // With the bare word HEAD as a custom method, curl would wait for a body that never comes.
        if (request.method == "HEAD") curl.easy_setopt(handle, CURLOPT_NOBODY, 1L);
        else if (request.method != "GET") {
            // As a real POST it may become a GET after a redirect such as 303; a custom method is
            // repeated at each new address.
            if (request.method == "POST") curl.easy_setopt(handle, CURLOPT_POST, 1L);
            else curl.easy_setopt(handle, CURLOPT_CUSTOMREQUEST, request.method.c_str());
            // Without the length curl would end the body at its first zero byte.
            curl.easy_setopt(handle, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
            curl.easy_setopt(handle, CURLOPT_POSTFIELDS, request.body.c_str());
        }
        headers = curl.slist_append(headers, "Expect:");        // or some servers let a long body wait
        // curl leaves out a header written as "Name:"; "Name;" is its form for sending one with an
        // empty value.
        for (const HttpHeader& header : request.headers)
            headers =
                curl.slist_append(headers, (header.name + (header.value.empty() ? ";" : ": " + header.value)).c_str());
        curl.easy_setopt(handle, CURLOPT_HTTPHEADER, headers);
        // Lets the loop find the transfer again from the handle in curl's message.
        curl.easy_setopt(handle, CURLOPT_PRIVATE, this);
        curl.easy_setopt(handle, CURLOPT_WRITEDATA, this);
        curl.easy_setopt(
            handle, CURLOPT_WRITEFUNCTION, +[](char* bytes, size_t size, size_t count, HttpTransfer* self) {
                if (!self->HasRoomFor(size * count)) return size_t(0);  // which ends the transfer
                self->response.body.append(bytes, size * count);
                return size * count;
            });
        curl.easy_setopt(handle, CURLOPT_HEADERDATA, this);
        curl.easy_setopt(
            handle, CURLOPT_HEADERFUNCTION, +[](char* bytes, size_t size, size_t count, HttpTransfer* self) {
                if (!self->HasRoomFor(size * count)) return size_t(0);
                self->TakeHeader(std::string_view(bytes, size * count));
                return size * count;
            });
    }

    // Adds before it compares, so that after a refusal the sum stays above the limit and Finish
    // can tell the cause. Exactly 16,777,216 bytes still fit. The sum isn't reset by a redirect,
    // so headers of earlier answers count as well.
    bool HasRoomFor(size_t bytes) { return (received += bytes) <= Http::LargestAnswer; }

    void TakeHeader(std::string_view line) {
        if (line.starts_with("HTTP/")) response.headers.clear();            // the answer after a redirect
        // Only the first colon divides, so a value such as an address keeps its own. The status
        // line and the closing empty line normally have none and add nothing.
        const size_t colon = line.find(':');
        if (colon != line.npos)
            response.headers.push_back({std::string(line.substr(0, colon)), std::string(Trim(line.substr(colon + 1)))});
    }

    // The status is set only for a complete transfer; one that broke off after the server's 200
    // still reports 0. For an answer that is too large, the part already received is dropped.
    void Finish(const Curl& curl, CURLcode result) {
        long status = 0;
        const char* address = nullptr;
        curl.easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        curl.easy_getinfo(handle, CURLINFO_EFFECTIVE_URL, &address);
        // The text belongs to the handle and must be copied before the cleanup.
        response.address = address ? address : "";
        response.hasTimedOut = result == CURLE_OPERATION_TIMEDOUT;
        if (result == CURLE_OK) response.status = int(status);
        else if (received > Http::LargestAnswer)
            response = {.address = response.address, .error = "The answer is too large."};
        else response.error = *error ? error : curl.easy_strerror(result);
        // Does nothing when the request was cancelled first.
        source.TrySetResult(std::move(response));
    }

    HttpRequest request;
    HttpResponse response;
    TaskSource<HttpResponse> source;
    // Made from source and therefore declared after it. The loop asks it whether the transfer can
    // be freed.
    const Task<HttpResponse> task = source.Task();
    CancellationCallback onCancel;
    CURL* handle = nullptr;
    curl_slist* headers = nullptr;
    size_t received = 0;  // bytes, unpacked
    char error[CURL_ERROR_SIZE] = "";
};

// The thread that all transfers share; it starts with the first request and ends with the process.
class HttpThread {
public:
    static HttpThread& Get() {
        // Never destroyed, because other threads may still send or cancel while the process ends.
        static HttpThread& thread = *new HttpThread;
        return thread;
    }
    void Add(HttpTransfer* transfer) {
        {
            std::lock_guard guard(lock);
            // From here on the thread may finish and delete the transfer at any moment, so the
            // caller must not use it again.
            waiting.push_back(transfer);
        }
        Wake();
    }
    void Wake() {
        // multi is set after curl, so whoever sees it may also use curl. Before that no wake-up is
        // needed, as the loop takes the waiting requests before its first sleep.
        if (CURLM* const started = multi) curl->multi_wakeup(started);      // else it will look by itself
    }

private:
    HttpThread() {
        OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CONFIG | OPENSSL_INIT_NO_ATEXIT, nullptr);    // see Crypto.cpp
        thread = std::thread([this] { Work(); });
        std::atexit([] {
            // Set before the wake-up; the other way round the loop could check too early and sleep
            // again, and join would wait for it.
            Get().mustEnd = true;
            Get().Wake();
            Get().thread.join();
        });
    }

    void Work() {
        curl = new Curl;  // for the process
        if (!curl->IsLoaded()) return RefuseAll();
        curl->global_init(CURL_GLOBAL_DEFAULT);
        multi = curl->multi_init();
        while (!mustEnd) {
            for (HttpTransfer* transfer : TakeWaiting()) {
                transfer->Prepare(*curl);
                curl->multi_add_handle(multi, transfer->handle);
                transfers.push_back(transfer);
            }
            int running = 0, left = 0;
            // Does what is possible at once and returns without waiting for the network.
            curl->multi_perform(multi, &running);
            while (const CURLMsg* message = curl->multi_info_read(multi, &left)) {
                if (message->msg != CURLMSG_DONE) continue;
                HttpTransfer* transfer = nullptr;
                // Copied now, since the message is valid only until its handle is removed.
                const CURLcode result = message->data.result;
                curl->easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &transfer);
                transfer->Finish(*curl, result);
            }
            // The one place where started transfers are freed. The handle leaves multi and is
            // cleaned up before the header list and the transfer go, because curl may use both
            // until then.
            std::erase_if(transfers, [&](HttpTransfer* transfer) {  // answered or cancelled
                if (!transfer->task.IsCompleted()) return false;
                curl->multi_remove_handle(multi, transfer->handle);
                curl->easy_cleanup(transfer->handle);
                curl->slist_free_all(transfer->headers);
                delete transfer;
                return true;
            });
            // Sleeps until the network stirs, somebody wakes it or ten seconds pass. A wake-up
            // sent shortly before the call isn't lost but ends it at once, so a request added
            // since TakeWaiting doesn't have to wait.
            curl->multi_poll(multi, nullptr, 0, 10'000, nullptr);
        }
    }
    void RefuseAll() {
        // Without the library there is no multi_wakeup, so it looks for new requests every 50 ms.
        for (; !mustEnd; std::this_thread::sleep_for(std::chrono::milliseconds(50)))
            for (HttpTransfer* transfer : TakeWaiting()) {
                transfer->source.TrySetResult(
                    HttpResponse{.address = transfer->request.address, .error = "libcurl is missing."});
                delete transfer;
            }
    }
    std::vector<HttpTransfer*> TakeWaiting() {
        std::lock_guard guard(lock);
        // Takes the whole list and leaves an empty one, so that the lock isn't held while
        // transfers are prepared.
        return std::exchange(waiting, {});
    }

    const Curl* curl = nullptr;  // from before multi is there
    std::atomic<CURLM*> multi = nullptr;
    std::thread thread;
    std::atomic<bool> mustEnd = false;
    std::mutex lock;
    std::vector<HttpTransfer*> waiting;
    // Touched by the loop alone and so without the lock, unlike waiting.
    std::vector<HttpTransfer*> transfers;
};
}

static Task<HttpResponse> SendForReal(HttpRequest request, CancellationToken token) {
    auto* transfer = new HttpTransfer(std::move(request));
    // Copied before Add, after which the transfer may be gone. The cancel callback holds source
    // for the same reason, not the transfer.
    const TaskSource<HttpResponse> source = transfer->source;
    const Task<HttpResponse> task = transfer->task;
    transfer->onCancel = token.OnCancel([source] {
        if (source.TrySetCancelled()) HttpThread::Get().Wake();
    });
    HttpThread::Get().Add(transfer);  // which deletes it in the end
    return task;
}

Task<HttpResponse> Http::Offline(HttpRequest request, CancellationToken) {
    // Already completed, with status 0 like any failed connection.
    return Task<HttpResponse>::FromResult(
        HttpResponse{.address = std::move(request.address), .error = "There is no network."});
}

static std::mutex transportLock;
static HttpTransport& Transport() {
    // Built at first use, so that a startup hook can set it regardless of the order in which files
    // are initialised.
    static HttpTransport& transport = *new HttpTransport(&SendForReal);
    return transport;
}
void Http::SetTransport(HttpTransport transport) {
    std::lock_guard guard(transportLock);
    Transport() = transport ? std::move(transport) : HttpTransport(&SendForReal);
}

Task<HttpResponse> Http::Send(HttpRequest request, CancellationToken token) {
    // A value like "a\r\nX: b" would start a second header. The check comes before the transport
    // is chosen, so it holds for replaced ones, too, and it throws at the call instead of failing
    // the task.
    for (const HttpHeader& header : request.headers)
        if ((header.name + header.value).find_first_of("\r\n") != std::string::npos)
            throw ArgumentException("A header can't have several lines.", header.name);
    std::unique_lock guard(transportLock);
    // Copied so that the lock is free during the call; a transport that itself calls Send or
    // SetTransport would otherwise block forever.
    const HttpTransport transport = Transport();
    guard.unlock();
    return transport(std::move(request), std::move(token));
}
Task<HttpResponse> Http::Get(std::string address, CancellationToken token) {
    // The method is left out because a new HttpRequest starts as GET.
    return Send({.address = std::move(address)}, std::move(token));
}
Task<HttpResponse> Http::Head(std::string address, CancellationToken token) {
    return Send({.method = "HEAD", .address = std::move(address)}, std::move(token));
}
Task<HttpResponse> Http::Post(std::string address, std::string body, std::string contentType, CancellationToken token) {
    return Send({.method = "POST",
                    .address = std::move(address),
                    .body = std::move(body),
                    .headers = {{"Content-Type", std::move(contentType)}}},
        std::move(token));
}
