/*
 * Admits operations, counts them and completes a shutdown once the count is zero. An Operation
 * raises the count after its checks and lowers it when destroyed; Reading does the same for
 * readers and wakes the writer that waits for them. Dispose refuses new work, cancels what runs
 * and leaves the completion of drained to the last Operation, if there is one.
 */
#include "sdk/util/ReaderWriterLockExecutor.h"

#include "sdk/LogCategory.h"

ReaderWriterLockExecutor::ReaderWriterLockExecutor(std::string serviceName, bool detectReentrance)
    : state(std::make_shared<State>()) {
    if (serviceName.empty()) throw ArgumentNullException("serviceName");
    state->serviceName = std::move(serviceName);
    state->detectReentrance = detectReentrance;
}

ReaderWriterLockExecutor::Operation::Operation(std::shared_ptr<State> newState, const CancellationToken& token)
    : state(std::move(newState)), cancellation({token, state->shutdown.Token()}) {
    // A throw here leaves the count balanced: an object that wasn't fully built gets no destructor
    // call.
    if (state->detectReentrance && state->isInside.Get()) throw ReentrantLockException(state->serviceName);
    if (state->isShuttingDown)
        throw InvalidOperationException(state->serviceName + " is shutting down. All further tasks are rejected.");
    state->activeOperations++;
}

ReaderWriterLockExecutor::Operation::~Operation() {
    if (--state->activeOperations == 0 && state->isShuttingDown) state->drained.TrySetResult();
}

ReaderWriterLockExecutor::Reading::Reading(State& state) : state(state) {
    // The old source may be completed and would let a writer through at once, so the first reader
    // brings a new one.
    if (state.readers++ == 0) state.lastReaderLeft = TaskSource<void>();
}

ReaderWriterLockExecutor::Reading::~Reading() {
    if (--state.readers == 0) state.lastReaderLeft.TrySetResult();
}

static Task<void> WaitForDrain(Task<void> drained, std::string serviceName, std::shared_ptr<int> activeOperations,
    std::optional<double> timeoutSeconds) {
    if (!timeoutSeconds) {
        co_await drained;
        co_return;
    }
    auto first = WhenAny(drained, Delay(*timeoutSeconds));
    co_await first;
    if (!drained.IsCompleted())
        throw TimeoutException(
            Format("{0} shutdown timed out. Pending operations: {1}", serviceName, *activeOperations));
}

Task<void> ReaderWriterLockExecutor::ShutdownAsync(std::optional<double> timeoutSeconds) {
    if (state->isShuttingDown) CoreLogger::Core().Info("Shutdown already in progress. Joining wait...");
    else {
        CoreLogger::Core().Info("Shutdown initiated. Signaling cancellation...");
        Dispose();
    }
    // This pointer shares ownership of the whole State, so the count can still be read when the
    // executor is gone.
    return WaitForDrain(state->drained.Task(), state->serviceName,
        std::shared_ptr<int>(state, &state->activeOperations), timeoutSeconds);
}

void ReaderWriterLockExecutor::Dispose() {
    if (state->isShuttingDown) return;
    // Set before Cancel, so an operation that ends during it finds the flag and can complete
    // drained.
    state->isShuttingDown = true;
    state->shutdown.Cancel();
    // With nothing running, no Operation's destructor will come to complete it.
    if (state->activeOperations == 0) state->drained.TrySetResult();
}
