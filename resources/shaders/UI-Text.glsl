//@ queue 3050
//@ cull off
//@ vertex
void main() { TransformVertex(); }
//@ fragment
uniform sampler2D _FontAtlas;
void main() { colour = vec4(tint.rgb, tint.a * LetterCoverage(_FontAtlas, uv.xy)); }
