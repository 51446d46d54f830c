// Stands before every shader. A material's value beats a camera's, and that a global one of the same name.
precision highp float;
precision highp sampler2D;

uniform mat4 ViewProjection;
uniform vec4 CameraPosition;
uniform vec4 ScreenPixels;
uniform float Time;

#ifdef VERTEX
layout(location = 0) in vec3 Position;
layout(location = 1) in vec3 Normal;
layout(location = 2) in vec4 Uv0;
layout(location = 3) in vec4 VertexTint;
layout(location = 4) in mat4 Place;
layout(location = 8) in vec4 Tint;

out vec3 worldPosition;
out vec3 worldNormal;
out vec4 uv;
out vec4 tint;

// What nearly every shader does with a vertex.
void PlaceVertex() {
  vec4 world = Place * vec4(Position, 1.0);
  worldPosition = world.xyz;
  worldNormal = transpose(inverse(mat3(Place))) * Normal;
  uv = Uv0;
  tint = Tint;
  gl_Position = ViewProjection * world;
}
#endif

#ifdef FRAGMENT
in vec3 worldPosition;
in vec3 worldNormal;
in vec4 uv;
in vec4 tint;
out vec4 colour;

// Daylight from the south-west, and some from everywhere.
vec3 Lit(vec3 surface) {
  vec3 normal = normalize(gl_FrontFacing ? worldNormal : -worldNormal);
  float sun = max(dot(normal, normalize(vec3(-0.4, 0.8, -0.5))), 0.0);
  float sky = 0.5 + 0.5 * normal.y;
  return surface * (0.45 + 0.2 * sky + 0.45 * sun);
}

// Letters are stored as distances from their outline: 0.5 lies on it.
float LetterCover(sampler2D atlas, vec2 pixel) {
  float distanceFromOutline = texture(atlas, pixel / vec2(textureSize(atlas, 0))).r - 0.5;
  float blur = max(fwidth(distanceFromOutline), 0.001);
  return clamp(distanceFromOutline / blur + 0.5, 0.0, 1.0);
}
#endif
