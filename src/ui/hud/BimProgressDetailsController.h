// A panel that shows how building models are being loaded. Each source has a row with its state, its progress and a
// button that cancels its load.
#pragma once

#include "BimDataProgressTracker.h"
#include "Screens.h"

namespace plom {

// A thin progress bar. It is as wide as its parent, except for a margin on both sides.
struct ProgressBar {
  ImageGraphic& Background;
  ImageGraphic& Fill;
};
ProgressBar AddProgressBar(SceneObject& parent, std::string name, float margin);

// Shows that the progress is unknown: moves its object back and forth along the progress bar.
class Runner : public Component {
 public:
  static constexpr float RUNNER_SPEED = 120;  // canvas units a second
  void OnEveryFrame() override;

 private:
  bool _reverse = false;  // true while the object moves to the left
};

class BimDataSourceProgressController : public Component {
 public:
  Ref<TextGraphic> SlugText, TypeText, StateText;
  Ref<ImageGraphic> BackgroundImage, ProgressImage, RunnerImage, Icon;
  Ref<Button> CancelButton;  // shows an icon for the result as soon as the source is complete

  void Init(const BimSourceViewModel& source, BimSourceProgressTrackerPtr tracker);
  void Cancel();

 private:
  // "Tracked" means that the progress is known.
  enum class State { NotTrackedLoading, TrackedLoading, NotTrackedRendering, TrackedRendering, Canceled, Done };
  State SourceState() const;
  void Show();

  BimSourceProgressTrackerPtr _progressTracker;
  bool _isWarningEnabled = false;  // true if the source has reported an issue
  bool _isLoadCancelled = false;
};

class BimProgressDetailsController : public Component {
 public:
  static constexpr float COEF_MAX_SIZE = 0.75f, COEF_MIN_SIZE = 0.33f;  // the panel's height relative to the screen

  Ref<RectTransform> Root;   // the rectangle of the panel
  Ref<SceneObject> Content;  // the parent of the rows
  Event<> OnMenuHideRequest;

  void Init(BimDataProgressTracker& tracker);
  void Show() { Object().SetActive(true); }
  void Hide() { Object().SetActive(false); }
  bool IsShown() const { return Object().IsActiveSelf(); }
  void OnEnabled() override { FitHeightToRows(); }
  void OnEveryFrame() override { FitHeightToRows(); }

 private:
  void AddProgressSectionForSource(const BimSourceViewModel& source, BimSourceProgressTrackerPtr tracker);
  void FitHeightToRows();
};

void BuildBimProgressDetails(SceneObject& root);

}  // namespace plom
