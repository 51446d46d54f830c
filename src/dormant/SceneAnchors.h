// Attaches scene objects to positions that the phone's tracking stores. No phone supports this yet, so the
// implementations in this file do nothing.
#pragma once

#include "Describe.h"
#include "Routine.h"
#include "SceneObject.h"

namespace plom {

// Ties an anchor to a container object: the container, not the anchor name, is the key for
// removing and checking.
class INonPersistentAnchorManager {
 public:
  virtual ~INonPersistentAnchorManager() = default;
  virtual std::string AttachNonPersistentAnchor(SceneObject& containerToAnchor, const std::string& anchorName) = 0;
  virtual void RemoveNonPersistentAnchor(SceneObject& containerToUnanchor) = 0;
  virtual bool HasAnchor(const SceneObject& containerToUnanchor) const = 0;
};

// Lets callers use the interface without a special case for phones that lack anchors.
class NonPresistentAnchorManagerStub : public INonPersistentAnchorManager {
 public:
  // The returned string is empty, so callers cannot use it as an anchor name.
  std::string AttachNonPersistentAnchor(SceneObject&, const std::string&) override { return {}; }
  void RemoveNonPersistentAnchor(SceneObject&) override {}
  // True for every object, even one that was never attached or whose anchor was removed.
  bool HasAnchor(const SceneObject&) const override { return true; }
};

struct AnchorNameGenerator {
  // Returns the proposed name, or the object's name if the proposed one is empty.
  static std::string GenerateAnchorName(const std::string& objectName, const std::string& proposedAnchorName) {
    // Adds nothing to make the name unique: two objects called "Well" without proposed names both
    // get "Well".
    return proposedAnchorName.empty() ? objectName : proposedAnchorName;
  }
};

enum class AnchoringStrategyType { None, PerScene, PerPlacemark };
// Repeats the values of the enum, so a new strategy type has to be added here as well.
PLOM_DESCRIBE_ENUM(AnchoringStrategyType, None, PerScene, PerPlacemark)

class IAnchoringStrategy {
 public:
  virtual ~IAnchoringStrategy() = default;
  // The return type needs its namespace, because the method has the same name as the enum and
  // hides it inside the class.
  virtual plom::AnchoringStrategyType AnchoringStrategyType() const = 0;
  virtual Routine CreateAnchors() = 0;
  virtual Routine CleanAllAnchors() = 0;
  virtual Routine UpdateAnchors() = 0;
};

// A strategy object that stands for "no anchors", so that code can run the routines without a null
// check. Each co_return makes its method a coroutine that finishes without waiting for anything.
class NoneAnchoringStrategy : public IAnchoringStrategy {
 public:
  plom::AnchoringStrategyType AnchoringStrategyType() const override { return plom::AnchoringStrategyType::None; }
  Routine CreateAnchors() override { co_return; }
  Routine CleanAllAnchors() override { co_return; }
  Routine UpdateAnchors() override { co_return; }
};

class ISceneAnchorsManager {
 public:
  virtual ~ISceneAnchorsManager() = default;
  virtual Routine RebuildAnchors() = 0;
  virtual Routine RemoveAnchors() = 0;
  // Takes shared ownership, so the caller may keep its own pointer to the strategy.
  virtual Routine ChangeStrategy(std::shared_ptr<IAnchoringStrategy> newStrategy) = 0;
  virtual AnchoringStrategyType GetCurrentAnchoringType() const = 0;
};

// Markers are removed by anchor name, so the caller must keep the name it used when adding one.
class IAnchorMarkerManager {
 public:
  virtual ~IAnchorMarkerManager() = default;
  virtual void AddAnchorMarker(SceneObject& container, const std::string& anchorName, const Vector3& position) = 0;
  virtual void RemoveAnchorMarker(const std::string& anchorName) = 0;
  virtual void RemoveAllMarkers() = 0;
  virtual void HideOrShowAllMarkers() = 0;
};

}  // namespace plom
