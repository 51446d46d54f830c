// The application's top level: one state machine that signs the device in, places the scene and opens every screen. Its
// table (MainSceneTable.cpp) names what is done then: by the parts beside it (MainScenePart.h), and here what concerns
// the user's options, which all of them share.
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
  bool Handles(Event event) const { return _fsm.Handles(event); }
  // The user makes or moves something, which nobody may take from him.
  bool IsUserEditing() const;
  // What a finger meets is to be looked at.
  bool CanSelectObjects() const { return Allows(Activity::SelectingObjects) && !IsUserEditing(); }
  // Of several fingers that ask for another state or screen at once, the first counts.
  void TriggerEvent(Event event);
  // Until the machine has handled all that it was told.
  void BlockFingers();
  const std::shared_ptr<ApplicationOptionsManager>& Options() const { return _applicationOptionsManager; }
  ApplicationOptionsViewModel CurrentOptions() const { return _applicationOptionsManager->GetOptions(); }

  void OnCreated() override;
  void OnFirstFrame() override;
  void OnPause(bool isPaused) override;
  void OnQuit() override;

 private:
  using Fsm = TransitionTableFsm<Event, State, MobileMainSceneManager>;
  void DescribeStates();
  void DescribeRows();
  void DescribeGlobalActions();
  void ListenToOptions();

  void LoadOptionsAfterSelection();
  void ReloadOptions();
  void SynchronizeOptions();
  void InstantiateObjectsRelatedOptions() {}  // what follows the options is there from the start
  void UpdateRelationsAfterOptionsLoaded();
  void ChangeFixedHeightMode();

  void InitSurfaceOffsetRelatedData();  // and the source of heights
  void Dispatch();                      // to the scene or the map, as the user has chosen

  Fsm _fsm;
  std::map<State, std::vector<Activity>> _allowed;
  const LogPtr _log;
  std::shared_ptr<ApplicationOptionsManager> _applicationOptionsManager;
  Ref<SceneManager> _sceneManager;
};

}  // namespace plom
