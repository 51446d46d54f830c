//@ queue 3000
//@ cull off
//@ vertex
void main() { TransformVertex(); }
//@ fragment
void main() { colour = MainTextureColour() * tint; }
