//@ queue 4000
//@ cull off
//@ vertex
// A vertical label that turns round its foot to face the camera. It grows with the distance, so that it stays readable.
uniform float _Foot;  // height of this part above the label's foot, in metres
void main() {
  vec3 foot = Place[3].xyz - vec3(0.0, _Foot, 0.0);
  vec2 ahead = normalize(foot.xz - CameraPosition.xz + vec2(0.0, 0.00001));
  float growth = clamp(distance(foot, CameraPosition.xyz) / 7.0, 1.0, 3.0);
  vec3 size = vec3(length(Place[0].xyz), length(Place[1].xyz), length(Place[2].xyz)) * Position;
  size = (size + vec3(0.0, _Foot, 0.0)) * growth;
  worldPosition = foot + vec3(ahead.y * size.x + ahead.x * size.z, size.y, ahead.y * size.z - ahead.x * size.x);
  worldNormal = -vec3(ahead.x, 0.0, ahead.y);
  uv = Uv0;
  tint = Tint * VertexTint;
  tint.a *= NearFade();
  gl_Position = ViewProjection * vec4(worldPosition, 1.0);
}
//@ fragment
void main() { colour = MainPicture() * tint; }
