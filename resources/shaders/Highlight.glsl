//@ queue 3100
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
void main() { colour = tint; }
