//@ queue 4000
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
uniform sampler2D _FontAtlas;
void main() { colour = RimmedLetter(_FontAtlas, uv.xy); }
