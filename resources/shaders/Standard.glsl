//@ queue 2000
//@ keyword _EMISSION
//@ vertex
void main() { TransformVertex(); }
//@ fragment
uniform vec4 _EmissionColor;
void main() {
  vec4 surfaceColour = MainTextureColour() * tint;
  colour = vec4(ApplyLight(surfaceColour.rgb), surfaceColour.a);
#ifdef _EMISSION
  colour.rgb += _EmissionColor.rgb;
#endif
}
