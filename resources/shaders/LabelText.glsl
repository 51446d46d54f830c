//@ queue 3051
//@ cull off
//@ include Pit
//@ vertex
// Stands upright in the scene and turns about its foot to the eye; without a foot it lies as the screen does. Farther
// away it grows, to be read there, too.
flat out vec3 foot;
uniform float _Foot;  // metres below the part's own place; 0: there is none
void main() {
  foot = Place[3].xyz - vec3(0.0, _Foot, 0.0);
  vec2 way = normalize(foot.xz - CameraPosition.xz + vec2(0.0, 0.00001));
  vec3 right = vec3(way.y, 0.0, -way.x), ahead = vec3(way.x, 0.0, way.y);
  if (_Foot == 0.0) {
    right = normalize(vec3(ViewProjection[0][0], ViewProjection[1][0], ViewProjection[2][0]));
    ahead = normalize(vec3(ViewProjection[0][3], ViewProjection[1][3], ViewProjection[2][3]));
  }
  float growth = clamp(distance(foot, CameraPosition.xyz) / 7.0, 1.0, 3.0);
  vec3 size = vec3(length(Place[0].xyz), length(Place[1].xyz), length(Place[2].xyz)) * Position;
  size = (size + vec3(0.0, _Foot, 0.0)) * growth;
  worldPosition = foot + right * size.x + cross(ahead, right) * size.y + ahead * size.z;
  worldNormal = -ahead;
  uv = Uv0;
  tint = Tint * VertexTint;
  gl_Position = ViewProjection * vec4(worldPosition, 1.0);
}
//@ fragment
// Letters with a dark rim, to be read before any street. While a pit is open, what has no foot is seen only in there.
flat in vec3 foot;
uniform float _Foot;
uniform sampler2D _FontAtlas;
const float RIM = 4.0;  // pixels of the atlas
void main() {
  if (_Foot == 0.0 && IsHiddenByGround(foot)) discard;
  float letter = LetterCover(_FontAtlas, uv.xy);
  vec2 right = dFdx(uv.xy), up = dFdy(uv.xy);
  float size = max(sqrt(0.5 * (dot(right, right) + dot(up, up))), 0.001);
  float rim = clamp((LetterDistance(_FontAtlas, uv.xy) + RIM) / size + 0.5, 0.0, 1.0) * 0.75;
  float cover = max(letter, rim);
  colour = vec4(tint.rgb * letter / max(cover, 0.001), tint.a * cover);
}
