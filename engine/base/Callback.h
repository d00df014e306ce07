#pragma once
#include <atomic>
#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

// Anything that can be called with these arguments: a light std::function. Copies share one state.
template <class Signature> class Callback;
template <class R, class... Args> class Callback<R(Args...)> {
public:
    Callback() = default;
    Callback(decltype(nullptr)) {}
    template <class F>
        requires(
            !std::is_same_v<std::remove_cvref_t<F>, Callback> && std::is_invocable_r_v<R, std::decay_t<F>&, Args...>)
    Callback(F&& function) {
        using Function = std::decay_t<F>;
        if constexpr (std::is_pointer_v<Function>) {
            if (!function) return;
        }
        if constexpr (std::is_invocable_v<const Function&, Args...> && std::is_trivially_copyable_v<Function> &&
                      sizeof(Function) <= sizeof small && alignof(Function) <= alignof(void*)) {
            new (small) Function(std::forward<F>(function));
            call = [](Callback& self, Args... args) -> R {
                return (*std::launder(reinterpret_cast<Function*>(self.small)))(std::forward<Args>(args)...);
            };
        } else {
            struct Held : Shared {
                Function function;
                Held(F&& f) : function(std::forward<F>(f)) {}
            };
            shared = new Held(std::forward<F>(function));
            call = [](Callback& self, Args... args) -> R {
                return static_cast<Held*>(self.shared)->function(std::forward<Args>(args)...);
            };
        }
    }
    Callback(const Callback& other) : call(other.call), shared(other.shared) {
        CopySmall(other);
        if (shared) shared->users.fetch_add(1, std::memory_order_relaxed);
    }
    Callback(Callback&& other) noexcept
        : call(std::exchange(other.call, nullptr)), shared(std::exchange(other.shared, nullptr)) {
        CopySmall(other);
    }
    Callback& operator=(Callback other) noexcept {
        std::swap(call, other.call);
        std::swap(shared, other.shared);
        CopySmall(other);                       // what "other" held inline needs no destructor
        return *this;
    }
    ~Callback() {
        if (shared && shared->users.fetch_sub(1, std::memory_order_acq_rel) == 1) delete shared;
    }

    explicit operator bool() const { return call != nullptr; }
    R operator()(Args... args) const {
        Callback keep(*this);                   // the call may replace or destroy this callback
        return keep.call(keep, std::forward<Args>(args)...);
    }

private:
    struct Shared {
        std::atomic<int> users = 1;
        virtual ~Shared() = default;
    };
    void CopySmall(const Callback& other) {
        for (size_t i = 0; i < sizeof small; i++) small[i] = other.small[i];
    }

    R (*call)(Callback&, Args...) = nullptr;
    Shared* shared = nullptr;
    alignas(void*) unsigned char small[24] = {};
};
