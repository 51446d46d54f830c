// Where the phone is when something is photographed or filmed. In the first seconds after it was unlocked nobody may be
// able to tell that. Then the place in the scene has to do, until the phone knows how far the scene stands off.
#pragma once

#include <functional>

#include "Component.h"
#include "OwnPlace.h"
#include "Placement.h"

namespace plom {

class Whereabouts : public Component {
 public:
  using Listener = std::function<void(const OwnPlace&)>;

  // Where it is now: at once, and again whenever that is known better, until tracking begins anew.
  void Tell(Listener listener);
  void Forget() { _untold.clear(); }  // nobody listens any more

  void OnCreated() override;
  void OnEveryFrame() override;

 private:
  struct Untold {
    Listener OnKnown;
    Vector3 Position;  // in the scene
    double Accuracy;   // of the last answer, in metres
  };
  std::vector<Untold> _untold;
};

}  // namespace plom
