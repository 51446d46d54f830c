// This file is inserted before every shader. The value of a uniform comes from the material, else from the camera, else
// from the global values, else from the defaults.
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
layout(location = 4) in mat4 Place;  // from the object's to world coordinates
layout(location = 8) in vec4 Tint;

invariant gl_Position;  // gives a shape the same depth in every shader
out vec3 worldPosition;
out vec3 worldNormal;
out vec4 uv;
out vec4 tint;

// Sets all outputs of a vertex shader. Nearly all shaders use this function.
void TransformVertex() {
  vec4 worldVertex = Place * vec4(Position, 1.0);
  worldPosition = worldVertex.xyz;
  mat3 axes = mat3(Place);
  mat3 cofactors = mat3(cross(axes[1], axes[2]), cross(axes[2], axes[0]), cross(axes[0], axes[1]));
  worldNormal = cofactors * Normal * sign(dot(axes[0], cofactors[0]));
  uv = Uv0;
  tint = Tint * VertexTint;
  gl_Position = ViewProjection * worldVertex;
}

// Returns the opacity of a label near the camera: 0 up to 0.5 m, 1 from 1 m on. Otherwise a single letter could cover
// the scene.
float OpacityNearCamera() {
  vec3 forward = normalize(vec3(ViewProjection[0][3], ViewProjection[1][3], ViewProjection[2][3]));
  return smoothstep(0.5, 1.0, dot(worldPosition - CameraPosition.xyz, forward));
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

// Textures store colours multiplied by their alpha. This function returns the original colour.
vec4 OriginalColour(vec4 stored) { return vec4(stored.rgb / max(stored.a, 0.004), stored.a); }
vec4 MainTextureColour() { return OriginalColour(texture(_MainTex, uv.xy * _MainTexFit.xy + _MainTexFit.zw)); }

const vec3 DIRECTION_TO_SUN = vec3(-0.39, 0.78, -0.49);  // the sun is in the south-west

// Returns the normal of the side that the camera sees.
vec3 NormalOfVisibleSide() { return normalize(gl_FrontFacing ? worldNormal : -worldNormal); }

// Returns the colour of a surface in the light of sky and sun.
vec3 ApplyLight(vec3 surfaceColour, vec3 normal) {
  float skyRatio = 0.5 + 0.5 * normal.y;
  return surfaceColour * (0.45 + 0.2 * skyRatio + 0.45 * max(dot(normal, DIRECTION_TO_SUN), 0.0));
}
vec3 ApplyLight(vec3 surfaceColour) { return ApplyLight(surfaceColour, NormalOfVisibleSide()); }

// For each pixel, the font atlas stores the distance to the letter's outline, up to this number of atlas pixels.
const float MAX_LETTER_DISTANCE = 6.0;

// Returns the distance to the letter's outline in atlas pixels, positive inside the letter.
float LetterDistance(sampler2D atlas, vec2 pixel) {
  return (texture(atlas, pixel / vec2(textureSize(atlas, 0))).r - 0.5) * 2.0 * MAX_LETTER_DISTANCE;
}

// Returns how much of a screen pixel the letter covers: 0 to 1. `pixel` is the position in the atlas.
float LetterCoverage(sampler2D atlas, vec2 pixel) {
  vec2 right = dFdx(pixel), up = dFdy(pixel);
  float stepSize = sqrt(0.5 * (dot(right, right) + dot(up, up)));  // atlas pixels per screen pixel
  float letterDistance = LetterDistance(atlas, pixel);
  float slope = length(vec2(dFdx(letterDistance), dFdy(letterDistance)));
  if (stepSize < 1.0) return clamp(letterDistance / max(mix(slope, stepSize, stepSize), 0.001) + 0.5, 0.0, 1.0);
  float coverage = 0.0;  // small letters: mean of four points
  for (int i = 0; i < 4; ++i) {
    vec2 offset = vec2(i < 2 ? -0.25 : 0.25, i % 2 == 0 ? -0.25 : 0.25);
    coverage +=
        clamp(LetterDistance(atlas, pixel + right * offset.x + up * offset.y) / (stepSize * 0.6) + 0.5, 0.0, 1.0);
  }
  return coverage / 4.0;
}

// Returns the colour of a letter with a dark rim, which makes it readable on any background.
vec4 LetterWithRim(sampler2D atlas, vec2 pixel) {
  const float RIM_WIDTH = 4.0;  // atlas pixels
  float letterCoverage = LetterCoverage(atlas, pixel);
  vec2 right = dFdx(pixel), up = dFdy(pixel);
  float stepSize = max(sqrt(0.5 * (dot(right, right) + dot(up, up))), 0.001);
  float rimCoverage = clamp((LetterDistance(atlas, pixel) + RIM_WIDTH) / stepSize + 0.5, 0.0, 1.0) * 0.75;
  float totalCoverage = max(letterCoverage, rimCoverage);
  return vec4(tint.rgb * letterCoverage / max(totalCoverage, 0.001), tint.a * totalCoverage);
}
#endif
