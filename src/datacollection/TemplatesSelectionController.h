// The list of templates for new objects. It has a folder for each data source, the recently used templates, and a
// search.
#pragma once

#include "AwaitingLoader.h"
#include "Button.h"
#include "DataCollectionSearch.h"
#include "IPersistentStorage.h"
#include "InputField.h"
#include "SwipeUpScreen.h"
#include "TemplatesCacheProvider.h"

namespace plom {

class TemplatesSelectionHeader : public Component {
 public:
  enum class State { DefaultHeader, FolderHeader, SearchField };

  Event<> CloseFolderRequested;
  Ref<TextGraphic> Title;  // of the screen, or of the open folder
  Ref<Button> BackButton, SearchButton, HideSearchButton;
  Ref<Button> CloseButton;  // closes the screen; replaces the screen's own button while the list is fully open
  Ref<InputField> SearchInput;

  void ChangeToFolderView(const std::string& folderName);
  void LeaveFolder();  // an open search field stays open
  void ShowSearchInputfield();
  void HideSearchInputfield();  // if the field has a text, only deletes the text
  void BackButtonClicked();
  void UpdateMenuSwipeState(SwipeDirection swipeDirection);  // after a swipe: shows or hides CloseButton
  void OnCreated() override;

 private:
  void SetState(State state);
  State _state = State::DefaultHeader, _previousState = State::DefaultHeader;
  std::string _folderName;
  bool _isSwiped = false;
};

class TemplatesSelectionController : public Component {
 public:
  Event<const TemplatePtr&, const TexturePtr& /*gisSymbol, or none*/> TemplateSelected;
  Ref<TemplatesSelectionHeader> Header;
  Ref<SwipeUpScreen> SwipeScreenComponent;
  Ref<AwaitingLoader> Loader;
  Ref<Button> SwipeButton;
  Ref<SceneObject> Content;

  // Loads the active company's templates and shows them.
  void Initialize(const TemplatesCacheProvider& templatesCacheProvider, const CompanyPtr& company,
                  const IPersistentStorage<TemplatePtr>& recentTemplatesStorage);
  void Enable() { Object().SetActive(true); }
  void Disable();

  void OnCreated() override;

 private:
  static Routine Load(Ref<TemplatesSelectionController> templateList,
                      RoutineOf<TemplatesCacheProvider::Templates> templatesRoutine,
                      std::vector<TemplatePtr> recentTemplates);
  void ShowTemplates(const TemplatesCacheProvider::Templates& templates, std::vector<TemplatePtr> recentTemplates);
  TemplateRow AddTemplateRow(const TemplatePtr& objectTemplate, bool isRecent);
  void ArrangeForOrientation();

  DataCollectionSearch _templateSearch;
};

// Adds the list to a screen.
TemplatesSelectionController& AddTemplatesSelection(SceneObject& screen);

}  // namespace plom
