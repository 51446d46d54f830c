// The panel with a row for each source whose models load: what is done, how far it is, and how to stop it.
#pragma once

#include "BimDataProgressTracker.h"
#include "Screens.h"

namespace plom {

// A thin strip over the parent's width, of which a part is filled.
struct ProgressBar {
  ImageGraphic& Background;
  ImageGraphic& Fill;
};
ProgressBar AddProgressBar(SceneObject& parent, std::string name, float margin);

// Moves a strip to and fro in its parent while nobody knows how long something will take.
class Runner : public Component {
 public:
  static constexpr float SPEED = 120;  // canvas units a second
  void OnEveryFrame() override;

 private:
  bool _reverse = false;
};

class BimDataSourceProgressController : public Component {
 public:
  Ref<TextGraphic> SlugText, TypeText, StateText;
  Ref<ImageGraphic> BackgroundImage, ProgressImage, RunnerImage, Icon;
  Ref<Button> IconButton;

  void Init(const BimSourceViewModel& source, BimSourceProgressTrackerPtr tracker);
  void Cancel();

 private:
  enum class State { NotTrackedLoading, TrackedLoading, NotTrackedRendering, TrackedRendering, Canceled, Done };
  State CurrentState() const;
  void Show();

  BimSourceProgressTrackerPtr _progressTracker;
  bool _isWarningEnabled = false;
  bool _isCancelled = false;
};

class BimProgressDetailsController : public Component {
 public:
  static constexpr float COEF_MAX_SIZE = 0.75f, COEF_MIN_SIZE = 0.33f;  // of the screen's height

  Ref<RectTransform> Root;
  Ref<SceneObject> Content;
  Event<> OnMenuHideRequest;

  void Init(BimDataProgressTracker& tracker);
  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }
  bool IsShown() const { return Object().IsActiveSelf(); }
  void OnEnabled() override { Arrange(); }
  void OnEveryFrame() override { Arrange(); }

 private:
  void AddProgressSectionForSource(const BimSourceViewModel& source, BimSourceProgressTrackerPtr tracker);
  void Arrange();
};

void BuildBimProgressDetails(SceneObject& root);

}  // namespace plom
