// Where the phone is and which way it looks when something is photographed, filmed or scanned. In the first seconds
// after it was unlocked nobody may be able to tell that. Then the scene's answer has to do, until whoever vouches for
// the scene tells it better, or the phone: at once where it surely has him elsewhere, else when it has been awake for
// 15 s. After a minute, or 10 m further on, it is final: later news would be of another place.
#pragma once

#include <functional>

#include "Component.h"
#include "LocateUser.h"
#include "Placement.h"

namespace plom {

class CaptureLocator : public Component {
 public:
  // The heading is the phone's at that moment, in degrees.
  using Listener = std::function<void(const LocationEstimate& estimate, double heading)>;

  // What is told from now on belongs to another photo, film or scan.
  void Begin() { _newest = std::make_shared<Picture>(); }
  // Where it is now: at once, and again whenever that is known better.
  void Locate(Listener listener);
  void LocatePoint(const Vector3& pointInScene, Listener listener);  // its place, as it is seen from here
  void UpdateCapturePose();                                          // it is still being filmed
  void Forget() { _pending.clear(); }                                // nobody listens any more

  void OnCreated() override;
  void OnPause(bool isPaused) override;
  void OnEndOfFrame() override;

 private:
  struct Picture {
    double Seconds = 0;  // monotonic
    Vector3 Eye{0};      // as TrackingWatch::PositionWithoutJumps tells it
    double Heading = 0;  // in the scene, in degrees
    static Picture OfNow();
  };
  struct View;  // of the present
  struct Pending {
    Listener OnKnown;
    std::shared_ptr<const Picture> Newest;  // of the same film
    Vector3 Point;                          // as Eye
    double Heading;                         // in the scene, in degrees
    bool IsSought;                          // the phone still looked for where in the scene it was
    LocationEstimate Own;                   // the last answer, as the next two
    double OwnHeading;                      // degrees
    HeadingSource Source;
    bool HasGnssFix;
    bool Learn(const View& now);
    bool IsPlaceSurer(const View& now);
    bool IsFinal() const;
    void GoAlong(const Picture& from, const Picture& to);
  };

  std::shared_ptr<Picture> _newest = std::make_shared<Picture>();
  Picture _last;  // at the end of a frame
  std::vector<Pending> _pending;
};

}  // namespace plom
