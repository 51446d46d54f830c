//@ queue 4000
//@ cull off
//@ vertex
// A vertical label that turns round its foot to face the camera. It grows with the distance, so that it stays readable.
uniform float _Foot;  // height of this part above the label's foot, in metres
void main() {
  vec3 foot = Place[3].xyz - vec3(0.0, _Foot, 0.0);
  vec2 forward = normalize(foot.xz - CameraPosition.xz + vec2(0.0, 0.00001));
  float scale = clamp(distance(foot, CameraPosition.xyz) / 7.0, 1.0, 3.0);
  vec3 offset = vec3(length(Place[0].xyz), length(Place[1].xyz), length(Place[2].xyz)) * Position;
  offset = (offset + vec3(0.0, _Foot, 0.0)) * scale;
  worldPosition =
      foot + vec3(forward.y * offset.x + forward.x * offset.z, offset.y, forward.y * offset.z - forward.x * offset.x);
  worldNormal = -vec3(forward.x, 0.0, forward.y);
  uv = Uv0;
  tint = Tint * VertexTint;
  tint.a *= OpacityNearCamera();
  gl_Position = ViewProjection * vec4(worldPosition, 1.0);
}
//@ fragment
void main() { colour = MainTextureColour() * tint; }
