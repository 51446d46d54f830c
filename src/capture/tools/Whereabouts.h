// Where the phone is and which way it looks when something is photographed, filmed or scanned. In the first seconds
// after it was unlocked nobody may be able to tell that. Then the scene's answer has to do, until the phone knows how
// far off the scene stands and how it is turned.
#pragma once

#include <functional>

#include "Component.h"
#include "OwnPlace.h"
#include "Placement.h"

namespace plom {

class Whereabouts : public Component {
 public:
  // The heading is the phone's at that moment, in degrees.
  using Listener = std::function<void(const OwnPlace& own, double heading)>;

  // Where it is now: at once, and again whenever that is known better, until somebody vouches for the scene or tracking
  // begins anew.
  void Tell(Listener listener);
  void TellOf(const Vector3& point, Listener listener);  // the place of a point in the scene, as it is seen from here
  void Forget();                                         // nobody listens any more

  void OnCreated() override;

 private:
  struct View;  // of the present
  struct Untold {
    Listener OnKnown;
    Vector3 Point;      // in the scene
    double Heading;     // there, in degrees
    OwnPlace Own;       // the last answer, as the next three
    double Accuracy;    // metres
    double OwnHeading;  // degrees
    HeadingTeller Teller;
    bool Learn(const View& now);
  };
  void Learn();

  std::vector<Untold> _untold;
};

}  // namespace plom
