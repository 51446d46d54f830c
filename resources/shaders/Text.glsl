//@ queue 4000
//@ cull off
//@ vertex
void main() { TransformVertex(); }
//@ fragment
uniform sampler2D _FontAtlas;
void main() { colour = LetterWithRim(_FontAtlas, uv.xy); }
