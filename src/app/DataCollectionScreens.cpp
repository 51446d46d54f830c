/*
 * Owns the provider of placemark templates and the screen on which it is used. OnCreated creates
 * the provider, which loading and showing both dereference, so it has to run before them. The
 * screen asks to be closed by an event of the main scene and is destroyed in
 * HideDataCollectionScreen.
 */
#include "DataCollectionScreens.h"

#include "LocationCorrections.h"
#include "MobileMainSceneManager.h"
#include "Scene.h"
#include "Screens.h"

namespace plom {

void DataCollectionScreens::OnCreated() {
  _templatesProvider = &SceneObject::Create("Templates")->Add<TemplatesCacheProvider>();
}

void DataCollectionScreens::LoadTemplatesCacheForCompany() {
  const CompanyPtr company = ExecutionContext::Instance().ActiveCompany();
  // Templates that are already loaded for this company are not requested again.
  if (!_templatesProvider->IsTemplatesLoaded(*company))
    RunCoroutine(AsTask(_templatesProvider->GetTemplatesForCompany(*company)), *this);
}

void DataCollectionScreens::ShowDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Show data collection screen.");
  // Removes a menu left from an earlier call, because the reference is overwritten below.
  Destroy(_dataCollectionMenu);
  auto& dataCollectionMenu = OpenScreen<DataCollectionMenuController>(BuildDataCollectionMenu, "DataCollection");
  _dataCollectionMenu = &dataCollectionMenu.Object();
  TriggerEventWhen(dataCollectionMenu.DataCollectionCloseRequested, MainSceneEvent::CloseDataCollectionRequested);
  dataCollectionMenu.Initialize(*_templatesProvider, Main().Options(), &SingletonOf<IArPlaneDetector>());
  auto& locationCorrections = SingletonOf<LocationCorrections>();
  dataCollectionMenu.ShowAccuracyBubbles(locationCorrections.CorrectionEvents(), locationCorrections.BubbleState());
}

void DataCollectionScreens::HideDataCollectionScreen() {
  _log->LogInfo("FSM ACTION Hide add placemark screen.");
  Destroy(_dataCollectionMenu);
}

}  // namespace plom
