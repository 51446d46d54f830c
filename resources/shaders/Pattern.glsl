//@ queue 3000
//@ cull off
//@ include Placemark
//@ vertex
void main() { TransformVertex(); }
//@ fragment
// Draws a pattern on the ground and on walls. It repeats every metre.
uniform sampler2D _PatternTexture;
void main() {
  vec3 absoluteNormal = abs(worldNormal);
  vec2 patternPosition = absoluteNormal.y >= max(absoluteNormal.x, absoluteNormal.z) ? worldPosition.xz
                         : absoluteNormal.x > absoluteNormal.z                       ? worldPosition.zy
                                                                                     : worldPosition.xy;
  vec4 patternColour = OriginalColour(
      textureGrad(_PatternTexture, fract(patternPosition), dFdx(patternPosition), dFdy(patternPosition)));
  colour = PlacemarkColour();
  colour.rgb = mix(colour.rgb, patternColour.rgb, patternColour.a * 0.5);
}
