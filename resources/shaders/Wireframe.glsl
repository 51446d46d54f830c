//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
// uv.zw hold distances to two edges of the triangle, the third follows from them.
uniform float GlobalTransparency;
void main() {
  vec3 toEdges = vec3(uv.zw, 1.0 - uv.z - uv.w);
  vec3 pixels = toEdges / max(fwidth(toEdges), vec3(0.00001));
  float line = 1.0 - min(min(pixels.x, min(pixels.y, pixels.z)) / 1.5, 1.0);
  colour = vec4(tint.rgb, mix(tint.a * 0.25, 1.0, line) * GlobalTransparency);
}
