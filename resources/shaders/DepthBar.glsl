//@ queue 3120
//@ depth-test off
//@ vertex
void main() { PlaceVertex(); }
//@ fragment
// Seen through what it measures.
void main() { colour = tint; }
