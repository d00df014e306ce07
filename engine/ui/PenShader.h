#pragma once
class Shader;

// The one shader of the interface: rounded shapes with all their layers, letters, icons and arcs.
Shader& PenShader();
