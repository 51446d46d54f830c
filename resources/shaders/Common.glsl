// Is inserted before every shader. The value of a uniform comes from the material, else from the camera, else from the
// global values, else from the defaults.
//@ default _MainTexFit 1 1 0 0
precision highp float;
precision highp int;
precision highp sampler2D;
precision highp samplerCube;

uniform mat4 ViewProjection;
uniform vec4 CameraPosition;
uniform vec4 ScreenPixels;  // width and height of the target
uniform float Time;         // seconds; restarts at 0 each hour

#ifdef VERTEX
layout(location = 0) in vec3 Position;
layout(location = 1) in vec3 Normal;
layout(location = 2) in vec4 Uv0;
layout(location = 3) in vec4 VertexTint;
layout(location = 4) in mat4 Place;
layout(location = 8) in vec4 Tint;

invariant gl_Position;  // gives a shape the same depth in every shader
out vec3 worldPosition;
out vec3 worldNormal;
out vec4 uv;
out vec4 tint;

// Transforms a vertex. Nearly all shaders use this.
void PlaceVertex() {
  vec4 world = Place * vec4(Position, 1.0);
  worldPosition = world.xyz;
  mat3 turn = mat3(Place);
  mat3 cofactors = mat3(cross(turn[1], turn[2]), cross(turn[2], turn[0]), cross(turn[0], turn[1]));
  worldNormal = cofactors * Normal * sign(dot(turn[0], cofactors[0]));
  uv = Uv0;
  tint = Tint * VertexTint;
  gl_Position = ViewProjection * world;
}

// Returns the opacity of a label near the camera: 0 up to 0.5 m, 1 from 1 m on. Otherwise a single letter could cover
// the scene.
float NearFade() {
  vec3 ahead = normalize(vec3(ViewProjection[0][3], ViewProjection[1][3], ViewProjection[2][3]));
  return smoothstep(0.5, 1.0, dot(worldPosition - CameraPosition.xyz, ahead));
}
#endif

#ifdef FRAGMENT
in vec3 worldPosition;
in vec3 worldNormal;
in vec4 uv;
in vec4 tint;
out vec4 colour;

uniform sampler2D _MainTex;
uniform vec4 _MainTexFit;  // scale, offset

// Textures store colours multiplied by their alpha. This returns the original colour.
vec4 Plain(vec4 stored) { return vec4(stored.rgb / max(stored.a, 0.004), stored.a); }
vec4 MainPicture() { return Plain(texture(_MainTex, uv.xy * _MainTexFit.xy + _MainTexFit.zw)); }

const vec3 SUN = vec3(-0.39, 0.78, -0.49);  // direction to the sun, which is in the south-west

vec3 FacingNormal() { return normalize(gl_FrontFacing ? worldNormal : -worldNormal); }

vec3 Lit(vec3 surface, vec3 normal) {
  float sky = 0.5 + 0.5 * normal.y;
  return surface * (0.45 + 0.2 * sky + 0.45 * max(dot(normal, SUN), 0.0));
}
vec3 Lit(vec3 surface) { return Lit(surface, FacingNormal()); }

// For each pixel, the atlas stores the distance to the letter's outline, up to this many atlas pixels.
const float LETTER_SPREAD = 6.0;

float LetterDistance(sampler2D atlas, vec2 pixel) {
  return (texture(atlas, pixel / vec2(textureSize(atlas, 0))).r - 0.5) * 2.0 * LETTER_SPREAD;
}

// Returns how much of a screen pixel the letter covers: 0 to 1.
float LetterCover(sampler2D atlas, vec2 pixel) {
  vec2 right = dFdx(pixel), up = dFdy(pixel);
  float size = sqrt(0.5 * (dot(right, right) + dot(up, up)));  // atlas pixels per screen pixel
  float middle = LetterDistance(atlas, pixel);
  float slope = length(vec2(dFdx(middle), dFdy(middle)));
  if (size < 1.0) return clamp(middle / max(mix(slope, size, size), 0.001) + 0.5, 0.0, 1.0);
  float cover = 0.0;  // small letters: mean of four points
  for (int i = 0; i < 4; ++i) {
    vec2 corner = vec2(i < 2 ? -0.25 : 0.25, i % 2 == 0 ? -0.25 : 0.25);
    cover += clamp(LetterDistance(atlas, pixel + right * corner.x + up * corner.y) / (size * 0.6) + 0.5, 0.0, 1.0);
  }
  return cover / 4.0;
}

// Returns the colour of a letter with a dark rim, which makes it readable on any background.
vec4 RimmedLetter(sampler2D atlas, vec2 pixel) {
  const float RIM = 4.0;  // atlas pixels
  float letter = LetterCover(atlas, pixel);
  vec2 right = dFdx(pixel), up = dFdy(pixel);
  float size = max(sqrt(0.5 * (dot(right, right) + dot(up, up))), 0.001);
  float rim = clamp((LetterDistance(atlas, pixel) + RIM) / size + 0.5, 0.0, 1.0) * 0.75;
  float cover = max(letter, rim);
  return vec4(tint.rgb * letter / max(cover, 0.001), tint.a * cover);
}
#endif
