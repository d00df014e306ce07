// SDL and OpenAL bring fifty libraries of their own, which take a third of a start. So the program isn't linked with
// them: the first call loads them, SDL's when the window opens, OpenAL's on the thread that plays the sounds. The
// functions below stand in for theirs; one that is newly used needs a line here, or the program doesn't link.
#include <AL/al.h>
#include <AL/alc.h>
#include <SDL2/SDL.h>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>

namespace {
// An opened library in which functions are looked up by name. An object that exists has a valid
// handle, since a failure ends the process. There is no dlclose, so the function pointers that
// were found stay valid until the program ends.
struct Library {
    // RTLD_NOW resolves all symbols that the library needs at once, so a broken installation shows
    // here and not in the middle of a later call.
    explicit Library(const char* file) : handle(dlopen(file, RTLD_NOW)) {
        if (!handle) Fail();
    }
    // Nothing checks that Function fits the symbol: the caller must name its exact pointer type,
    // or the call goes wrong at run time.
    template <class Function> Function Find(const char* name) const {
        void* const found = dlsym(handle, name);
        if (!found) Fail();
        return reinterpret_cast<Function>(found);
    }

private:
    // Must directly follow the dl call that failed, because dlerror tells only of the latest error
    // and forgets it once told. _Exit runs no destructors and no exit handlers, which might call
    // into the library that isn't there.
    [[noreturn]] static void Fail() {           // as for a library that the program is linked with
        std::fprintf(stderr, "%s\n", dlerror());
        std::_Exit(127);
    }
    void* const handle;
};
}
// A static inside a function is made on the first call, and C++ lets other threads wait for it
// meanwhile. So threads that come at the same time still load the library once.
static const Library& Sdl() {
    static const Library library("libSDL2-2.0.so.0");
    return library;
}
static const Library& OpenAl() {
    static const Library library("libopenal.so.1");
    return library;
}

// Defines a function with the library's own name that looks up the real one on its first call and
// keeps the pointer. For SDL_ShowCursor it makes "int SDL_ShowCursor(int toggle)", which finds
// "SDL_ShowCursor" through Sdl() and then returns function(toggle). Parameters and arguments come
// in parentheses, so that their commas don't split them into more macro arguments. The search
// starts at the library's handle, so it doesn't end up at the function of the same name defined
// here. The headers declare the same functions, so a line with other types doesn't compile.
#define FORWARD(Result, name, parameters, arguments, library)                     \
    extern "C" Result name parameters {                                           \
        static const auto function = library().Find<Result(*) parameters>(#name); \
        return function arguments;                                                \
    }

// clang-format off
FORWARD(int, SDL_InitSubSystem, (Uint32 flags), (flags), Sdl)
FORWARD(void, SDL_QuitSubSystem, (Uint32 flags), (flags), Sdl)
FORWARD(const char*, SDL_GetError, (), (), Sdl)
FORWARD(SDL_bool, SDL_SetHint, (const char* name, const char* value), (name, value), Sdl)
FORWARD(void, SDL_free, (void* memory), (memory), Sdl)
FORWARD(const char*, SDL_GetCurrentVideoDriver, (), (), Sdl)
FORWARD(int, SDL_GetDisplayUsableBounds, (int display, SDL_Rect* bounds), (display, bounds), Sdl)
FORWARD(SDL_Window*, SDL_CreateWindow, (const char* title, int x, int y, int width, int height, Uint32 flags),
    (title, x, y, width, height, flags), Sdl)
FORWARD(SDL_Surface*, SDL_CreateRGBSurfaceWithFormatFrom,
    (void* pixels, int width, int height, int depth, int pitch, Uint32 format),
    (pixels, width, height, depth, pitch, format), Sdl)
FORWARD(void, SDL_FreeSurface, (SDL_Surface* surface), (surface), Sdl)
FORWARD(void, SDL_SetWindowIcon, (SDL_Window* window, SDL_Surface* icon), (window, icon), Sdl)
FORWARD(void, SDL_ShowWindow, (SDL_Window* window), (window), Sdl)
FORWARD(int, SDL_GetWindowDisplayIndex, (SDL_Window* window), (window), Sdl)
FORWARD(int, SDL_GetCurrentDisplayMode, (int display, SDL_DisplayMode* mode), (display, mode), Sdl)
FORWARD(void, SDL_DestroyWindow, (SDL_Window* window), (window), Sdl)
FORWARD(SDL_Window*, SDL_GetWindowFromID, (Uint32 id), (id), Sdl)
FORWARD(void, SDL_GetWindowSize, (SDL_Window* window, int* width, int* height), (window, width, height), Sdl)
FORWARD(int, SDL_GL_SetAttribute, (SDL_GLattr attribute, int value), (attribute, value), Sdl)
FORWARD(SDL_GLContext, SDL_GL_CreateContext, (SDL_Window* window), (window), Sdl)
FORWARD(void, SDL_GL_DeleteContext, (SDL_GLContext context), (context), Sdl)
FORWARD(void*, SDL_GL_GetProcAddress, (const char* name), (name), Sdl)
FORWARD(int, SDL_GL_SetSwapInterval, (int interval), (interval), Sdl)
FORWARD(void, SDL_GL_GetDrawableSize, (SDL_Window* window, int* width, int* height), (window, width, height), Sdl)
FORWARD(void, SDL_GL_SwapWindow, (SDL_Window* window), (window), Sdl)
FORWARD(int, SDL_PollEvent, (SDL_Event* event), (event), Sdl)
FORWARD(int, SDL_WaitEventTimeout, (SDL_Event* event, int milliseconds), (event, milliseconds), Sdl)
FORWARD(int, SDL_PushEvent, (SDL_Event* event), (event), Sdl)
FORWARD(char*, SDL_GetClipboardText, (), (), Sdl)
FORWARD(int, SDL_SetClipboardText, (const char* text), (text), Sdl)
FORWARD(int, SDL_ShowCursor, (int toggle), (toggle), Sdl)

FORWARD(ALCdevice*, alcOpenDevice, (const ALCchar* name), (name), OpenAl)
FORWARD(ALCboolean, alcCloseDevice, (ALCdevice* device), (device), OpenAl)
FORWARD(ALCcontext*, alcCreateContext, (ALCdevice* device, const ALCint* attributes), (device, attributes), OpenAl)
FORWARD(void, alcDestroyContext, (ALCcontext* context), (context), OpenAl)
FORWARD(ALCboolean, alcMakeContextCurrent, (ALCcontext* context), (context), OpenAl)
FORWARD(void*, alcGetProcAddress, (ALCdevice* device, const ALCchar* name), (device, name), OpenAl)
FORWARD(void, alcGetIntegerv, (ALCdevice* device, ALCenum what, ALCsizei count, ALCint* values),
    (device, what, count, values), OpenAl)
FORWARD(void, alGenBuffers, (ALsizei count, ALuint* buffers), (count, buffers), OpenAl)
FORWARD(void, alDeleteBuffers, (ALsizei count, const ALuint* buffers), (count, buffers), OpenAl)
FORWARD(void, alBufferData, (ALuint buffer, ALenum format, const ALvoid* data, ALsizei size, ALsizei rate),
    (buffer, format, data, size, rate), OpenAl)
FORWARD(void, alGenSources, (ALsizei count, ALuint* sources), (count, sources), OpenAl)
FORWARD(void, alDeleteSources, (ALsizei count, const ALuint* sources), (count, sources), OpenAl)
FORWARD(void, alSourcei, (ALuint source, ALenum what, ALint value), (source, what, value), OpenAl)
FORWARD(void, alSourcef, (ALuint source, ALenum what, ALfloat value), (source, what, value), OpenAl)
FORWARD(void, alGetSourcei, (ALuint source, ALenum what, ALint* value), (source, what, value), OpenAl)
FORWARD(void, alSourcePlay, (ALuint source), (source), OpenAl)
FORWARD(void, alSourceStop, (ALuint source), (source), OpenAl)
// clang-format on

// Nothing can have been started before the library was loaded.
extern "C" Uint32 SDL_WasInit(Uint32 flags) {
    // RTLD_NOLOAD gives a handle only if the library is in memory already. FORWARD can't be used
    // for this function, as it would load all of SDL merely to answer that nothing was started.
    void* const loaded = dlopen("libSDL2-2.0.so.0", RTLD_NOW | RTLD_NOLOAD);
    if (!loaded) return 0;
    // The successful dlopen counted as one more use of the library, which is given back here.
    dlclose(loaded);
    // Reached only once the library is loaded, so Sdl() costs little here. An earlier call that
    // returned 0 leaves this static unset, and a later one can still fill it.
    static const auto function = Sdl().Find<Uint32 (*)(Uint32)>("SDL_WasInit");
    return function(flags);
}
