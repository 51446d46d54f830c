// Where the phone is and which way it looks when something is photographed, filmed or scanned. In the first seconds
// after it was unlocked nobody may be able to tell that. Then the scene's answer has to do, until the phone or whoever
// vouches for the scene tells it better. After a minute, or 10 m further on, it is final: later news would be of
// another place.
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

  // What is told from now on belongs to another photo, film or scan.
  void Begin() { _newest = std::make_shared<Picture>(); }
  // Where it is now: at once, and again whenever that is known better.
  void Tell(Listener listener);
  void TellOf(const Vector3& point, Listener listener);  // the place of a point in the scene, as it is seen from here
  void GoOn();                                           // it is still being filmed
  void Forget();                                         // nobody listens any more

  void OnCreated() override;

 private:
  struct Picture {
    double Seconds = 0;  // monotonic
    Vector3 Eye{0};      // in the scene
  };
  struct View;  // of the present
  struct Untold {
    Listener OnKnown;
    std::shared_ptr<const Picture> Newest;  // of the same film
    double Seconds;                         // monotonic
    Vector3 Point;                          // in the scene
    double Heading;                         // there, in degrees
    OwnPlace Own;                           // the last answer, as the next two
    double OwnHeading;                      // degrees
    HeadingTeller Teller;
    bool HasPhoneSpoken;
    bool Learn(const View& now);
    bool IsPlaceSurer(const View& now);
    bool IsFinal() const;
  };
  void BeginAnew();
  void Learn();

  std::shared_ptr<Picture> _newest = std::make_shared<Picture>();
  std::vector<Untold> _untold;
};

}  // namespace plom
