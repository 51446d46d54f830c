//@ queue 3000
//@ cull off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
void main() { colour = MainPicture() * tint; }
