#pragma once
#include <glm/fwd.hpp>
#include <string>

class Texture;

// A pair of small programs in GLSL ES 3.00, written without the version and precision lines.
// Shaders are made once, usually as a static of the file that draws with them, and compile on first use.
// Values stay until they are set again. Setting a name that the program doesn't use does nothing.
class Shader {
public:
    Shader(std::string vertex, std::string fragment);
    Shader(const Shader&) = delete;
    Shader& operator=(const Shader&) = delete;

    // These do nothing outside Gpu::Begin and Gpu::End.
    void Set(const char* name, float value);
    void Set(const char* name, int value);
    void Set(const char* name, const glm::vec2& value);
    void Set(const char* name, const glm::vec3& value);
    void Set(const char* name, const glm::vec4& value);
    void Set(const char* name, const glm::mat4& value);
    void Set(const char* name, const Texture& texture);         // a missing texture is white

    struct State;
    State& Get() const { return *state; }

private:
    State* state;               // never freed: shaders live as long as the process
};
