// What the files of this folder share below their own interfaces. Nobody else includes it.
#pragma once
#include "engine/render/Mesh.h"
#include "engine/render/Shader.h"
#include "engine/render/Texture.h"

#include <GLES3/gl3.h>
#include <string>
#include <vector>

struct Texture::State {
    ~State();
    GLuint Use();               // the device's texture, made when it is missing

    Pixels pixels;              // kept until they have gone up
    int width = 0;
    int height = 0;
    TextureStyle style;
    bool isTarget = false;
    GLuint texture = 0;
    GLuint frame = 0;           // where the smoothed picture ends up
    GLuint drawnFrame = 0;      // where it is drawn, four samples a pixel
    GLuint plainFrame = 0;      // between the two: one sample, upside down
    GLuint buffers[3] = {};     // colour, depth with masks, plain colour

    void MakeTarget();
    void MakeFrame(GLuint& newFrame, GLuint& buffer, int samples) const;
    GLenum ColorFormat() const;
    void Finish() const;        // brings what was drawn into the texture
};

struct Shader::State {
    struct Name {
        std::string name;
        GLint place;
    };
    std::string vertex;
    std::string fragment;
    GLuint program = 0;
    std::vector<Name> uniforms;
    std::vector<Name> attributes;
    struct Picture {
        GLint place;
        Texture texture;
    };
    std::vector<Picture> pictures;          // in order of their units

    void Use();                 // compiles when needed and makes it the current one
    void UsePictures();         // just before drawing
    GLint Uniform(const char* name);
    GLint Attribute(const char* name);
};

// The vertices as they go up. Turned to the game's axes.
struct MeshVertex {
    float position[3];
    uint32_t normal;            // three numbers of ten bits
    uint8_t tone, open, slot, spare;
};

struct FormVertex {
    float step[3];              // from the first form
    uint32_t normal;
};

struct Mesh::Buffers {
    std::vector<MeshVertex> vertices;           // kept until they have gone up, or for good when they move
    std::vector<uint32_t> indices;
    std::vector<float> along;                   // empty without a running pattern
    std::vector<FormVertex> forms[2];
    GLsizei indexCount = 0;
    GLuint vertexArray = 0;
    std::vector<GLuint> buffers;
    GLuint vertexBuffer = 0;
    bool moves = false, hasMoved = false;       // its vertices do; since they went up
    uint32_t timesMoved = 0;
    int batch = 0;                              // where the painter put the last copy

    void Use();                                 // makes them the current ones
};
