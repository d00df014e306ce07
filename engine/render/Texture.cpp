/*
 * Reads and writes picture files and manages textures and render targets on the device. A Texture
 * holds its pixels in memory until Use first uploads them; from then on Update writes to the
 * device. A RenderTexture is drawn into through drawnFrame, whose storage MakeTarget creates.
 * Finish then brings the result into the texture that shaders and Read see, while Lay copies it
 * straight into the present target.
 */
#include "engine/render/Gl.h"
#include "engine/render/Gpu.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_ONLY_JPEG
#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"
#include <stb/stb_image.h>
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

// Takes over the bytes from stb_image: they are copied and freed here. They must hold four bytes
// per pixel.
static Pixels TakePicture(stbi_uc* bytes, int width, int height, const char* name) {
    if (!bytes) {
        std::fprintf(stderr, "Picture %s can't be read: %s\n", name, stbi_failure_reason());
        return {};
    }
    Pixels pixels{width, height, {bytes, bytes + std::size_t(width) * height * 4}};
    stbi_image_free(bytes);
    return pixels;
}

Pixels LoadPicture(const std::string& path) {
    int width = 0, height = 0;
    // The last 4 asks for four channels whatever the file has, so a picture without alpha comes
    // out opaque.
    stbi_uc* bytes = stbi_load(path.c_str(), &width, &height, nullptr, 4);
    return TakePicture(bytes, width, height, path.c_str());
}

bool SavePicture(const std::string& path, const Pixels& pixels) {
    // The last argument is the length of a row in bytes; rows follow each other without gaps.
    return !pixels.rgba.empty() &&
           stbi_write_png(path.c_str(), pixels.width, pixels.height, 4, pixels.rgba.data(), pixels.width * 4);
}

// Makes no call to the driver, which is why textures can be made before there is a device.
Texture::Texture(Pixels pixels, TextureStyle style) : state(std::make_shared<State>()) {
    state->width = pixels.width;
    state->height = pixels.height;
    state->style = style;
    state->pixels = std::move(pixels);
}

// The vector starts out as zeros, which is transparent black; 2 by 2 pixels take 16 bytes.
Texture::Texture(int width, int height, TextureStyle style)
    : Texture(Pixels{width, height, std::vector<std::uint8_t>(std::size_t(width) * height * 4)}, style) {}

int Texture::Width() const { return state ? state->width : 0; }
int Texture::Height() const { return state ? state->height : 0; }

// On a unit of its own, so that the textures of a shader stay in their places.
static void BindForChange(GLuint texture) {
    glActiveTexture(GL_TEXTURE15);
    glBindTexture(GL_TEXTURE_2D, texture);
}

// A part that reaches beyond the picture is refused as a whole, not cut. The rows in rgba follow
// each other without gaps, width * 4 bytes each.
void Texture::Update(int x, int y, int width, int height, const std::uint8_t* rgba) {
    if (!state || x < 0 || y < 0 || x + width > state->width || y + height > state->height) return;
    if (!state->texture) {                              // still waiting for a device
        // Rows go one by one because the picture is usually wider than the part. In a picture 4
        // wide, a part at x 1, y 2 starts at byte (2 * 4 + 1) * 4 = 36.
        for (int row = 0; row < height; ++row)
            std::copy_n(rgba + std::size_t(row) * width * 4, std::size_t(width) * 4,
                state->pixels.rgba.begin() + (std::size_t(y + row) * state->width + x) * 4);
        return;
    }
    BindForChange(state->texture);
    glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, width, height, GL_RGBA, GL_UNSIGNED_BYTE, rgba);
    // The upload changes the largest level alone; the smaller ones would still show the old
    // pixels.
    if (state->style.mipmaps) glGenerateMipmap(GL_TEXTURE_2D);
}

Texture::State::~State() {
    if (texture) glDeleteTextures(1, &texture);
    // Without drawnFrame, MakeTarget never ran and there are no frames or buffers. Otherwise some
    // names may still be 0, depending on the style, and OpenGL ignores those when deleting.
    if (!drawnFrame) return;
    const GLuint frames[] = {frame, drawnFrame, plainFrame};
    glDeleteFramebuffers(3, frames);
    glDeleteRenderbuffers(3, buffers);
}

// Makes the texture on the first call and returns the same name afterwards. A new one stays bound
// to unit 15, which is then the active unit.
GLuint Texture::State::Use() {
    if (texture) return texture;
    glGenTextures(1, &texture);
    BindForChange(texture);
    // A render target has no pixels, so null reserves storage without filling it.
    glTexImage2D(GL_TEXTURE_2D, 0, GLint(ColorFormat()), width, height, 0, style.grey ? GL_RED : GL_RGBA,
        GL_UNSIGNED_BYTE, pixels.rgba.empty() ? nullptr : pixels.rgba.data());
    const GLint wrap = style.repeats ? GL_REPEAT : GL_CLAMP_TO_EDGE;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, wrap);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, wrap);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, style.sharp ? GL_NEAREST : GL_LINEAR);
    // This can't be left at its default, which expects mipmaps: a texture without them would read
    // as black.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER,
        style.mipmaps ? GL_LINEAR_MIPMAP_LINEAR
        : style.sharp ? GL_NEAREST
                      : GL_LINEAR);
    if (style.mipmaps) glGenerateMipmap(GL_TEXTURE_2D);
    // The driver has its own copy by now, so the memory is given back.
    pixels = {};
    return texture;
}

// Its sides are no powers of two, as those of most pictures: where the processor draws, the shader would be compiled
// anew for the first of those, in the moment of the first win.
const Texture& WhitePicture() {
    // 3 * 3 pixels of four bytes make 36. It is never freed, so no driver call comes from its
    // destructor at exit.
    static const Texture& white = *new Texture(Pixels{3, 3, std::vector<uint8_t>(36, 255)});
    return white;
}

// Sets down size and style and nothing more; the device's storage waits for MakeTarget.
RenderTexture::RenderTexture(int width, int height, TextureStyle style) {
    state = std::make_shared<State>();
    state->width = width;
    state->height = height;
    state->style = style;
    state->isTarget = true;
}

GLenum Texture::State::ColorFormat() const { return style.grey ? GL_R8 : GL_RGBA8; }

// A frame and its buffer, which becomes the present one.
void Texture::State::MakeFrame(GLuint& newFrame, GLuint& buffer, int samples) const {
    glGenFramebuffers(1, &newFrame);
    glGenRenderbuffers(1, &buffer);
    glBindRenderbuffer(GL_RENDERBUFFER, buffer);
    glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, ColorFormat(), width, height);
    glBindFramebuffer(GL_FRAMEBUFFER, newFrame);
    glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER, buffer);
}

// Only what its style needs: where the processor draws, fresh memory costs more than drawing.
void Texture::State::MakeTarget() {
    if (drawnFrame) return;
    const int samples = style.plain || style.rough ? 0 : 4;
    // This comes before drawnFrame, which must be the bound frame when the depth buffer is
    // attached below.
    if (samples && !style.laid) MakeFrame(plainFrame, buffers[2], 0);
    MakeFrame(drawnFrame, buffers[0], samples);
    if (!style.plain) {
        glGenRenderbuffers(1, &buffers[1]);
        glBindRenderbuffer(GL_RENDERBUFFER, buffers[1]);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, GL_DEPTH24_STENCIL8, width, height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER, buffers[1]);
    }
    if (style.laid) return;
    Use();
    glGenFramebuffers(1, &frame);
    glBindFramebuffer(GL_FRAMEBUFFER, frame);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
}

// OpenGL counts rows from below and can't turn a smoothed picture in one go.
void Texture::State::Finish() const {
    if (style.laid) return;
    // The scissor would cut off copies between frames as well.
    glDisable(GL_SCISSOR_TEST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, drawnFrame);
    if (!style.plain && !style.rough) {
        glBindFramebuffer(GL_DRAW_FRAMEBUFFER, plainFrame);
        glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, plainFrame);
    }
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, frame);
    // The target's rows run from height to 0, so in a picture 100 high row 0 lands in row 99. This
    // puts the top of the picture at v 0.
    glBlitFramebuffer(0, 0, width, height, 0, height, width, 0, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    if (!style.mipmaps) return;
    BindForChange(texture);
    glGenerateMipmap(GL_TEXTURE_2D);
}

// Smoothed pictures can't go into every kind of target at once.
void RenderTexture::Lay() const {
    if (!state || !state->drawnFrame || !Gpu::Get().IsDrawing()) return;
    // Asked for before MakeFrame, which binds its own frame in place of the target.
    GLint target = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &target);
    const int width = state->width, height = state->height;
    glDisable(GL_SCISSOR_TEST);
    // MakeTarget leaves this frame out for some styles, among them laid, so it is made on the
    // first call.
    if (!state->plainFrame) state->MakeFrame(state->plainFrame, state->buffers[2], 0);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, state->drawnFrame);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, state->plainFrame);
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, state->plainFrame);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(target));
    glBlitFramebuffer(0, 0, width, height, 0, 0, width, height, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(target));
}

// Copies the drawn buffers directly, samples included, so both textures need the same size, style
// and a depth buffer. The texture of the other one doesn't change until its Finish.
bool RenderTexture::CopyTo(const RenderTexture& other) const {
    if (!state || !state->drawnFrame || !other || !other.Get()->drawnFrame) return false;
    // Newer than the version that the game asks for, so it comes by name.
    using Copy = void (*)(GLuint, GLenum, GLint, GLint, GLint, GLint, GLuint, GLenum, GLint, GLint, GLint, GLint,
        GLsizei, GLsizei, GLsizei);
    static const auto copy = reinterpret_cast<Copy>(Gpu::Get().NewFunction("glCopyImageSubData"));
    if (!copy) return false;
    for (int buffer = 0; buffer < 2; ++buffer)
        copy(state->buffers[buffer], GL_RENDERBUFFER, 0, 0, 0, 0, other.Get()->buffers[buffer], GL_RENDERBUFFER, 0, 0,
            0, 0, state->width, state->height, 1);
    return true;
}

// Gives what the last Finish left in the texture. As that has already turned the rows, row 0 is
// the top one, as Pixels wants it. A laid texture has no such frame and gives empty pixels.
Pixels RenderTexture::Read() const {
    if (!state || !state->frame) return {};
    Pixels pixels{
        state->width, state->height, std::vector<std::uint8_t>(std::size_t(state->width) * state->height * 4)};
    GLint current = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &current);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, state->frame);
    glReadPixels(0, 0, state->width, state->height, GL_RGBA, GL_UNSIGNED_BYTE, pixels.rgba.data());
    glBindFramebuffer(GL_READ_FRAMEBUFFER, GLuint(current));
    return pixels;
}
