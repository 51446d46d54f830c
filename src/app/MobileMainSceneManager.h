// The application's main state machine. It leads the user from the sign-in to the scene, and opens all screens. Its
// table (MainSceneTable.cpp) lists the actions of each state and transition. Most actions are methods of the
// application's parts (MainScenePart.h). Only the actions for the user's options are methods of this class, because
// all parts need the options.
#pragma once

#include <map>

#include "ApplicationOptionsManager.h"
#include "MainSceneStates.h"
#include "SceneManager.h"
#include "TransitionTableFsm.h"

namespace plom {

class MobileMainSceneManager : public Component {
 public:
  using State = MainSceneState;
  using Event = MainSceneEvent;

  MobileMainSceneManager();

  State CurrentState() const { return _fsm.GetCurrentState(); }
  bool Allows(Activity activity) const;
  bool HasTransitionFor(Event event) const { return _fsm.HasTransitionFor(event); }
  // True while the user creates or changes a tag, or changes a placemark. In this time, the screen must not be closed.
  bool IsUserEditing() const;
  // True if a tap on an object may open its card.
  bool CanSelectObjects() const { return Allows(Activity::SelectingObjects) && !IsUserEditing(); }
  // Adds the event to the queue. If a tap causes it, and the current state has a transition for it, further taps are
  // ignored until all events are handled. So only the first of several taps counts.
  void TriggerEvent(Event event);
  void BlockTaps();  // ignores further taps until all events are handled
  const std::shared_ptr<ApplicationOptionsManager>& Options() const { return _applicationOptionsManager; }
  ApplicationOptionsViewModel CurrentOptions() const { return _applicationOptionsManager->GetOptions(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;
  void OnQuit() override;

 private:
  using Fsm = TransitionTableFsm<Event, State, MobileMainSceneManager>;
  void CreateStates();
  void AddTransitions();
  void AddGlobalActions();
  void ListenToOptions();

  void LoadOptionsAfterSelection();
  void ReloadOptions();
  void SynchronizeOptions();                  // applies the options that depend on the active company
  void InstantiateObjectsRelatedOptions() {}  // does nothing, as the objects that use the options always exist
  void UpdateRelationsAfterOptionsLoaded();   // passes the options to the application's parts
  void ChangeFixedHeightMode();

  void InitSurfaceOffsetRelatedData();  // applies the surface offset, and updates the source of heights
  void Dispatch();                      // starts the calibration or opens the map, by the user's options

  Fsm _fsm;
  std::map<State, std::vector<Activity>> _allowedActivities;
  const LogPtr _log;
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<SceneManager> _sceneManager;
};

}  // namespace plom
