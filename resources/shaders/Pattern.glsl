//@ queue 3000
//@ cull off
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Draws a pattern on the ground and on walls. It repeats every metre.
uniform sampler2D _PatternTexture;
void main() {
  vec3 facing = abs(worldNormal);
  vec2 place = facing.y >= max(facing.x, facing.z) ? worldPosition.xz
               : facing.x > facing.z               ? worldPosition.zy
                                                   : worldPosition.xy;
  vec4 pattern = Plain(textureGrad(_PatternTexture, fract(place), dFdx(place), dFdy(place)));
  colour = PlacemarkColour();
  colour.rgb = mix(colour.rgb, pattern.rgb, pattern.a * 0.5);
}
