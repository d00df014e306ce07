#pragma once
class Shader;

// The one shader of the interface: rounded shapes with all their layers, letters, icons and arcs.
Shader& PenShader();             // everything
Shader& PlainPictureShader();  // a picture as it is, for large ones: each pixel of the other costs as much as all kinds
