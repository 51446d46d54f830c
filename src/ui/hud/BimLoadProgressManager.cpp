/*
 * Follows one load at a time and shows its progress either as a bar among the notifications or in
 * the details panel. SetupNewProgress subscribes to the tracker and prepares a hidden panel; the
 * first source starts a timer that shows the bar. ShowProgressDetails and HideProgressDetails swap
 * the two views. OnComplete clears the tracker, and this null tells HideProgressDetails to destroy
 * the panel instead of bringing the bar back.
 */
#include "BimLoadProgressManager.h"

#include "Clock.h"
#include "EngineLog.h"
#include "LocalTime.h"
#include "Localisation.h"

namespace plom {
namespace {

constexpr const char* SHOW_BAR_TIMER = "ShowBimProgressBar";
constexpr float STRIP_CENTRE_Y = 14;  // of the progress strip, above the bar's lower edge

// Adds a title to the bar, and a progress strip below the title. Returns the filled part of the strip.
ImageGraphic& AddBarWidgets(SceneObject& bar, Event<>& clicked) {
  RectOf(bar);
  auto& barImage = bar.Add<ImageGraphic>();
  barImage.SetTint(GLASS_COLOUR);
  barImage.SetSprite(RoundedSprite(CORNER_RADIUS));
  bar.Add<LayoutElement>().PreferredSize = {-1, TOUCH_TARGET_SIZE};
  auto& button = bar.Add<Button>();
  // The event is held by reference, so it must outlive the bar.
  button.Clicked.AddListener(&button, [&clicked] { clicked.Invoke(); });
  auto& title =
      AddText(bar, "Name", Localise("Models/bim_progress_details"), FormatOf(TextRole::Note, Background::Glass));
  RectOf(title.Object()).FillParent(SCREEN_MARGIN, STRIP_CENTRE_Y, SCREEN_MARGIN, 0);
  const auto [background, fill] = AddProgressBar(bar, "Progress", SCREEN_MARGIN);
  // AddProgressBar anchors the strip to the middle of its parent, so the offset is counted from
  // there. In a bar 60 high it would be 14 - 30 = -16, which is 14 above the lower edge.
  RectOf(background.Object()).SetAnchoredPosition({0, STRIP_CENTRE_Y - TOUCH_TARGET_SIZE / 2});
  return fill;
}

void LogWithTime(std::string_view event) {
  WriteLog(LogKind::Warning, Format("{0}: {1:HH:mm:ss:ffff}", event, ToLocalTime(CurrentClock().UtcNow())));
}

}  // namespace

void BimLoadProgressManager::OnCreated() { _log = LogManager::GetLogger<BimLoadProgressManager>(); }

void BimLoadProgressManager::SetupNewProgress(const BimDataProgressTrackerPtr& progressTracker) {
  // OnComplete clears the tracker, so one that is still set belongs to an unfinished load. Its
  // listeners must go, or the old load would keep moving the bar and its end would clear the new
  // tracker.
  if (_currentTracker) {
    _log->LogWarning("Start new bim loading when previous is still in progress");
    _currentTracker->OnProgressChanged.RemoveListeners(this);
    _currentTracker->OnCompleted.RemoveListeners(this);
    _currentTracker->OnSourceTrackerAdded.RemoveListeners(this);
    HideProgressBar();
  }
  LogWithTime("LOAD START");
  _loadProgress = 0;
  _currentTracker = progressTracker;
  // The first source starts the delay, and further sources neither restart it nor add a second
  // bar. A load that ends after 0.3 s has its timer cancelled by OnComplete and shows no bar.
  _currentTracker->OnSourceTrackerAdded.AddListener(this, [this](const BimSourceViewModel&) {
    if (!IsTimerRunning(SHOW_BAR_TIMER) && !_progressImage)
      StartTimer(SHOW_BAR_TIMER, BAR_DELAY_SECONDS, [this] { ShowProgressBar(); });
  });
  _currentTracker->OnProgressChanged.AddListener(this, [this](float progress) {
    // Stored even without a bar, so that a bar created later starts at the right value.
    _loadProgress = progress;
    if (_progressImage) _progressImage->SetFill(ImageGraphic::FillMethod::Horizontal, progress);
  });
  _currentTracker->OnCompleted.AddListener(this, &BimLoadProgressManager::OnComplete);

  // Must be read before CreateProgressDetails, which replaces the panel. A user who had the
  // details open then sees those of the new load.
  const bool wereDetailsVisible = _currentProgressDetails && _currentProgressDetails->IsShown();
  CreateProgressDetails();
  if (wereDetailsVisible) _currentProgressDetails->Show();
}

void BimLoadProgressManager::CreateProgressDetails() {
  CloseScreen(_currentProgressDetails);
  _currentProgressDetails = &OpenScreen<BimProgressDetailsController>(&BuildBimProgressDetails, "BimProgressDetails");
  _currentProgressDetails->Hide();
  // The panel adds rows only for sources announced after this call, so it has to happen before the
  // tracker adds its first one.
  _currentProgressDetails->Init(*_currentTracker);
  _currentProgressDetails->OnMenuHideRequest.AddListener(this, [this] { OnHideDetailsRequested.Invoke(); });
}

// Shows the progress bar, unless the details are visible: in landscape, the bar would cover the details' close button.
void BimLoadProgressManager::ShowProgressBar() {
  if (_progressImage || (_currentProgressDetails && _currentProgressDetails->IsShown())) return;
  const auto bar = SceneObject::Create("BimProgressBar");
  _progressImage = &AddBarWidgets(*bar, OnShowDetailsRequested);
  _progressImage->SetFill(ImageGraphic::FillMethod::Horizontal, _loadProgress);
  _progressBarNotificationId =
      SingletonOf<INotificationManager>().ShowCustomNotificationPermanent(bar, "BimProgressBar");
}

void BimLoadProgressManager::HideProgressBar() {
  // Needed even when there is no bar: a timer still running would show one after the load has
  // ended.
  CancelTimer(SHOW_BAR_TIMER);
  if (!_progressImage) return;
  SingletonOf<INotificationManager>().HideNotification(_progressBarNotificationId);
  _progressImage = nullptr;
}

void BimLoadProgressManager::OnComplete() {
  LogWithTime("LOAD FINISHED");
  _currentTracker = nullptr;
  HideProgressBar();
  // Details that the user is looking at stay open with their final states. HideProgressDetails
  // destroys them later.
  if (_currentProgressDetails && !_currentProgressDetails->IsShown()) Destroy(&_currentProgressDetails->Object());
}

void BimLoadProgressManager::ShowProgressDetails() {
  // The load may have ended since the user tapped the bar. Then there are no details, and the event lets the
  // application show its other screens again.
  if (!_currentProgressDetails) return OnHideDetailsRequested.Invoke();
  _currentProgressDetails->Show();
  HideProgressBar();
}

void BimLoadProgressManager::HideProgressDetails() {
  if (!_currentProgressDetails || !_currentProgressDetails->IsShown()) return;
  // Comes before ShowProgressBar, which does nothing while the details are visible.
  _currentProgressDetails->Hide();
  if (_currentTracker)
    ShowProgressBar();
  else
    Destroy(&_currentProgressDetails->Object());
}

}  // namespace plom
