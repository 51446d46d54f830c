//@ queue 3000
//@ blend on
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
void main() { colour = PlacemarkColour(); }
