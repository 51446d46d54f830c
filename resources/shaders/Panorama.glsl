//@ queue 1000
//@ cull off
//@ depth-write off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Six pictures side by side: right, left, up, down, front, back.
uniform sampler2D _Cube;
void main() {
  vec3 d = worldPosition - CameraPosition.xyz;
  vec3 a = abs(d);
  float face;
  vec2 place;
  if (a.x >= a.y && a.x >= a.z) { face = d.x > 0.0 ? 0.0 : 1.0; place = vec2(d.x > 0.0 ? -d.z : d.z, d.y) / a.x; }
  else if (a.y >= a.z) { face = d.y > 0.0 ? 2.0 : 3.0; place = vec2(d.x, d.y > 0.0 ? -d.z : d.z) / a.y; }
  else { face = d.z > 0.0 ? 4.0 : 5.0; place = vec2(d.z > 0.0 ? d.x : -d.x, d.y) / a.z; }
  place = clamp(place * 0.5 + 0.5, 0.002, 0.998);
  colour = vec4(texture(_Cube, vec2((face + place.x) / 6.0, place.y)).rgb, 1.0) * tint;
}
