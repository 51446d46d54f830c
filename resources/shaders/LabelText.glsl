//@ queue 4000
//@ cull off
//@ include Pit
//@ vertex
// Lines of text at the top of a riser, which is a vertical line above the object. They are parallel to the screen, and
// grow with the distance so that they stay readable.
flat out vec3 foot;
uniform float _Riser;  // height of the riser in metres; 0: no riser
uniform float _Line;   // height of this line above the riser's top, in metres
void main() {
  vec3 right = normalize(vec3(ViewProjection[0][0], ViewProjection[1][0], ViewProjection[2][0]));
  vec3 forward = normalize(vec3(ViewProjection[0][3], ViewProjection[1][3], ViewProjection[2][3]));
  foot = Place[3].xyz - vec3(0.0, _Riser + _Line, 0.0);
  float scale = clamp(distance(foot, CameraPosition.xyz) / 7.0, 1.0, 3.0);
  vec3 offset = vec3(length(Place[0].xyz), length(Place[1].xyz), length(Place[2].xyz)) * Position;
  vec3 offsetFromFoot =
      vec3(0.0, _Riser, 0.0) + right * offset.x + cross(forward, right) * (offset.y + _Line) + forward * offset.z;
  worldPosition = foot + offsetFromFoot * scale;
  worldNormal = -forward;
  uv = Uv0;
  tint = Tint * VertexTint;
  if (_Riser > 0.0) tint.a *= OpacityNearCamera();
  gl_Position = ViewProjection * vec4(worldPosition, 1.0);
}
//@ fragment
// While a pit is open, texts without a riser are visible only in the pit.
flat in vec3 foot;
uniform float _Riser;
uniform sampler2D _FontAtlas;
void main() {
  if (_Riser == 0.0 && IsHiddenByGround(foot)) discard;
  colour = LetterWithRim(_FontAtlas, uv.xy);
}
