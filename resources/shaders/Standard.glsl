//@ queue 2000
//@ keyword _EMISSION
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
uniform vec4 _EmissionColor;
void main() {
  vec4 surface = MainPicture() * tint;
  colour = vec4(Lit(surface.rgb), surface.a);
#ifdef _EMISSION
  colour.rgb += _EmissionColor.rgb;
#endif
}
