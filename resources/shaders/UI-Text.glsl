//@ queue 3050
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
uniform sampler2D _FontAtlas;
void main() { colour = vec4(tint.rgb, tint.a * LetterCover(_FontAtlas, uv.xy)); }
