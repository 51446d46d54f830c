//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
uniform sampler2D _MainTex;
void main() { colour = texture(_MainTex, uv.xy) * tint; }
