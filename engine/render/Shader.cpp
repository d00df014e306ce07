/*
 * Turns a vertex and a fragment text into one program on first use and hands it values by name.
 * While the Gpu is drawing, a setter first calls Use, because the driver writes uniforms into the
 * current program. Places of names are asked for once and then remembered. Textures are just noted
 * by Set; UsePictures binds them, so it has to run after the last Set and before the draw call.
 */
#include "engine/render/Gl.h"
#include "engine/render/Gpu.h"

#include <cstdio>
#include <cstdlib>
#include <glm/gtc/type_ptr.hpp>

Shader::Shader(std::string vertex, std::string fragment) : state(new State{std::move(vertex), std::move(fragment)}) {}

static GLuint Compile(GLenum kind, const std::string& text) {
    const char* parts[] = {"#version 300 es\nprecision highp float;precision highp int;\n#line 1\n", text.c_str()};
    const GLuint shader = glCreateShader(kind);
    glShaderSource(shader, 2, parts, nullptr);
    glCompileShader(shader);
    GLint done = 0;
    glGetShaderiv(shader, GL_COMPILE_STATUS, &done);
    if (!done) {
        char log[2000] = "";
        glGetShaderInfoLog(shader, sizeof log, nullptr, log);
        std::fprintf(stderr, "Shader does not compile: %s\n%s\n", log, text.c_str());
        std::abort();           // a fault of the program's own text
    }
    return shader;
}

void Shader::State::Use() {
    if (!program) {
        program = glCreateProgram();
        glAttachShader(program, Compile(GL_VERTEX_SHADER, vertex));
        glAttachShader(program, Compile(GL_FRAGMENT_SHADER, fragment));
        glLinkProgram(program);
        GLint done = 0;
        glGetProgramiv(program, GL_LINK_STATUS, &done);
        if (!done) {
            char log[2000] = "";
            glGetProgramInfoLog(program, sizeof log, nullptr, log);
            std::fprintf(stderr, "Shader does not link: %s\n", log);
            std::abort();
        }
    }
    glUseProgram(program);
}

// A name that the program lacks is remembered too, with place -1, so the driver isn't asked again.
// Call this after Use: without a linked program every answer would be -1, and would stay so.
template <class Find> static GLint FindPlace(std::vector<Shader::State::Name>& names, const char* name, Find find) {
    for (const Shader::State::Name& known : names)
        if (known.name == name) return known.place;
    names.push_back({name, find()});
    return names.back().place;
}

GLint Shader::State::Uniform(const char* name) {
    return FindPlace(uniforms, name, [&] { return glGetUniformLocation(program, name); });
}
GLint Shader::State::Attribute(const char* name) {
    return FindPlace(attributes, name, [&] { return glGetAttribLocation(program, name); });
}

// Sets a value of a shader by one of the driver's functions.
template <class Function, class... Values>
static void SetUniform(Shader::State& shader, const char* name, Function function, Values... values) {
    if (!Gpu::Get().IsDrawing()) return;
    shader.Use();
    function(shader.Uniform(name), values...);
}

void Shader::Set(const char* name, float value) { SetUniform(*state, name, glUniform1f, value); }
void Shader::Set(const char* name, int value) { SetUniform(*state, name, glUniform1i, value); }
void Shader::Set(const char* name, const glm::vec2& value) {
    SetUniform(*state, name, glUniform2fv, 1, glm::value_ptr(value));
}
void Shader::Set(const char* name, const glm::vec3& value) {
    SetUniform(*state, name, glUniform3fv, 1, glm::value_ptr(value));
}
void Shader::Set(const char* name, const glm::vec4& value) {
    SetUniform(*state, name, glUniform4fv, 1, glm::value_ptr(value));
}
void Shader::Set(const char* name, const glm::mat4& value) {
    // GL_FALSE means no transposing: glm stores matrices column by column, as GLSL expects them.
    SetUniform(*state, name, glUniformMatrix4fv, 1, GLboolean(GL_FALSE), glm::value_ptr(value));
}

void Shader::Set(const char* name, const Texture& texture) {
    if (!Gpu::Get().IsDrawing()) return;
    state->Use();
    const GLint place = state->Uniform(name);
    // An unused name must not take up a texture unit.
    if (place < 0) return;
    for (State::Picture& known : state->pictures)
        if (known.place == place) {
            // The uniform already names its unit, so a new texture just takes the old one's place
            // in the list.
            known.texture = texture;
            return;
        }
    // The index in the list is the unit: the first texture set gets unit 0, the second unit 1.
    // Entries must therefore never be removed or reordered.
    glUniform1i(place, GLint(state->pictures.size()));
    state->pictures.push_back({place, texture});
}

void Shader::State::UsePictures() {
    for (std::size_t unit = 0; unit < pictures.size(); ++unit) {
        // Use comes before glActiveTexture, since the first use of a texture makes it on unit 15
        // and leaves that unit active.
        const GLuint id = (pictures[unit].texture ? pictures[unit].texture : WhitePicture()).Get()->Use();
        glActiveTexture(GLenum(GL_TEXTURE0 + unit));
        glBindTexture(GL_TEXTURE_2D, id);
    }
}
