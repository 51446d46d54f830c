//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); tint *= VertexTint; }
//@ fragment
// A pattern that lies on the ground plane, one repeat a metre.
uniform sampler2D _PatternTexture;
uniform float GlobalTransparency;
uniform float GlobalOcclusionRadius;
void main() {
#ifndef IGNORE_GLOBAL_OCCLUSION
  if (GlobalOcclusionRadius > 0.0 && distance(worldPosition.xz, CameraPosition.xz) > GlobalOcclusionRadius) discard;
#endif
  vec4 pattern = texture(_PatternTexture, fract(worldPosition.xz));
  colour = vec4(mix(tint.rgb, pattern.rgb, pattern.a * 0.5), tint.a * GlobalTransparency);
}
