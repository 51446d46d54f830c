//@ queue 3000
//@ blend on
//@ fade GlobalTransparency
//@ depth-write on
//@ include Placemark
//@ vertex
void main() { TransformVertex(); }
//@ fragment
void main() { colour = PlacemarkColour(); }
